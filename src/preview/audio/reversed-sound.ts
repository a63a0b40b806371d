import { IdleKeys } from '../../base/idle-keys.ts'
import { decodeAudioUrl } from './audio-buffers.ts'
import type { DecodedSound } from './buffer-voices.ts'

const PART_SECONDS = 10
/** Each part goes on so far on both sides, so that one can fade into the next. */
const OVERLAP_SECONDS = 1
const READ_SECONDS = PART_SECONDS + 2 * OVERLAP_SECONDS
/** More are kept only while they are played. A part in stereo takes 5 MB. */
const MOST_PARTS = 24

/** Sound that is played backwards. It is read part by part, as recordings may last for hours. */
export class ReversedSound {
  /** Null while a part is read, and when it can't be. */
  readonly #parts = new Map<string, DecodedSound | null>()
  readonly #idle = new IdleKeys()

  /**
   * What is heard from a place of a medium on; null while it is read, and where there is nothing. What is decoded already,
   * as of a sound that was played forwards until now, needn't be read.
   */
  get(url: string, mediaTime: number, decoded: AudioBuffer | null = null): DecodedSound | null {
    if (mediaTime < 0) return null
    const index = Math.floor(mediaTime / PART_SECONDS)
    const part = this.#part(url, index, decoded)
    // The first one is due at once, and isn't to wait for the next.
    if (part && index > 0) this.#part(url, index - 1, decoded)
    return part
  }

  clear(): void {
    this.#parts.clear()
  }

  #part(url: string, index: number, decoded: AudioBuffer | null): DecodedSound | null {
    const key = `${index} ${url}`
    this.#idle.noteUse(key)
    const known = this.#parts.get(key)
    if (known !== undefined) return known
    if (this.#parts.size >= MOST_PARTS) for (const idle of this.#idle.take(() => false)) this.#parts.delete(idle)
    const start = index * PART_SECONDS - OVERLAP_SECONDS
    const part = decoded && reversed(partOf(decoded, start), start)
    this.#parts.set(key, part)
    if (!part) void this.#read(key, url, start)
    return part
  }

  async #read(key: string, url: string, start: number) {
    const buffer = await decodeAudioUrl(url, { start, seconds: READ_SECONDS })
    if (buffer && this.#parts.has(key)) this.#parts.set(key, reversed(buffer, start))
  }
}

function partOf(decoded: AudioBuffer, start: number): AudioBuffer {
  const { numberOfChannels, sampleRate } = decoded
  const part = new AudioBuffer({ length: READ_SECONDS * sampleRate, numberOfChannels, sampleRate })
  const first = start * sampleRate
  for (let channel = 0; channel < numberOfChannels; channel++) {
    const samples = part.getChannelData(channel).subarray(Math.max(0, -first))
    decoded.copyFromChannel(samples, channel, Math.max(0, first))
  }
  return part
}

function reversed(buffer: AudioBuffer, start: number): DecodedSound {
  for (let channel = 0; channel < buffer.numberOfChannels; channel++) buffer.getChannelData(channel).reverse()
  return { buffer, from: start + READ_SECONDS }
}
