import type { Asset } from '../../document/records/document-types.ts'
import { audioBufferBytes, decodeAudioUrl, estimateDecodedBytes, reverseAudioBuffer } from './audio-buffers.ts'

const BUDGET_BYTES = 384 * 1024 * 1024

type Entry = AudioBuffer | 'loading' | 'skipped'

/** Decoded sound within a budget; what doesn't fit is played by the browser. */
export class DecodedMedia {
  readonly #forward = new Map<string, Entry>()
  readonly #reversed = new Map<string, Entry>()
  #bytes = 0

  /** Null while it is decoded, or when it can't be kept. */
  get(url: string, assets: readonly Asset[]): AudioBuffer | null {
    const known = this.#forward.get(url)
    if (known) return typeof known === 'string' ? null : known
    const asset = assets.find(({ objectUrl }) => objectUrl === url)
    this.#keepSoundOf(assets)
    if (this.#bytes + estimateDecodedBytes(asset?.duration ?? 0) > BUDGET_BYTES) {
      this.#forward.set(url, 'skipped')
      return null
    }
    this.#forward.set(url, 'loading')
    void this.#decode(url)
    return null
  }

  isWaiting(url: string): boolean {
    return this.#forward.get(url) === 'loading'
  }

  /** The sound from its end to its start. */
  getReversed(url: string, assets: readonly Asset[]): AudioBuffer | null {
    const known = this.#reversed.get(url)
    if (known) return typeof known === 'string' ? null : known
    const forward = this.get(url, assets)
    if (forward) {
      const reversed = reverseAudioBuffer(forward)
      this.#reversed.set(url, reversed)
      return reversed
    }
    if (!this.isWaiting(url)) void this.#decodeReversed(url)
    return null
  }

  clear(): void {
    this.#forward.clear()
    this.#reversed.clear()
    this.#bytes = 0
  }

  /** What was taken out of the project makes room for what came. */
  #keepSoundOf(assets: readonly Asset[]) {
    const urls = new Set(assets.map(({ objectUrl }) => objectUrl))
    for (const [url, entry] of this.#forward) {
      if (urls.has(url)) continue
      if (typeof entry !== 'string') this.#bytes -= audioBufferBytes(entry)
      this.#forward.delete(url)
      this.#reversed.delete(url)
    }
  }

  async #decode(url: string) {
    const buffer = await decodeAudioUrl(url)
    // The document may have been closed meanwhile.
    if (this.#forward.get(url) !== 'loading') return
    const bytes = buffer ? audioBufferBytes(buffer) : Infinity
    const fits = this.#bytes + bytes <= BUDGET_BYTES
    if (fits) this.#bytes += bytes
    this.#forward.set(url, fits ? buffer! : 'skipped')
  }

  async #decodeReversed(url: string) {
    this.#reversed.set(url, 'loading')
    const buffer = await decodeAudioUrl(url)
    if (this.#reversed.get(url) === 'loading') this.#reversed.set(url, buffer ? reverseAudioBuffer(buffer) : 'skipped')
  }
}
