import type { Composition, WorkArea } from '../../document/records/document-types.ts'

/** Sound plays at full speed while playback starts, however late the first frames come. */
export const PLAYBACK_START_MS = 800

export interface ClockTick {
  comp: Composition
  workArea: WorkArea | null | undefined
  currentTime: number
  /** Seconds since the tick before. */
  elapsed: number
  now: number
  isVisible: boolean
}

/** The playhead in wall time, at most one frame past the newest one that was rendered. */
export class MainThreadClock {
  /** Share of real time that playback reaches. */
  pace = 1
  #time: number | null = null
  #lastSet: number | null = null
  #startedAt: number | null = null
  /** The newest rendered frame. */
  #reference = 0

  /** Advances the playhead and answers the start of its frame. */
  advance({ comp, workArea, currentTime, elapsed, now, isVisible }: ClockTick): number {
    const { fps, duration } = comp
    let sinceLast = elapsed
    if (this.#time === null || currentTime !== this.#lastSet) {
      if (this.#time === null) this.#startedAt = now
      this.#reference = Math.round(currentTime * fps)
      this.#time = this.#reference / fps
      this.pace = 1
      sinceLast = 0
    }
    const room = Math.max(0, (this.#reference + 2) / fps - 0.0001 - this.#time)
    const step = isVisible ? Math.min(sinceLast, room) : sinceLast
    this.#time += step
    const start = Math.max(0, workArea?.start ?? 0)
    if (this.#time >= Math.min(workArea?.end ?? duration, duration)) {
      this.#time = start
      this.#reference = Math.round(start * fps) - 1
    }
    this.#notePace(sinceLast > 0 ? step / sinceLast : 1)
    this.#lastSet = Math.floor(this.#time * fps + 1e-6) / fps
    return this.#lastSet
  }

  stop(): void {
    this.#time = null
    this.#lastSet = null
    this.#startedAt = null
    this.pace = 1
  }

  /** The playhead's true place is forgotten, as after a pause of the display. */
  forgetTime(): void {
    this.#time = null
  }

  noteRendered(frame: number): void {
    this.#reference = Math.max(this.#reference, frame)
  }

  /** Gives up the frame that the clock waits for. */
  skipTo(frame: number): number {
    this.#reference = Math.max(this.#reference + 1, frame)
    return this.#reference
  }

  isStarting(now: number): boolean {
    return this.#startedAt !== null && now - this.#startedAt < PLAYBACK_START_MS
  }

  #notePace(ratio: number) {
    const weight = ratio > this.pace ? 0.4 : 0.15
    this.pace = this.pace * (1 - weight) + ratio * weight
  }
}
