import type { Composition, WorkArea } from '../../document/records/document-types.ts'
import { workAreaFrames } from '../active-composition.ts'

/** While playing, only this many frames are drawn ahead. */
const PLAYING_REACH = 15

/** Which frames are worth drawing before anybody asks for them. */
export class IdleFrames {
  /** Frames that could not be drawn, or not whole. */
  readonly #failed = new Set<number>()
  /** Frames that were drawn, and of which the cache has not told yet. */
  readonly #awaited = new Set<number>()

  clear(): void {
    this.#failed.clear()
    this.#awaited.clear()
  }

  noteFailed(frame: number): void {
    this.#failed.add(frame)
  }

  noteDrawn(frame: number): void {
    this.#awaited.add(frame)
  }

  noteCached(isCached: (frame: number) => boolean): void {
    for (const frame of this.#awaited) if (isCached(frame)) this.#awaited.delete(frame)
  }

  /** The first frame after the playhead, round the work area, that is still to be drawn. */
  next(
    comp: Composition,
    workArea: WorkArea | null | undefined,
    time: number,
    isPlaying: boolean,
    isCached: (frame: number) => boolean,
  ): number | null {
    const [first, last] = workAreaFrames(comp, workArea)
    const length = last - first + 1
    const playhead = Math.min(last, Math.max(first, Math.round(time * comp.fps)))
    const reach = isPlaying ? Math.min(PLAYING_REACH, length) : length
    for (let ahead = 1; ahead <= reach; ahead++) {
      const frame = first + ((playhead - first + ahead) % length)
      if (!isCached(frame) && !this.#failed.has(frame) && !this.#awaited.has(frame)) return frame
    }
    return null
  }
}
