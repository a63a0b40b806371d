import type { Composition, WorkArea } from '../../document/records/document-types.ts'

/** Sound plays at full speed while playback starts, however late the first frames come. */
const PLAYBACK_START_MS = 800

export interface ClockTick {
  comp: Composition
  workArea: WorkArea | null | undefined
  currentTime: number
  /** Seconds since the tick before. */
  elapsed: number
  now: number
  isVisible: boolean
}

/** Where playback starts anew. */
export const playbackEnd = ({ duration }: Composition, workArea: WorkArea | null | undefined): number =>
  Math.min(workArea?.end ?? duration, duration)

/** The playhead in wall time: at most one frame past the newest one that was shown. */
export class PlaybackClock {
  /** Share of real time that playback reaches. */
  pace = 1
  /** Grows when playback starts somewhere else: frames from before don't count. */
  generation = 0
  #time: number | null = null
  #lastSet: number | null = null
  #startedAt: number | null = null
  /** The newest frame that was shown; in seconds. */
  #reference = 0

  /** Advances the playhead and answers the start of its frame. */
  advance({ comp, workArea, currentTime, elapsed, now, isVisible }: ClockTick): { time: number; hasJumped: boolean } {
    const { fps, duration } = comp
    this.#startedAt ??= now
    let hasJumped = false
    const jumpTo = (time: number) => {
      this.#reference = time - 1 / fps
      this.generation++
      hasJumped = true
      return time
    }
    let time = this.#time
    if (time === null || currentTime !== this.#lastSet) {
      time = jumpTo(currentTime)
      this.pace = 1
    }
    const room = Math.max(0, this.#reference + 2 / fps - 0.0001 - time)
    time += isVisible ? Math.min(elapsed, room) : elapsed
    if (time >= playbackEnd(comp, workArea)) time = jumpTo(Math.max(0, workArea?.start ?? 0))
    this.#time = time
    this.#lastSet = Math.min(Math.max(0, duration - 1 / fps), Math.floor(time * fps + 1e-6) / fps)
    return { time: this.#lastSet, hasJumped }
  }

  /** Playback stopped. */
  stop(): void {
    this.forgetPlace()
    this.#startedAt = null
    this.pace = 1
  }

  /** The next tick takes the playhead's place from the document. */
  forgetPlace(): void {
    this.#time = null
    this.#lastSet = null
  }

  /** A frame of this playback was shown, or given up. `tookMs` counts from when it was asked for. */
  noteShown(time: number, generation: number, fps: number, tookMs?: number): void {
    if (generation !== this.generation || this.#time === null) return
    this.#reference = Math.max(this.#reference, time)
    if (tookMs === undefined) return
    this.pace = 0.8 * this.pace + 0.2 * Math.min(1, 1000 / fps / Math.max(1, tookMs))
  }

  isStarting(now: number): boolean {
    return this.#startedAt !== null && now - this.#startedAt < PLAYBACK_START_MS
  }
}
