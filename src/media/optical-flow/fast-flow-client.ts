/*
 * Sends each wanted frame to a worker started on first use and matches the reply to its promise by
 * id. Pixels go along only when the worker isn't thought to hold the pair, and once more if it
 * answers that the pair is missing. When the worker breaks down, waiting requests are rejected
 * with a special error, on which render computes the frame on its own thread with a cache of
 * prepared pairs. The epoch taken at the start of a render shows whether clear has run since.
 */
import {
  prepareFastFlowPair,
  renderFastFlowFrame,
  type FlowBlur,
  type PreparedFlowPair,
} from '../../base/optical-flow/fast-flow.ts'
import { ByteBudgetCache } from '../shared/byte-budget-cache.ts'
import type { FastFlowReply, FastFlowRequest } from './fast-flow-messages.ts'

const ANSWER_MS = 30_000
/**
 * Bounds only the list of keys kept here. The worker evicts by bytes, so a listed pair may be gone
 * there, which the missingPair reply makes up for.
 */
const MAX_UPLOADED = 64
const FALLBACK_BYTES = 64 * 1024 * 1024

/**
 * Sets a breakdown of the worker, after which the page can do the work, apart from errors about
 * the frames, which are passed on.
 */
class FastFlowWorkerUnavailable extends Error {}

interface PendingRequest {
  resolve: (reply: FastFlowReply) => void
  reject: (error: Error) => void
  timer: ReturnType<typeof setTimeout>
}

interface FlowFrames {
  /** Names the pair. */
  key: string
  left: Uint8Array
  right: Uint8Array
  width: number
  height: number
}

/** Frames between two others, made in a worker; in the page when there is none to be had. */
export class FastFlowClient {
  #worker: Worker | null = null
  /**
   * Stays true once set: clear ends the worker but doesn't reset this.
   */
  #isUnavailable = false
  #nextId = 0
  #epoch = 0
  /** The pairs that the worker holds, the oldest first. */
  readonly #uploaded = new Set<string>()
  readonly #pending = new Map<number, PendingRequest>()
  readonly #fallback = new ByteBudgetCache<string, PreparedFlowPair>(FALLBACK_BYTES)

  async render(frames: FlowFrames, time: number, blur?: FlowBlur): Promise<Uint8Array> {
    const epoch = this.#epoch
    if (!this.#isUnavailable && typeof Worker === 'function') {
      try {
        return await this.#renderInWorker(frames, time, blur, epoch)
      } catch (error) {
        if (!(error instanceof FastFlowWorkerUnavailable) || epoch !== this.#epoch) throw error
      }
    }
    return renderFastFlowFrame(this.#preparedPair(frames), time, blur)
  }

  /** Forgets all pairs; what is under way fails. */
  clear(): void {
    this.#epoch++
    this.#endWorker(new Error('Fast Optical Flow source was released'))
    this.#fallback.clear()
  }

  async #renderInWorker(frames: FlowFrames, time: number, blur: FlowBlur | undefined, epoch: number) {
    const { key, width, height } = frames
    const isKnown = this.#uploaded.has(key)
    let reply = await this.#ask(frames, time, blur, !isKnown)
    // Sent again once at most: a second missingPair has no pixels and fails the check below.
    if ('missingPair' in reply) reply = await this.#ask(frames, time, blur, true)
    // Must come before the key is noted: clear emptied the set, and a new worker wouldn't hold
    // this pair.
    if (epoch !== this.#epoch) throw new Error('Fast Optical Flow source was released')
    if (!('pixels' in reply) || reply.pixels.length !== width * height * 3) {
      throw new Error('Invalid Fast Optical Flow output')
    }
    if (!this.#uploaded.has(key) && this.#uploaded.size >= MAX_UPLOADED) {
      // A set runs in order of insertion, and adding a known key doesn't move it, so the pair
      // first uploaded goes, not the one least used.
      for (const oldest of this.#uploaded) {
        this.#uploaded.delete(oldest)
        break
      }
    }
    this.#uploaded.add(key)
    return reply.pixels
  }

  #preparedPair({ key, left, right, width, height }: FlowFrames): PreparedFlowPair {
    const known = this.#fallback.get(key)
    if (known) return known
    const pair = prepareFastFlowPair(left, right, width, height)
    this.#fallback.set(key, pair, pair.bytes)
    return pair
  }

  #ask(frames: FlowFrames, time: number, blur: FlowBlur | undefined, hasFrames: boolean): Promise<FastFlowReply> {
    const { key, width, height } = frames
    const id = ++this.#nextId
    const request: FastFlowRequest = { id, key, width, height, time, ...(blur && { blur }) }
    if (hasFrames) {
      // Copied because the buffers are transferred, which empties the arrays sent; the caller's
      // are still needed for a second sending or the fallback.
      request.left = Uint8Array.from(frames.left)
      request.right = Uint8Array.from(frames.right)
    }
    return new Promise((resolve, reject) => {
      // One late answer ends the worker for all pending requests, not just for its own.
      const timer = setTimeout(() => this.#breakDown(), ANSWER_MS)
      // Noted before posting, so that when posting throws, the breakdown finds this request and
      // rejects it.
      this.#pending.set(id, { resolve, reject, timer })
      try {
        const buffers = [request.left?.buffer, request.right?.buffer].filter((buffer) => buffer !== undefined)
        this.#startWorker().postMessage(request, buffers)
      } catch {
        this.#breakDown()
      }
    })
  }

  #startWorker(): Worker {
    if (this.#worker) return this.#worker
    const worker = new Worker(new URL('./fast-flow.worker.ts', import.meta.url), { type: 'module' })
    worker.onmessage = ({ data }: MessageEvent<FastFlowReply>) => this.#settle(data)
    worker.onerror = () => this.#breakDown()
    worker.onmessageerror = () => this.#breakDown()
    this.#worker = worker
    return worker
  }

  #settle(reply: FastFlowReply) {
    const request = this.#pending.get(reply.id)
    if (!request) return
    this.#pending.delete(reply.id)
    clearTimeout(request.timer)
    if ('error' in reply) request.reject(new Error(reply.error))
    else request.resolve(reply)
  }

  /** A worker that failed once isn't trusted again. */
  #breakDown() {
    this.#isUnavailable = true
    this.#endWorker(new FastFlowWorkerUnavailable('The optical-flow worker failed.'))
  }

  #endWorker(reason: Error) {
    this.#worker?.terminate()
    this.#worker = null
    this.#uploaded.clear()
    for (const { reject, timer } of this.#pending.values()) {
      clearTimeout(timer)
      reject(reason)
    }
    this.#pending.clear()
  }
}
