import type { ScratchAnswer, ScratchJob, ScratchPart } from './scratch.ts'
import threadText from './scratch-thread.ts?script-text'

/** Several, so that the page fills one while the host empties another. */
const FILE_COUNT = 3
/** So much is copied at a time, as that holds the page. The buffers are used again: fresh memory costs far more. */
const PIECE_BYTES = 4 * 2 ** 20

interface ScratchTransfer {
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

  /** Null when this way isn't open here. Until it answers, the arrays must stay as they are. */
  async write(arrays: readonly Uint8Array[]): Promise<ScratchTransfer | null> {
    if (!(await (this.isReady ??= this.open().catch(() => false)))) return null
    const name = this.free.pop() ?? (await new Promise<string>((resolve) => this.waiting.push(resolve)))
    const release = () => {
      const next = this.waiting.shift()
      if (next) next(name)
      else this.free.push(name)
    }
    const parts: ScratchPart[] = []
    let offset = 0
    try {
      for (const array of arrays) {
        parts.push({ scratch: name, offset, length: array.length })
        for (let start = 0; start < array.length; start += PIECE_BYTES) {
          await this.writePiece(name, offset + start, array.subarray(start, start + PIECE_BYTES))
        }
        offset += array.length
      }
    } catch {
      release()
      return null
    }
    return { parts, release }
  }

  private async writePiece(name: string, at: number, piece: Uint8Array) {
    const buffer = this.spares.pop() ?? new ArrayBuffer(PIECE_BYTES)
    const bytes = new Uint8Array(buffer, 0, piece.length)
    bytes.set(piece)
    const spare = await this.run({ kind: 'write', name, at, bytes }, [buffer])
    if (spare) this.spares.push(spare)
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
