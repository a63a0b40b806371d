import { ByteBudgetCache } from '../shared/byte-budget-cache.ts'
import type { ExrImage } from './exr-types.ts'

const MAX_BYTES = 128 * 1024 * 1024
const MAX_FRAMES = 64

/** Decoded frames of sequences, by where they come from and their numbers there: the longest unused leave first. */
export class ExrFrameCache {
  readonly #frames: ByteBudgetCache<string, ExrImage>
  readonly #prefixes = new Map<unknown, string>()
  /** Every frame counts as at least its share of the budget, which bounds their number. */
  readonly #leastBytes: number
  #lastSource = 0

  constructor(maxBytes = MAX_BYTES, maxFrames = MAX_FRAMES) {
    this.#frames = new ByteBudgetCache(maxBytes)
    this.#leastBytes = Math.floor(maxBytes / maxFrames)
  }

  get(source: unknown, index: number): ExrImage | undefined {
    return this.#frames.get(this.#prefixOf(source) + index)
  }

  has(source: unknown, index: number): boolean {
    return this.#frames.has(this.#prefixOf(source) + index)
  }

  /** One that is too large isn't kept. */
  set(source: unknown, index: number, image: ExrImage): void {
    this.#frames.set(this.#prefixOf(source) + index, image, Math.max(this.#leastBytes, image.data.byteLength))
  }

  deleteSource(source: unknown): void {
    const prefix = this.#prefixOf(source)
    for (const key of this.#frames.keys()) if (key.startsWith(prefix)) this.#frames.delete(key)
    this.#prefixes.delete(source)
  }

  #prefixOf(source: unknown): string {
    if (!this.#prefixes.has(source)) this.#prefixes.set(source, `${++this.#lastSource}:`)
    return this.#prefixes.get(source)!
  }
}
