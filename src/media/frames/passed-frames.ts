import type { VideoSample } from 'mediabunny'
import { clamp } from '../../base/clamp.ts'
import { copyOfSample } from './sample-copies.ts'

const BUDGET_BYTES = 64 * 1024 ** 2
const MOST = 32

/**
 * Copies of the frames that a decoder last passed, for whoever steps back or plays a film backwards: each frame there
 * would need all from its keyframe on once more. They are copies because decoders in hardware lend out only few frames.
 */
export class PassedFrames {
  /** How many are kept. */
  readonly room: number
  #frames = new Map<number, VideoSample>()

  constructor(width: number, height: number) {
    this.room = clamp(Math.floor(BUDGET_BYTES / (1.5 * width * height)), 2, MOST)
  }

  /** The caller closes what it gets. */
  get(index: number): VideoSample | null {
    return this.#frames.get(index)?.clone() ?? null
  }

  async keep(index: number, sample: VideoSample): Promise<void> {
    const frames = this.#frames
    if (frames.has(index)) return
    const copy = await copyOfSample(sample)
    if (!copy) return
    // The film may have been closed meanwhile.
    if (frames !== this.#frames) return copy.close()
    frames.set(index, copy)
    const [oldest] = this.#frames.keys()
    if (this.#frames.size > this.room) this.#drop(oldest!)
  }

  clear(): void {
    for (const frame of this.#frames.values()) frame.close()
    this.#frames = new Map()
  }

  #drop(index: number) {
    this.#frames.get(index)?.close()
    this.#frames.delete(index)
  }
}
