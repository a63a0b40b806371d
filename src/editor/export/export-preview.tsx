import { AudioLines, Clapperboard } from 'lucide-react'
import { useImperativeHandle, useRef, useState, type Ref } from 'react'
import styles from './export-dialog.module.css'

export interface ExportPreviewHandle {
  drawFrame: (picture: () => OffscreenCanvas, force: boolean) => void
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
const LONGER_SIDE = 960
const SQUARE = 12

/** The frame that was rendered last, over squares where it is transparent. */
export function ExportPreview({ ref, isAudio, width, height, hasSizeError }: ExportPreviewProps) {
  const canvasRef = useRef<HTMLCanvasElement>(null)
  const drawnAt = useRef(-Infinity)
  const [hasFrame, setHasFrame] = useState(false)
  useImperativeHandle(ref, () => ({
    drawFrame(picture, force) {
      const canvas = canvasRef.current
      if (!canvas || (!force && performance.now() - drawnAt.current < INTERVAL_MS)) return
      drawnAt.current = performance.now()
      drawOverSquares(canvas, picture())
      setHasFrame(true)
    },
    clear() {
      drawnAt.current = -Infinity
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
  return (
    <div className={styles.picture} style={{ aspectRatio: width > 0 && height > 0 ? width / height : 16 / 9 }}>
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

function drawOverSquares(canvas: HTMLCanvasElement, source: OffscreenCanvas) {
  const scale = Math.min(1, LONGER_SIDE / Math.max(source.width, source.height))
  const width = Math.max(1, Math.round(source.width * scale))
  const height = Math.max(1, Math.round(source.height * scale))
  if (canvas.width !== width) canvas.width = width
  if (canvas.height !== height) canvas.height = height
  const context = canvas.getContext('2d', { alpha: false })
  if (!context) return
  context.fillStyle = '#2a2a2a'
  context.fillRect(0, 0, width, height)
  context.fillStyle = '#3a3a3a'
  for (let y = 0, row = 0; y < height; y += SQUARE, row++) {
    for (let x = (row % 2) * SQUARE; x < width; x += 2 * SQUARE) context.fillRect(x, y, SQUARE, SQUARE)
  }
  context.drawImage(source, 0, 0, width, height)
}
