import { timelineTracks } from '../element-markers.ts'

/** Pictures out of view wait until the page is idle, by when the far ones have been culled, but no longer than this. */
const LONGEST_WAIT_MS = 500

const drawn = new WeakSet<HTMLCanvasElement>()
/** The canvases that have no picture yet, and how to draw their newest. */
const waiting = new Map<HTMLCanvasElement, () => void>()
let isLookDue = false

/**
 * Draws before the next frame, unless it's the first picture of a canvas out of view: when many layers are expanded
 * together, most of their new rows land far below the view and go again.
 */
export function drawInTime(canvas: HTMLCanvasElement, draw: () => void): void {
  if (drawn.has(canvas)) return draw()
  waiting.set(canvas, draw)
  if (!isLookDue) queueMicrotask(drawThoseInView)
  isLookDue = true
}

function drawThoseInView() {
  isLookDue = false
  const bottom = timelineTracks()?.getBoundingClientRect().bottom ?? Infinity
  // All are measured before any is drawn, which changes its size.
  drawWaiting([...waiting.keys()].filter((canvas) => canvas.getBoundingClientRect().top < bottom))
  if (waiting.size > 0) requestIdleCallback(() => drawWaiting([...waiting.keys()]), { timeout: LONGEST_WAIT_MS })
}

function drawWaiting(canvases: readonly HTMLCanvasElement[]) {
  for (const canvas of canvases) {
    if (canvas.isConnected) waiting.get(canvas)?.()
    drawn.add(canvas)
    waiting.delete(canvas)
  }
}
