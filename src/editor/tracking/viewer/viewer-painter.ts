import { FRAME_BORDER_COLOR, readPanelColor } from '../../kit/tool-windows/overlay-style.ts'
import type { TrackingSession } from '../session/tracking-session.ts'
import { selectedAmong, shownFrameOf, shownTrackersOf } from '../session/tracking-state.ts'
import { drawCameraSolveOverlay } from './solve-overlay.ts'
import { drawMotionPath, drawTracker } from './tracker-drawing.ts'
import { fitScaleOf, viewerTransformOf } from './viewer-transform.ts'

/**
 * Paints a canvas once a display frame when the window's state or the canvas's size has changed. A new picture is
 * painted at once, as the reader may go on to the next. Answers what ends that.
 */
export function keepPainted({ store }: TrackingSession, canvas: HTMLCanvasElement, paint: () => void): () => void {
  let request: number | null = null
  function cancel() {
    if (request !== null) cancelAnimationFrame(request)
    request = null
  }
  function paintNow() {
    cancel()
    paint()
  }
  const observer = new ResizeObserver(paintNow)
  observer.observe(canvas)
  const unsubscribe = store.subscribe((now, before) => {
    if (now.pictureTick === before.pictureTick) request ??= requestAnimationFrame(paintNow)
    else paintNow()
  })
  return () => {
    cancel()
    observer.disconnect()
    unsubscribe()
  }
}

/** Clears the canvas and lets it be drawn in layout pixels. */
function beginPainting(canvas: HTMLCanvasElement): CanvasRenderingContext2D | null {
  const width = Math.round(canvas.clientWidth * devicePixelRatio)
  const height = Math.round(canvas.clientHeight * devicePixelRatio)
  if (width === 0 || height === 0) return null
  if (canvas.width !== width || canvas.height !== height) Object.assign(canvas, { width, height })
  const context = canvas.getContext('2d')
  context?.reset()
  context?.scale(devicePixelRatio, devicePixelRatio)
  return context
}

export function paintViewer({ state, store }: TrackingSession, canvas: HTMLCanvasElement, isPanning: boolean): void {
  const { reader, selectedTrackerIds } = state
  const context = beginPainting(canvas)
  if (!context || !reader) return
  const size = { width: canvas.clientWidth, height: canvas.clientHeight }
  store.set({ fitScale: fitScaleOf(size, reader) })
  const view = viewerTransformOf(state, size, reader)
  const [left, top, width, height] = [view.ox, view.oy, reader.width * view.scale, reader.height * view.scale]
  context.fillStyle = readPanelColor()
  context.fillRect(left, top, width, height)
  context.imageSmoothingQuality = isPanning || state.isPlaying || state.pointRun || state.cameraRun ? 'low' : 'high'
  context.drawImage(reader.currentCanvas, left, top, width, height)
  context.strokeStyle = FRAME_BORDER_COLOR
  context.strokeRect(left + 0.5, top + 0.5, width - 1, height - 1)

  const frame = shownFrameOf(state)
  const trackers = shownTrackersOf(state)
  for (const tracker of trackers) drawTracker(context, view, tracker, frame, selectedTrackerIds.includes(tracker.id))
  const withPath = state.isPathVisible ? selectedAmong(trackers, selectedTrackerIds) : []
  for (const tracker of withPath) drawMotionPath(context, view, tracker, frame, state.pathWindow)
  context.beginPath()
  context.rect(left, top, width, height)
  context.clip()
  drawCameraSolveOverlay(context, view, state)
}
