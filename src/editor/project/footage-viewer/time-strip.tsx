import { useEffect, useLayoutEffect, useReducer, useRef, useState, type PointerEvent } from 'react'
import type { Asset } from '../../../document/records/document-types.ts'
import { audioWaveformPeaks, onAudioAnalysisReady } from '../../../sound/audio-analysis.ts'
import { greatestPeak } from '../../../sound/peak-pyramid.ts'
import { useStore } from '../../kit/use-store.ts'
import { formatTimecode } from '../../state/time-functions.ts'
import type { FootagePlayer } from './footage-player.ts'
import styles from './footage-viewer.module.css'

interface StripDrag {
  grabbed: 'playhead' | 'inPoint' | 'outPoint'
  startX: number
  /** From the pointer to the middle of the handle. */
  offset: number
  hasMoved: boolean
}

/** A press on a handle that moves less is a click on the strip: in a long recording the handles cover half a minute. */
const DRAG_THRESHOLD_PX = 3

/** The whole length of the footage, with the playhead and the part that is to be used. */
export function TimeStrip({ player, asset }: { player: FootagePlayer; asset: Asset }) {
  const { time, inPoint, outPoint } = useStore(player.store)
  const stripRef = useRef<HTMLDivElement>(null)
  const drag = useRef<StripDrag | null>(null)
  const { duration, fps } = player
  const code = (at: number) => formatTimecode(at, fps)
  const place = (at: number) => `${duration > 0 ? (100 * at) / duration : 0}%`

  function timeAt(clientX: number) {
    const { left, width } = stripRef.current!.getBoundingClientRect()
    return Math.min(duration, Math.max(0, ((clientX - left) / width) * duration))
  }
  function follow({ clientX }: PointerEvent) {
    const dragged = drag.current
    if (!dragged) return
    const { grabbed, startX, offset } = dragged
    if (grabbed === 'playhead') return player.scrub(timeAt(clientX))
    dragged.hasMoved ||= Math.abs(clientX - startX) >= DRAG_THRESHOLD_PX
    if (dragged.hasMoved) player.seek(player.trimTo(grabbed, timeAt(clientX + offset)))
  }
  function press(event: PointerEvent) {
    if (event.button !== 0 || duration <= 0) return
    event.stopPropagation()
    player.pause()
    stripRef.current!.setPointerCapture(event.pointerId)
    const handle = (event.target as Element).closest<HTMLElement>('[data-trim]')
    const bounds = handle?.getBoundingClientRect()
    drag.current = {
      grabbed: (handle?.dataset['trim'] as 'inPoint' | 'outPoint' | undefined) ?? 'playhead',
      startX: event.clientX,
      offset: bounds ? bounds.left + bounds.width / 2 - event.clientX : 0,
      hasMoved: false,
    }
    follow(event)
  }
  function release() {
    const dragged = drag.current
    drag.current = null
    if (dragged && dragged.grabbed !== 'playhead' && !dragged.hasMoved) player.scrub(timeAt(dragged.startX))
  }
  const cancel = () => {
    drag.current = null
  }
  return (
    <div
      ref={stripRef}
      role="slider"
      tabIndex={0}
      aria-label="Playhead"
      aria-valuemin={0}
      aria-valuemax={duration}
      aria-valuenow={time}
      aria-valuetext={`Playhead ${code(time)}, in ${code(inPoint)}, out ${code(outPoint)}`}
      className={styles.strip}
      data-tall={asset.type === 'audio' || undefined}
      onPointerDown={press}
      onPointerMove={follow}
      onPointerUp={release}
      onPointerCancel={cancel}
    >
      {asset.type === 'audio' && <ViewerWaveform asset={asset} duration={duration} />}
      <div className={styles.used} style={{ left: place(inPoint), width: place(outPoint - inPoint) }} />
      <div
        className={styles.handle}
        data-trim="inPoint"
        style={{ left: place(inPoint) }}
        title={`In point ${code(inPoint)}, drag to trim`}
      />
      <div
        className={styles.handle}
        data-trim="outPoint"
        style={{ left: place(outPoint) }}
        title={`Out point ${code(outPoint)}, drag to trim`}
      />
      <div className={styles.playhead} style={{ left: place(time) }} />
    </div>
  )
}

function ViewerWaveform({ asset, duration }: { asset: Asset; duration: number }) {
  const canvasRef = useRef<HTMLCanvasElement>(null)
  const [isDrawn, setIsDrawn] = useState(false)
  const [changes, change] = useReducer((count: number) => count + 1, 0)
  useEffect(() => {
    const observer = new ResizeObserver(change)
    observer.observe(canvasRef.current!)
    const end = onAudioAnalysisReady(change)
    return () => {
      observer.disconnect()
      end()
    }
  }, [])
  useLayoutEffect(() => {
    if (drawWaveform(canvasRef.current!, asset, duration)) setIsDrawn(true)
  }, [asset, duration, changes])
  return (
    <>
      <canvas ref={canvasRef} className={styles.waveform} />
      {!isDrawn && <span className={styles.decoding}>Decoding waveform…</span>}
    </>
  )
}

/** Answers whether the sound is known. */
function drawWaveform(canvas: HTMLCanvasElement, { id, objectUrl }: Asset, duration: number): boolean {
  const { clientWidth, clientHeight } = canvas
  if (duration <= 0 || Math.min(clientWidth, clientHeight) < 2) return false
  const sound = audioWaveformPeaks(id, objectUrl)
  const context = canvas.getContext('2d')
  if (!sound || !context) return false
  const ratio = devicePixelRatio || 1
  canvas.width = Math.round(clientWidth * ratio)
  canvas.height = Math.round(clientHeight * ratio)
  context.fillStyle = getComputedStyle(canvas).color
  const middle = canvas.height / 2
  const greatest = Math.max(1, middle - 2 * ratio)
  const peaksPerPixel = (duration / canvas.width) * sound.hz
  for (let x = 0; x < canvas.width; x++) {
    const peak = greatestPeak(sound.peaks, Math.floor(x * peaksPerPixel), Math.ceil((x + 1) * peaksPerPixel))
    const half = Math.max(0.75 * ratio, peak * greatest)
    if (peak > 0) context.fillRect(x, middle - half, 1, 2 * half)
  }
  return true
}
