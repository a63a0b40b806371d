import type { RenderEngine } from '../../render/compositor/engine/render-engine.ts'
import type { PreviewWorkerCall, PreviewWorkerReport } from '../preview-protocol.ts'
import { PreviewWorker } from '../worker/preview-worker.ts'
import type { RenderThread } from './preview-renderer-store.ts'
import { parkPreviewWorker, takePreviewWorker } from './worker-slot.ts'

export interface PortEvents {
  onReport: (report: PreviewWorkerReport) => void
  /** A report could not be read, so nothing is known of what it told. */
  onUnreadable: () => void
  onDead: () => void
}

/** The way to what draws the preview. */
export interface PreviewPort {
  /** The engine, when it is on this thread. */
  readonly engine: RenderEngine | null
  post(call: PreviewWorkerCall, transfer?: Transferable[]): void
  close(): void
}

/** Throws when no worker can be started. */
export function openPreviewPort(thread: RenderThread, events: PortEvents): PreviewPort {
  return thread === 'worker' ? new WorkerPort(events) : new LocalPort(events)
}

/** A worker that takes longer to free what it holds is ended as it is. */
const END_MS = 1000

class WorkerPort implements PreviewPort {
  readonly engine = null
  readonly #worker = takePreviewWorker()
  #isSpent = false

  constructor({ onReport, onUnreadable, onDead }: PortEvents) {
    this.#worker.onmessage = ({ data }: MessageEvent<PreviewWorkerReport>) => onReport(data)
    this.#worker.onmessageerror = onUnreadable
    this.#worker.onerror = (event) => {
      event.preventDefault()
      console.error('[preview] worker error:', event.message)
      this.#isSpent = true
      onDead()
    }
  }

  post(call: PreviewWorkerCall, transfer: Transferable[] = []): void {
    this.#isSpent = true
    this.#worker.postMessage(call, transfer)
  }

  /** A worker that never got a message serves the next client. */
  close(): void {
    const worker = this.#worker
    if (!this.#isSpent) return parkPreviewWorker(worker)
    worker.onmessage = worker.onmessageerror = null
    worker.onerror = (event) => event.preventDefault()
    worker.postMessage({ type: 'end' } satisfies PreviewWorkerCall)
    setTimeout(() => worker.terminate(), END_MS)
  }
}

/** Draws on the page's own thread, in small steps, for machines where workers fail and users who prefer it. */
class LocalPort implements PreviewPort {
  readonly #worker: PreviewWorker
  #isClosed = false

  constructor({ onReport }: PortEvents) {
    const post = (report: PreviewWorkerReport) => {
      if (!this.#isClosed) onReport(report)
    }
    this.#worker = new PreviewWorker(post, { ownsThread: false })
  }

  get engine(): RenderEngine | null {
    return this.#worker.engine
  }

  post(call: PreviewWorkerCall): void {
    this.#worker.receive(call)
  }

  close(): void {
    this.#isClosed = true
    void this.#worker.destroy()
  }
}
