/*
 * Decodes EXR blobs in a few workers, or in the page itself once workers have failed. A job waits
 * in the queue until #dispatch finds it an idle worker; #settle matches the reply by id, frees the
 * worker and dispatches again. The map of jobs holds both waiting and sent ones, so it tells
 * whether the pool is idle and what must be rejected when it is disabled.
 */
import { decodeExr } from './exr-decode.ts'
import type { ExrImage } from './exr-types.ts'
import type { ExrWorkerRequest, ExrWorkerReply } from './exr-messages.ts'

interface Job {
  id: number
  blob: Blob
  /** Once sent. */
  worker: Worker | null
  timer?: ReturnType<typeof setTimeout>
  resolve: (image: ExrImage) => void
  reject: (reason: unknown) => void
}

class ExrPoolUnavailable extends Error {}

const IDLE_MS = 30_000
/** Many times what the largest picture takes. */
const JOB_MS = 60_000

/**
 * One fewer than the cores, within 1 and 4: 8 cores give 4 workers, 2 or an unknown number give 1.
 */
export const EXR_DECODE_WORKER_COUNT = Math.max(1, Math.min(4, (navigator.hardwareConcurrency || 2) - 1))

/** Decodes in workers that start when there is work and end when there was none for a while. */
class ExrDecodePool {
  readonly #busy = new Map<Worker, boolean>()
  readonly #jobs = new Map<number, Job>()
  readonly #queue: Job[] = []
  #nextId = 0
  #idleTimer: ReturnType<typeof setTimeout> | undefined
  isDisabled = typeof Worker !== 'function'

  decode(blob: Blob, signal: AbortSignal | undefined): Promise<ExrImage> {
    // Left running, the timer could end the worker that gets this job, and no answer would come.
    clearTimeout(this.#idleTimer)
    return new Promise((resolve, reject) => {
      const job: Job = { id: ++this.#nextId, blob, worker: null, resolve, reject }
      const abort = () => {
        reject(signal?.reason)
        // One that is being decoded keeps its worker until that answers.
        if (!job.worker) this.#forget(job)
      }
      signal?.addEventListener('abort', abort, { once: true })
      // Takes the listener off again, so that a signal which outlives many jobs doesn't hold on to
      // them.
      const settled = () => signal?.removeEventListener('abort', abort)
      job.resolve = (image) => (settled(), resolve(image))
      job.reject = (reason) => (settled(), reject(reason))
      this.#jobs.set(job.id, job)
      this.#queue.push(job)
      this.#dispatch()
    })
  }

  #forget(job: Job) {
    this.#jobs.delete(job.id)
    const at = this.#queue.indexOf(job)
    if (at >= 0) this.#queue.splice(at, 1)
    this.#endWhenIdle()
  }

  #dispatch() {
    try {
      while (this.#queue.length > 0 && !this.isDisabled) {
        const worker = this.#idleWorker()
        // All are busy. #settle and #giveUp dispatch again when there is room.
        if (!worker) return
        const job = this.#queue.shift()!
        job.worker = worker
        job.timer = setTimeout(() => this.#giveUp(job, worker), JOB_MS)
        this.#busy.set(worker, true)
        worker.postMessage({ id: job.id, blob: job.blob } satisfies ExrWorkerRequest)
      }
    } catch {
      // The job may have left the queue already, but it is still among the jobs, so it is rejected
      // with the others and decoded in the page.
      this.#disable()
    }
  }

  #idleWorker(): Worker | null {
    for (const [worker, isBusy] of this.#busy) if (!isBusy) return worker
    if (this.#busy.size >= EXR_DECODE_WORKER_COUNT) return null
    const worker = new Worker(new URL('./exr.worker.ts', import.meta.url), { type: 'module' })
    worker.onmessage = ({ data }: MessageEvent<ExrWorkerReply>) => this.#settle(worker, data)
    worker.onerror = () => this.#disable()
    worker.onmessageerror = () => this.#disable()
    this.#busy.set(worker, false)
    return worker
  }

  #settle(worker: Worker, reply: ExrWorkerReply) {
    const job = this.#jobs.get(reply.id)
    // Also true for a job that is no longer known.
    if (job?.worker !== worker) return
    clearTimeout(job.timer)
    this.#jobs.delete(job.id)
    // Done for an aborted job too: its worker is free only now, and settling its promise again has
    // no effect.
    this.#busy.set(worker, false)
    if ('image' in reply) job.resolve(reply.image)
    else job.reject(new Error(reply.error || 'Failed to decode EXR.'))
    this.#dispatch()
    this.#endWhenIdle()
  }

  /** One file must not keep those behind it waiting for ever. */
  #giveUp(job: Job, worker: Worker) {
    // #disable drops jobs without stopping their timers, so one can fire for a job that is gone.
    if (!this.#jobs.has(job.id)) return
    // With the worker out of the map, the dispatch below can start another in its place.
    worker.terminate()
    this.#busy.delete(worker)
    job.reject(new Error('Decoding this EXR took too long and was stopped.'))
    this.#forget(job)
    this.#dispatch()
  }

  #endWhenIdle() {
    clearTimeout(this.#idleTimer)
    if (this.#jobs.size === 0) this.#idleTimer = setTimeout(() => this.#endWorkers(), IDLE_MS)
  }

  #endWorkers() {
    for (const worker of this.#busy.keys()) worker.terminate()
    this.#busy.clear()
  }

  /** For the rest of the page's life; what was under way is decoded in the page. */
  #disable() {
    this.isDisabled = true
    this.#endWorkers()
    const jobs = [...this.#jobs.values()]
    this.#jobs.clear()
    this.#queue.length = 0
    for (const job of jobs) job.reject(new ExrPoolUnavailable('The EXR workers failed.'))
  }
}

const pool = new ExrDecodePool()

async function decodeInPage(blob: Blob, signal: AbortSignal | undefined): Promise<ExrImage> {
  // Decoding isn't given the signal, so it is looked at between the steps; an abort during
  // decoding shows only afterwards.
  signal?.throwIfAborted()
  const bytes = new Uint8Array(await blob.arrayBuffer())
  signal?.throwIfAborted()
  const image = await decodeExr(bytes)
  signal?.throwIfAborted()
  return image
}

/** Fails with a sentence for the user, or with the signal's reason. */
export async function decodeExrInPool(blob: Blob, signal?: AbortSignal): Promise<ExrImage> {
  signal?.throwIfAborted()
  if (pool.isDisabled) return decodeInPage(blob, signal)
  try {
    return await pool.decode(blob, signal)
  } catch (error) {
    // Errors about the file itself are passed on, since decoding it again in the page would be in
    // vain.
    if (error instanceof ExrPoolUnavailable) return decodeInPage(blob, signal)
    throw error
  }
}
