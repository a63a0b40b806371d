import type { PreviewWorkerCall, PreviewWorkerReport } from '../preview-protocol.ts'
import { Heartbeat } from './heartbeat.ts'
import { PendingAnswers } from './pending-answers.ts'
import { parkPreviewWorker, takePreviewWorker } from './worker-slot.ts'

export interface WorkerLinkEvents {
  onReport: (report: PreviewWorkerReport) => void
  /** A report could not be read, so nothing is known of what it told. */
  onUnreadable: () => void
  onDead: () => void
  /** Whether the worker owes an answer. */
  isWaiting: () => boolean
}

/** A call that is answered under the id that it gets. */
type Question = Extract<PreviewWorkerCall, { type: 'sample' | 'alpha' | 'cached-frame' }>
type WithoutId<Call> = Call extends unknown ? Omit<Call, 'id'> : never

/** The way to one worker. Throws when none can be started. */
export class WorkerLink {
  readonly heartbeat: Heartbeat
  readonly #worker: Worker
  readonly #answers = new PendingAnswers()
  #lastId = 0
  #isUsed = false
  #hasFailed = false

  constructor({ onReport, onUnreadable, onDead, isWaiting }: WorkerLinkEvents) {
    const worker = takePreviewWorker()
    this.#worker = worker
    worker.onmessage = ({ data }: MessageEvent<PreviewWorkerReport>) => {
      if (data.type === 'pong') this.heartbeat.notePong(data.id)
      else if (data.type === 'sample-result') this.#answers.settle(data.id, data.color)
      else if (data.type === 'alpha-result') this.#answers.settle(data.id, data.snapshot)
      else if (data.type === 'cached-frame-result') this.#answers.settle(data.id, data.pixels)
      else onReport(data)
    }
    worker.onmessageerror = onUnreadable
    worker.onerror = (event) => {
      event.preventDefault()
      console.error('[preview] worker error:', event.message)
      this.#hasFailed = true
      onDead()
    }
    const ping = () => {
      const id = ++this.#lastId
      this.post({ type: 'ping', id })
      return id
    }
    this.heartbeat = new Heartbeat({ ping, isWaiting, onDead })
  }

  post(call: PreviewWorkerCall, transfer: Transferable[] = []): void {
    this.#isUsed = true
    this.#worker.postMessage(call, transfer)
  }

  /** Null when the worker can't tell, or takes too long. */
  ask<Answer>(question: WithoutId<Question>): Promise<Answer | null> {
    const id = ++this.#lastId
    this.post({ ...question, id } as Question)
    return this.#answers.wait<Answer>(id)
  }

  close(): void {
    this.heartbeat.stop()
    this.#answers.clear()
    this.#worker.onmessage = null
    if (this.#isUsed || this.#hasFailed) this.#worker.terminate()
    else parkPreviewWorker(this.#worker)
  }
}
