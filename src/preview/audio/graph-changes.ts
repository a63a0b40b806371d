/** A time of an audio graph, for what no parameter can automate: another curve, another impulse. */
export interface GraphMoment {
  time: number
  /** Makes the change when the graph has come to the time. */
  run: (change: () => void) => void
}

export const presentMoment = (graph: BaseAudioContext): GraphMoment => ({
  time: graph.currentTime,
  run: (change) => change(),
})

/** A graph can stop only between blocks of so many samples, and only once in each place. */
const BLOCK = 128

/** Collects changes before an offline graph renders, and stops it for them on its way. */
export class TimedChanges {
  readonly #graph: OfflineAudioContext
  readonly #byBlock = new Map<number, (() => void)[]>()

  constructor(graph: OfflineAudioContext) {
    this.#graph = graph
  }

  momentAt(time: number): GraphMoment {
    const block = Math.floor((time * this.#graph.sampleRate) / BLOCK)
    return {
      time,
      run: (change) => {
        const changes = this.#byBlock.get(block)
        if (changes) changes.push(change)
        else this.#byBlock.set(block, [change])
      },
    }
  }

  async render(): Promise<AudioBuffer> {
    const graph = this.#graph
    const stops = [...this.#byBlock]
      .filter(([block]) => (block + 1) * BLOCK < graph.length)
      .map(async ([block, changes]) => {
        // Times are rounded up to the next block.
        await graph.suspend(Math.max(0, (block - 0.5) * BLOCK) / graph.sampleRate)
        try {
          for (const change of changes) change()
        } finally {
          await graph.resume()
        }
      })
    const [rendered] = await Promise.all([graph.startRendering(), Promise.all(stops)])
    return rendered
  }
}
