import { AudioLines, Clapperboard } from 'lucide-react'
import { useImperativeHandle, useRef, useState, type Ref } from 'react'
import { reducedFrame } from '../../preview/export/reduced-frame.ts'
import styles from './export-dialog.module.css'

export interface ExportPreviewHandle {
  drawFrame: (picture: OffscreenCanvas | VideoFrame, force: boolean) => void
  clear: () => void
}

interface ExportPreviewProps {
  ref: Ref<ExportPreviewHandle>
  isAudio: boolean
  width: number
  height: number
  hasSizeError: boolean
}

const INTERVAL_MS = 100
/** Where showing a frame is slow, fewer are shown, so that it takes no more of the render's time than this. */
const SHARE_OF_TIME = 0.02
const LONGEST_INTERVAL_MS = 4000
/** Making the picture of a frame of a video takes some milliseconds, and so does painting the window. */
const REDUCED_INTERVAL_MS = 1000
const LONGER_SIDE = 960
const SQUARE = 12

/** The frame that was rendered last, over squares where it is transparent. */
export function ExportPreview({ ref, isAudio, width, height, hasSizeError }: ExportPreviewProps) {
  const canvasRef = useRef<HTMLCanvasElement>(null)
  const dueAt = useRef(0)
  /** Counts what was asked for; only the latest is shown. */
  const latest = useRef(0)
  const [hasFrame, setHasFrame] = useState(false)
  useImperativeHandle(ref, () => ({
    drawFrame(picture, force) {
      const canvas = canvasRef.current
      const start = performance.now()
      if (!canvas || (!force && start < dueAt.current)) return
      const turn = ++latest.current
      if (picture instanceof VideoFrame) {
        dueAt.current = start + REDUCED_INTERVAL_MS
        void reducedFrame(picture, LONGER_SIDE).then((image) => {
          if (turn !== latest.current) return
          contextOf(canvas, image.width, image.height)?.putImageData(image, 0, 0)
          setHasFrame(true)
        })
        return
      }
      drawOverSquares(canvas, picture)
      const cost = performance.now() - start
      dueAt.current = start + Math.min(LONGEST_INTERVAL_MS, Math.max(INTERVAL_MS, cost / SHARE_OF_TIME))
      setHasFrame(true)
    },
    clear() {
      latest.current++
      dueAt.current = 0
      setHasFrame(false)
    },
  }))
  if (isAudio) {
    return (
      <div className={styles.audioPreview}>
        <AudioLines aria-hidden />
        Audio render
        <span className={styles.caption}>Audio only</span>
      </div>
    )
  }
  const aspectRatio = width > 0 && height > 0 ? width / height : 16 / 9
  return (
    <div className={styles.picture} style={{ aspectRatio, width: `min(100cqw, ${60 * aspectRatio}cqh)` }}>
      <canvas ref={canvasRef} role="img" aria-label="Last rendered output frame" hidden={!hasFrame} />
      {!hasFrame && (
        <span className={styles.placeholder}>
          <Clapperboard aria-hidden />
          Render preview
        </span>
      )}
      <span className={styles.caption}>{hasSizeError ? 'Invalid size' : `${width} × ${height}`}</span>
    </div>
  )
}

/** Drawn by the processor: the GPU is busy with the render. */
function contextOf(canvas: HTMLCanvasElement, width: number, height: number) {
  if (canvas.width !== width) canvas.width = width
  if (canvas.height !== height) canvas.height = height
  return canvas.getContext('2d', { alpha: false, willReadFrequently: true })
}

function drawOverSquares(canvas: HTMLCanvasElement, source: OffscreenCanvas) {
  const scale = Math.min(1, LONGER_SIDE / Math.max(source.width, source.height))
  const width = Math.max(1, Math.round(source.width * scale))
  const height = Math.max(1, Math.round(source.height * scale))
  const context = contextOf(canvas, width, height)
  if (!context) return
  context.fillStyle = '#2a2a2a'
  context.fillRect(0, 0, width, height)
  context.fillStyle = '#3a3a3a'
  for (let y = 0, row = 0; y < height; y += SQUARE, row++) {
    for (let x = (row % 2) * SQUARE; x < width; x += 2 * SQUARE) context.fillRect(x, y, SQUARE, SQUARE)
  }
  context.drawImage(source, 0, 0, width, height)
}
