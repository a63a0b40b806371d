import { clamp } from '../../../base/clamp.ts'
import { createStore, type ReadableStore } from '../../../base/observable-store.ts'
import { roundToFrame } from '../../state/time-functions.ts'
import type { ViewerMedium } from './viewer-media.ts'

interface PlayerState {
  time: number
  inPoint: number
  outPoint: number
  isPlaying: boolean
}

/** This near to the out point, playback begins anew. */
const END_MARGIN = 0.001

/** How much of a frame may be missing to the next one by rounding. */
const FRAME_TOLERANCE = 0.01

/** The viewer's own playhead, and the part of the footage that is to be used. */
export class FootagePlayer {
  readonly duration: number
  readonly fps: number
  readonly #store
  #medium: ViewerMedium | null = null
  /** Grows when playback starts or stops: older ones end. */
  #run = 0
  #wasInterrupted = false

  constructor(duration: number, fps: number) {
    this.duration = duration
    this.fps = fps
    this.#store = createStore<PlayerState>({ time: 0, inPoint: 0, outPoint: duration, isPlaying: false })
  }

  get store(): ReadableStore<PlayerState> {
    return this.#store
  }

  get #frame(): number {
    return 1 / this.fps
  }

  /** Where the frame begins that is seen: playback also stops between two. */
  get #seenTime(): number {
    const { time } = this.#store.get()
    return time < this.duration ? Math.floor(time * this.fps + FRAME_TOLERANCE) / this.fps : time
  }

  /** Takes the medium over, and goes on with it where another one was playing. Returns the call that ends its use. */
  connect(medium: ViewerMedium): () => void {
    this.#medium = medium
    void medium.show(this.#store.get().time)
    if (this.#wasInterrupted) void this.#play()
    return () => {
      this.#wasInterrupted = this.#store.get().isPlaying
      this.pause()
      medium.destroy()
      this.#medium = null
    }
  }

  seek(time: number): void {
    const place = clamp(time, 0, this.duration)
    this.#store.set({ time: place })
    void this.#medium?.show(place)
  }

  /** To the frame that is nearest to a place between two. */
  scrub(time: number): void {
    this.seek(roundToFrame(time, this.fps))
  }

  /** Stops, and goes on by whole frames. */
  step(frames: number): void {
    this.pause()
    this.seek(roundToFrame(this.#seenTime, this.fps) + frames * this.#frame)
  }

  goTo(place: 'start' | 'end' | 'inPoint' | 'outPoint'): void {
    this.pause()
    const { inPoint, outPoint } = this.#store.get()
    this.seek({ start: 0, end: this.duration, inPoint, outPoint }[place])
  }

  /** The points stay a frame apart. */
  trimTo(point: 'inPoint' | 'outPoint', time = this.#seenTime): number {
    const { inPoint, outPoint } = this.#store.get()
    const place = roundToFrame(time, this.fps)
    const trimmed =
      point === 'inPoint'
        ? clamp(place, 0, Math.max(0, outPoint - this.#frame))
        : clamp(place, Math.min(this.duration, inPoint + this.#frame), this.duration)
    this.#store.set({ [point]: trimmed })
    return trimmed
  }

  clearTrim(): void {
    this.#store.set({ inPoint: 0, outPoint: this.duration })
  }

  toggle(): void {
    if (!this.#store.get().isPlaying) return void this.#play()
    this.pause()
    this.seek(this.#seenTime)
  }

  pause(): void {
    this.#run++
    this.#medium?.pause()
    this.#store.set({ isPlaying: false })
  }

  async #play() {
    const medium = this.#medium
    if (!medium || this.duration <= 0) return
    const run = ++this.#run
    const { time, inPoint, outPoint } = this.#store.get()
    if (time < inPoint || time >= outPoint - END_MARGIN) this.seek(inPoint)
    this.#store.set({ isPlaying: true })
    try {
      await medium.play()
    } catch {
      // Refused, or paused before it began.
      if (run === this.#run) this.pause()
      return
    }
    for (let last = performance.now(); run === this.#run;) {
      await new Promise(requestAnimationFrame)
      const now = performance.now()
      if (run !== this.#run) return
      const state = this.#store.get()
      const next = medium.advance(state.time, (now - last) / 1000)
      last = now
      if (next >= state.outPoint) return this.#end(state.outPoint)
      this.#store.set({ time: next })
      await medium.show(next)
    }
  }

  #end(outPoint: number) {
    this.pause()
    this.seek(outPoint)
  }
}
