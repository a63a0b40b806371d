import { IdleKeys } from '../../base/idle-keys.ts'
import type { Asset } from '../../document/records/document-types.ts'
import { audioBufferBytes, decodeAudioUrl, estimateDecodedBytes } from './audio-buffers.ts'

const BUDGET_BYTES = 384 * 1024 * 1024

/** What is crowded out is tried again when others are no longer played. */
type Entry = AudioBuffer | 'loading' | 'crowded out' | 'skipped'

/** Decoded sound within a budget; what doesn't fit is played by the browser, though less exactly. */
export class DecodedMedia {
  readonly #budget: number
  readonly #forward = new Map<string, Entry>()
  readonly #idle = new IdleKeys()
  #bytes = 0

  constructor(budgetBytes = BUDGET_BYTES) {
    this.#budget = budgetBytes
  }

  /** Null while it is decoded, or when it can't be kept. */
  get(url: string, assets: readonly Asset[]): AudioBuffer | null {
    this.#idle.noteUse(url)
    const known = this.#forward.get(url)
    if (known && known !== 'crowded out') return typeof known === 'string' ? null : known
    if (known && !this.#dropIdle()) return null
    const asset = assets.find(({ objectUrl }) => objectUrl === url)
    const bytes = estimateDecodedBytes(asset?.duration ?? 0)
    this.#keepSoundOf(assets)
    if (bytes > this.#budget) this.#forward.set(url, 'skipped')
    else if (this.#hasRoomFor(bytes)) {
      this.#forward.set(url, 'loading')
      void this.#decode(url)
    } else this.#forward.set(url, 'crowded out')
    return null
  }

  /** The sound, if it is decoded already. */
  kept(url: string): AudioBuffer | null {
    const known = this.#forward.get(url)
    return known instanceof AudioBuffer ? known : null
  }

  isWaiting(url: string): boolean {
    return this.#forward.get(url) === 'loading'
  }

  clear(): void {
    this.#forward.clear()
    this.#bytes = 0
  }

  /** What was taken out of the project makes room for what came. */
  #keepSoundOf(assets: readonly Asset[]) {
    const urls = new Set(assets.map(({ objectUrl }) => objectUrl))
    for (const url of this.#forward.keys()) if (!urls.has(url)) this.#drop(url)
  }

  #hasRoomFor(bytes: number): boolean {
    const fits = () => this.#bytes + bytes <= this.#budget
    return fits() || (this.#dropIdle() && fits())
  }

  /** Answers whether any sound was kept that nobody has played lately. */
  #dropIdle(): boolean {
    const before = this.#bytes
    for (const url of this.#idle.take(() => false)) this.#drop(url)
    return this.#bytes < before
  }

  #drop(url: string) {
    const entry = this.#forward.get(url)
    if (entry && typeof entry !== 'string') this.#bytes -= audioBufferBytes(entry)
    this.#forward.delete(url)
  }

  async #decode(url: string) {
    const buffer = await decodeAudioUrl(url)
    // The document may have been closed meanwhile.
    if (this.#forward.get(url) !== 'loading') return
    const bytes = buffer ? audioBufferBytes(buffer) : 0
    const fits = this.#hasRoomFor(bytes)
    if (fits) this.#bytes += bytes
    this.#forward.set(url, !buffer ? 'skipped' : fits ? buffer : 'crowded out')
  }
}
