import type { PointTrackReply, PointTrackRequest } from './point-track-messages.ts'

/** One thread that matches trackers. It remembers their looks, so a tracker stays with one. Its maker closes it. */
export class PointTrackWorkerClient {
  readonly #worker = new Worker(new URL('./point-track.worker.ts', import.meta.url), { type: 'module' })
  readonly #waiting: { resolve: (reply: PointTrackReply) => void; reject: (error: Error) => void }[] = []
  #failure: Error | null = null

  constructor() {
    this.#worker.onmessage = ({ data }: MessageEvent<PointTrackReply>) => this.#waiting.shift()?.resolve(data)
    this.#worker.onerror = (event) => {
      event.preventDefault()
      this.#failure = new Error(event.message || 'Tracking failed')
      for (const { reject } of this.#waiting.splice(0)) reject(this.#failure)
    }
  }

  ask(request: PointTrackRequest): Promise<PointTrackReply> {
    if (this.#failure) return Promise.reject(this.#failure)
    this.#worker.postMessage(request, [request.pixels.buffer])
    return new Promise((resolve, reject) => this.#waiting.push({ resolve, reject }))
  }

  /** Also in the middle of a match, which is then never answered. */
  close(): void {
    this.#worker.terminate()
  }
}
