import { IdleKeys } from '../../base/idle-keys.ts'
import { decodeAudioUrl } from './audio-buffers.ts'
import type { DecodedSound } from './buffer-voices.ts'

const PART_SECONDS = 10
/** Each part goes on so far on both sides, so that one can fade into the next. */
const OVERLAP_SECONDS = 1
/** More are kept only while they are played. A part in stereo takes 5 MB. */
const MOST_PARTS = 24

/** Sound that is played backwards. It is read part by part, as recordings may last for hours. */
export class ReversedSound {
  /** Null while a part is read, and when it can't be. */
  readonly #parts = new Map<string, DecodedSound | null>()
  readonly #idle = new IdleKeys()

  /** What is heard from a place of a medium on; null while it is read, and where there is nothing. */
  get(url: string, mediaTime: number): DecodedSound | null {
    if (mediaTime < 0) return null
    const index = Math.floor(mediaTime / PART_SECONDS)
    const part = this.#part(url, index)
    // The first one is due at once, and isn't to wait for the next.
    if (part && index > 0) this.#part(url, index - 1)
    return part
  }

  clear(): void {
    this.#parts.clear()
  }

  #part(url: string, index: number): DecodedSound | null {
    const key = `${index} ${url}`
    this.#idle.noteUse(key)
    const known = this.#parts.get(key)
    if (known !== undefined) return known
    if (this.#parts.size >= MOST_PARTS) for (const idle of this.#idle.take(() => false)) this.#parts.delete(idle)
    this.#parts.set(key, null)
    void this.#read(key, url, index * PART_SECONDS)
    return null
  }

  async #read(key: string, url: string, start: number) {
    const seconds = PART_SECONDS + 2 * OVERLAP_SECONDS
    const buffer = await decodeAudioUrl(url, { start: start - OVERLAP_SECONDS, seconds })
    if (!buffer || !this.#parts.has(key)) return
    for (let channel = 0; channel < buffer.numberOfChannels; channel++) buffer.getChannelData(channel).reverse()
    this.#parts.set(key, { buffer, from: start - OVERLAP_SECONDS + seconds })
  }
}
