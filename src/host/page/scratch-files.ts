import type { ScratchJob, ScratchPart } from './scratch.ts'
import threadText from './scratch-thread.ts?script-text'

/** Several, so that the page fills one while the host empties another. */
const FILE_COUNT = 3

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
  private worker: Worker | null = null
  private isReady: Promise<boolean> | undefined
  private lastJob: Promise<unknown> = Promise.resolve()

  /** `askHost` answers whether the host has found all files of these names. */
  constructor(askHost: (names: readonly string[]) => Promise<boolean>) {
    this.askHost = askHost
  }

  /** Null when this way isn't open here. The arrays are copied before anything else happens. */
  async write(arrays: readonly Uint8Array[]): Promise<ScratchTransfer | null> {
    const copies = arrays.map((bytes) => bytes.slice())
    if (!(await (this.isReady ??= this.open().catch(() => false)))) return null
    const name = this.free.pop() ?? (await new Promise<string>((resolve) => this.waiting.push(resolve)))
    const release = () => {
      const next = this.waiting.shift()
      if (next) next(name)
      else this.free.push(name)
    }
    try {
      const buffers = copies.map((bytes) => bytes.buffer)
      await this.run({ kind: 'write', name, arrays: copies }, buffers)
    } catch {
      release()
      return null
    }
    let offset = 0
    const parts = arrays.map(({ length }) => ({ scratch: name, offset: (offset += length) - length, length }))
    return { parts, release }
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
  private run(job: ScratchJob, transferred: Transferable[] = []): Promise<void> {
    const worker = this.worker!
    const done = this.lastJob
      .catch(() => {})
      .then(
        () =>
          new Promise<void>((resolve, reject) => {
            worker.onmessage = ({ data }) => (data === null ? resolve() : reject(new Error(String(data))))
            worker.onerror = () => reject(new Error('The transfer thread has failed.'))
            worker.postMessage(job, transferred)
          }),
      )
    this.lastJob = done
    return done
  }
}
