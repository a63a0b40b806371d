export const MIN_VIEWER_SCALE = 0.05
export const MAX_VIEWER_SCALE = 8

const PX_PER_LINE = 16
const TIME_CONSTANT_MS = 55
/** Logarithmic distance at which the target counts as reached. */
const CLOSE_ENOUGH = 1e-4
/** After a pause, the movement goes on from where it was. */
const MAX_FRAME_MS = 64

/** One step of the wheel; down zooms out. `deltaMode` and `deltaY` are those of the event. */
export function wheelZoomScale(scale: number, deltaY: number, deltaMode: number, pageHeight = 800): number {
  const unit = [1, PX_PER_LINE, pageHeight][deltaMode] ?? 1
  return Math.min(MAX_VIEWER_SCALE, Math.max(MIN_VIEWER_SCALE, scale * Math.exp(-deltaY * unit * 0.0014)))
}

interface FrameScheduler {
  request: (callback: (time: number) => void) => number
  cancel: (frame: number) => void
  now: () => number
}

const displayFrames: FrameScheduler = {
  request: (callback) => requestAnimationFrame(callback),
  cancel: (frame) => cancelAnimationFrame(frame),
  now: () => performance.now(),
}

/** Moves a scale towards its target, by equal ratios in equal times. */
export class SmoothZoomAnimator {
  private update: (scale: number) => void = () => {}
  private readonly scheduler: FrameScheduler
  private frame: number | null = null
  private current = 1
  private target: number | null = null
  private lastTime = 0

  constructor(scheduler = displayFrames) {
    this.scheduler = scheduler
  }

  /** Who gets each new scale from now on. */
  setOutput(update: (scale: number) => void) {
    this.update = update
  }

  zoomTo(from: number, to: number) {
    if (this.target === null) {
      this.current = from
      this.lastTime = this.scheduler.now()
    }
    this.target = to
    this.frame ??= this.scheduler.request(this.step)
  }

  /** Where the zoom is heading, or the given scale while it rests. */
  targetScale(fallback: number): number {
    return this.target ?? fallback
  }

  /** Leaves the scale where it is. */
  cancel() {
    if (this.frame !== null) this.scheduler.cancel(this.frame)
    this.frame = null
    this.target = null
  }

  private readonly step = (time: number) => {
    this.frame = null
    if (this.target === null) return
    const elapsed = Math.min(MAX_FRAME_MS, Math.max(0, time - this.lastTime))
    const distance = Math.log(this.target / this.current)
    const next = this.current * Math.exp(distance * (1 - Math.exp(-elapsed / TIME_CONSTANT_MS)))
    const isThere = Math.abs(distance) < CLOSE_ENOUGH || Math.abs(Math.log(this.target / next)) < CLOSE_ENOUGH
    this.current = isThere ? this.target : next
    this.lastTime = time
    if (isThere) this.target = null
    this.update(this.current)
    if (this.target !== null) this.frame ??= this.scheduler.request(this.step)
  }
}
