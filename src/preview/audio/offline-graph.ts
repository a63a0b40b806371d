import type { GraphMoment } from './graph-moments.ts'
import { SOUND_RATE } from './sound-reader.ts'

/** A graph can stop only between blocks of so many samples, and only once in each place. */
const BLOCK = 128

type Change = () => void | Promise<void>

/** Renders sound faster than it plays, and stops for changes on its way. Whoever creates it closes it. */
export class OfflineGraph {
  readonly graph: OfflineAudioContext
  /** Browsers keep a graph until it has rendered all. One that lives in a frame goes with it at any time. */
  readonly #frame = document.createElement('iframe')
  readonly #changes = new Map<number, Change[]>()
  #fail: (reason: unknown) => void = () => {}
  readonly #failure = new Promise<never>((_, reject) => (this.#fail = reject))

  /** `length` counts samples. */
  constructor(length: number) {
    this.#frame.hidden = true
    document.documentElement.append(this.#frame)
    const { OfflineAudioContext } = this.#frame.contentWindow as Window & typeof globalThis
    this.graph = new OfflineAudioContext(2, length, SOUND_RATE)
    this.#failure.catch(() => {})
  }

  momentAt(time: number): GraphMoment {
    return { time, run: (change) => this.stopAt(time, change) }
  }

  /** Makes a change before the graph renders the block with this time, however long the change takes. */
  stopAt(time: number, change: Change): void {
    const block = Math.floor((time * SOUND_RATE) / BLOCK)
    const changes = this.#changes.get(block)
    if (changes) changes.push(change)
    else if ((block + 1) * BLOCK < this.graph.length) {
      this.#changes.set(block, [change])
      this.#stopBefore(block).catch(this.#fail)
    }
  }

  render(): Promise<AudioBuffer> {
    return Promise.race([this.graph.startRendering(), this.#failure])
  }

  close(): void {
    this.#frame.remove()
  }

  async #stopBefore(block: number) {
    // Times are rounded up to the next block.
    await this.graph.suspend(Math.max(0, (block - 0.5) * BLOCK) / SOUND_RATE)
    // A change may add others in the same place.
    for (const change of this.#changes.get(block)!) await change()
    this.#changes.delete(block)
    await this.graph.resume()
  }
}
