import type { ScratchAnswer, ScratchJob, ScratchPart } from './scratch.ts'
import threadText from './scratch-thread.ts?script-text'

/** Several, so that the page fills one while the host empties another. */
const FILE_COUNT = 3
/** Buffers up to this size are used again: fresh memory costs several times what filling it does. */
const SPARE_BYTES = 16 * 2 ** 20

export interface ScratchTransfer {
  readonly parts: readonly ScratchPart[]
  /** To be called once the host has read the parts. */
  readonly release: () => void
}

/**
 * Hands large byte arrays to the host through files of the page's private file system, which the host reads from the disk's
 * cache. That takes a third of the time of a network request.
 */
export class ScratchFiles {
  private readonly askHost: (names: readonly string[]) => Promise<boolean>
  private readonly names = Array.from({ length: FILE_COUNT }, () => crypto.randomUUID())
  private readonly free: string[] = []
  private readonly waiting: ((name: string) => void)[] = []
  private readonly spares: ArrayBuffer[] = []
  private worker: Worker | null = null
  private isReady: Promise<boolean> | undefined
  private lastJob: Promise<unknown> = Promise.resolve()

  /** `askHost` answers whether the host has found all files of these names. */
  constructor(askHost: (names: readonly string[]) => Promise<boolean>) {
    this.askHost = askHost
  }

  /** Null when this way isn't open here. The arrays are copied before anything else happens. */
  async write(arrays: readonly Uint8Array[]): Promise<ScratchTransfer | null> {
    const bytes = this.join(arrays)
    if (!(await (this.isReady ??= this.open().catch(() => false)))) return null
    const name = this.free.pop() ?? (await new Promise<string>((resolve) => this.waiting.push(resolve)))
    const release = () => {
      const next = this.waiting.shift()
      if (next) next(name)
      else this.free.push(name)
    }
    try {
      const spare = await this.run({ kind: 'write', name, bytes }, [bytes.buffer])
      if (spare && spare.byteLength <= SPARE_BYTES && this.spares.length < FILE_COUNT) this.spares.push(spare)
    } catch {
      release()
      return null
    }
    let offset = 0
    const parts = arrays.map(({ length }) => ({ scratch: name, offset: (offset += length) - length, length }))
    return { parts, release }
  }

  private join(arrays: readonly Uint8Array[]): Uint8Array<ArrayBuffer> {
    const size = arrays.reduce((sum, { length }) => sum + length, 0)
    const spare = this.spares.pop()
    const joined = spare && spare.byteLength >= size ? new Uint8Array(spare, 0, size) : new Uint8Array(size)
    let offset = 0
    for (const bytes of arrays) {
      joined.set(bytes, offset)
      offset += bytes.length
    }
    return joined
  }

  private async open(): Promise<boolean> {
    const address = URL.createObjectURL(new Blob([threadText], { type: 'text/javascript' }))
    this.worker = new Worker(address, { name: 'host-transfers' })
    await this.run({ kind: 'create', names: this.names })
    URL.revokeObjectURL(address)
    const isFound = await this.askHost(this.names)
    this.free.push(...this.names)
    return isFound
  }

  /** One job at a time, so that each answer belongs to the job before it. */
  private run(job: ScratchJob, transferred: Transferable[] = []): Promise<ArrayBuffer | null> {
    const worker = this.worker!
    const done = this.lastJob
      .catch(() => {})
      .then(
        () =>
          new Promise<ArrayBuffer | null>((resolve, reject) => {
            worker.onmessage = ({ data }: MessageEvent<ScratchAnswer>) =>
              typeof data === 'string' ? reject(new Error(data)) : resolve(data)
            worker.onerror = () => reject(new Error('The transfer thread has failed.'))
            worker.postMessage(job, transferred)
          }),
      )
    this.lastJob = done
    return done
  }
}
