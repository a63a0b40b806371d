import { closeMediaResult } from '../media-results.ts'
import type { MediaRequest, MediaResult } from '../preview-protocol.ts'

type ResultOf<Request extends MediaRequest> = Extract<MediaResult, { kind: Request['kind'] }>

interface PendingRequest {
  kind: MediaRequest['kind']
  resolve: (result: MediaResult) => void
  reject: (error: Error) => void
}

const UNEXPECTED = {
  video: 'Unexpected video result.',
  svg: 'Unexpected SVG result.',
  analysis: 'Unexpected analysis result.',
} as const

/** Asks the page for media that only it can read. */
export class MediaRequestClient {
  readonly #send: (id: number, request: MediaRequest) => void
  readonly #pending = new Map<number, PendingRequest>()
  #lastId = 0

  constructor(send: (id: number, request: MediaRequest) => void) {
    this.#send = send
  }

  /** The pictures in the result are the caller's, who closes them. */
  request<Request extends MediaRequest>(request: Request): Promise<ResultOf<Request>> {
    const id = ++this.#lastId
    const { kind } = request
    return new Promise<ResultOf<Request>>((resolve, reject) => {
      this.#pending.set(id, { kind, resolve: resolve as (result: MediaResult) => void, reject })
      this.#send(id, request)
    })
  }

  receive(id: number, result?: MediaResult, error?: string): void {
    const pending = this.#pending.get(id)
    this.#pending.delete(id)
    if (!pending) {
      if (result) closeMediaResult(result)
    } else if (error !== undefined || !result) {
      pending.reject(new Error(error ?? 'Missing worker media result.'))
    } else if (result.kind !== pending.kind) {
      closeMediaResult(result)
      pending.reject(new Error(UNEXPECTED[pending.kind]))
    } else pending.resolve(result)
  }
}
