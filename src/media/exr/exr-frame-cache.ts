import type { ExrImage } from './exr-types.ts'

interface Entry {
  source: unknown
  offset: number
  image: ExrImage
}

const MAX_BYTES = 128 * 1024 * 1024
const MAX_FRAMES = 64

/** Decoded frames of sequences, by where they come from: the longest unused leave first. */
export class ExrFrameCache {
  readonly #maxBytes: number
  readonly #maxFrames: number
  readonly #sources = new Map<unknown, Map<number, Entry>>()
  /** The longest unused first. */
  readonly #entries = new Set<Entry>()
  #bytes = 0

  constructor(maxBytes = MAX_BYTES, maxFrames = MAX_FRAMES) {
    this.#maxBytes = maxBytes
    this.#maxFrames = maxFrames
  }

  get(source: unknown, offset: number): ExrImage | undefined {
    const entry = this.#sources.get(source)?.get(offset)
    if (!entry) return undefined
    this.#entries.delete(entry)
    this.#entries.add(entry)
    return entry.image
  }

  has(source: unknown, offset: number): boolean {
    return Boolean(this.#sources.get(source)?.has(offset))
  }

  /** One that is too large isn't kept. */
  set(source: unknown, offset: number, image: ExrImage): void {
    const earlier = this.#sources.get(source)?.get(offset)
    if (earlier) this.#remove(earlier)
    const bytes = image.data.byteLength
    if (bytes > this.#maxBytes || this.#maxFrames <= 0) return
    for (const oldest of this.#entries) {
      if (this.#bytes + bytes <= this.#maxBytes && this.#entries.size < this.#maxFrames) break
      this.#remove(oldest)
    }
    const entry = { source, offset, image }
    const frames = this.#sources.get(source) ?? new Map<number, Entry>()
    this.#sources.set(source, frames.set(offset, entry))
    this.#entries.add(entry)
    this.#bytes += bytes
  }

  deleteSource(source: unknown): void {
    for (const entry of [...(this.#sources.get(source)?.values() ?? [])]) this.#remove(entry)
  }

  #remove(entry: Entry) {
    const frames = this.#sources.get(entry.source)
    frames?.delete(entry.offset)
    if (frames?.size === 0) this.#sources.delete(entry.source)
    this.#entries.delete(entry)
    this.#bytes -= entry.image.data.byteLength
  }
}
