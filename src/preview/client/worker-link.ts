import type { PreviewWorkerCall, PreviewWorkerReport } from '../preview-protocol.ts'
import { Heartbeat } from './heartbeat.ts'
import { PendingAnswers } from './pending-answers.ts'
import { openPreviewPort, type PortEvents, type PreviewPort } from './preview-port.ts'
import type { RenderThread } from './preview-renderer-store.ts'

interface WorkerLinkEvents extends PortEvents {
  /** Whether an answer is owed. */
  isWaiting: () => boolean
}

/** A call that is answered under the id that it gets. */
type Question = Extract<PreviewWorkerCall, { type: 'sample' | 'alpha' | 'cached-frame' }>
type WithoutId<Call> = Call extends unknown ? Omit<Call, 'id'> : never

/** Calls, questions and signs of life. Throws when no worker can be started. */
export class WorkerLink {
  readonly port: PreviewPort
  readonly heartbeat: Heartbeat
  readonly #answers = new PendingAnswers()
  #lastId = 0
  #early: [PreviewWorkerCall, Transferable[]?][] | null = []

  constructor(thread: RenderThread, { isWaiting, onReport, ...events }: WorkerLinkEvents) {
    const receive = (report: PreviewWorkerReport) => {
      if (report.type === 'pong') this.heartbeat.notePong(report.id)
      else if (report.type === 'sample-result') this.#answers.settle(report.id, report.color)
      else if (report.type === 'alpha-result') this.#answers.settle(report.id, report.snapshot)
      else if (report.type === 'cached-frame-result') this.#answers.settle(report.id, report.pixels)
      else onReport(report)
    }
    this.port = openPreviewPort(thread, { ...events, onReport: receive })
    const ping = () => {
      const id = ++this.#lastId
      this.port.post({ type: 'ping', id })
      return id
    }
    this.heartbeat = new Heartbeat({ ping, isWaiting, onDead: events.onDead })
  }

  /** The surface comes first: what is posted before it waits. */
  post(call: PreviewWorkerCall, transfer?: Transferable[]): void {
    if (!this.#early) return this.port.post(call, transfer)
    if (call.type !== 'init') return void this.#early.push([call, transfer])
    this.port.post(call, transfer)
    const early = this.#early
    this.#early = null
    for (const waiting of early) this.port.post(...waiting)
  }

  /** Null when the worker can't tell, or takes too long. */
  ask<Answer>(question: WithoutId<Question>): Promise<Answer | null> {
    const id = ++this.#lastId
    const answer = this.#answers.wait<Answer>(id)
    this.post({ ...question, id } as Question)
    return answer
  }

  close(): void {
    this.heartbeat.stop()
    this.#answers.clear()
    this.port.close()
  }
}
