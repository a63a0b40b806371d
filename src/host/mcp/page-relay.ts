/*
 * Forwards MCP requests to the one attached editor page and matches its replies to the waiting
 * promises by id. A call is entered in a map with its own timer, then sent; a reply, the timeout,
 * a failed send or the loss of the page takes it out again and settles it. Attaching another page
 * first fails what the former one still owed.
 */
import type { McpPageReply } from '../../bridge/desktop-bridge.ts'
import type { EditorPage } from '../bridge/channel-registry.ts'

export const RENDERER_TIMEOUT_MS = 60_000
const MAX_PENDING_REQUESTS = 16

const NOT_READY = 'The Quorvel editor is not ready. Make sure a project window is open and has finished loading.'
const BUSY = 'The MCP editor is busy. Wait for the current tool to finish before retrying.'
const TOO_LATE =
  'Quorvel did not answer in time. The operation may already have run; inspect the project before retrying an edit.'

export type PageMethod = 'tools/list' | 'tools/call'

interface PendingRequest {
  readonly resolve: (result: unknown) => void
  readonly reject: (error: Error) => void
  readonly timer: NodeJS.Timeout
  readonly method: PageMethod
}

/** Carries requests to the page that holds the document. Each ends exactly once; a late reply is ignored. */
export class PageRelay {
  private page: EditorPage | null = null
  private lastId = 0
  private readonly pending = new Map<string, PendingRequest>()
  private readonly timeoutMs: number

  constructor(timeoutMs = RENDERER_TIMEOUT_MS) {
    this.timeoutMs = timeoutMs
  }

  attachRenderer(page: EditorPage) {
    // Attaching the same page again must neither fail its open requests nor register a second
    // callback.
    if (this.page === page) return
    if (this.page) this.detachRenderer(this.page)
    this.page = page
    // The callback names its own page, so when a page that was already replaced goes away, the
    // check in `detachRenderer` leaves the new one attached.
    page.whenGone(() => this.detachRenderer(page))
  }

  detachRenderer(page: EditorPage) {
    if (this.page !== page) return
    this.page = null
    this.rejectPending('The Quorvel editor window closed before answering.')
  }

  callRenderer(method: PageMethod, params: Record<string, unknown>): Promise<unknown> {
    return new Promise((resolve, reject) => {
      // A throw in here rejects the promise, so callers never have to catch a synchronous error.
      if (!this.page) throw new Error(NOT_READY)
      if (this.isBusyFor(method)) throw new Error(BUSY)
      const id = String(++this.lastId)
      const timer = setTimeout(() => this.take(id)?.reject(new Error(TOO_LATE)), this.timeoutMs)
      // Entered before sending, so that even a reply that comes during `send` finds its request.
      this.pending.set(id, { resolve, reject, timer, method })
      try {
        this.page.send('mcp:request', { id, method, params })
      } catch {
        this.take(id)?.reject(new Error('The Quorvel editor could not receive the request.'))
      }
    })
  }

  receiveRendererReply(reply: McpPageReply) {
    const request = this.take(reply.id)
    if ('error' in reply && typeof reply.error === 'string') request?.reject(new Error(reply.error))
    else request?.resolve('result' in reply ? reply.result : undefined)
  }

  rejectPending(message: string) {
    for (const id of [...this.pending.keys()]) this.take(id)?.reject(new Error(message))
  }

  /** Tools run one at a time; the list may be asked for meanwhile. */
  private isBusyFor(method: PageMethod): boolean {
    if (this.pending.size >= MAX_PENDING_REQUESTS) return true
    return method === 'tools/call' && [...this.pending.values()].some((other) => other.method === method)
  }

  /**
   * Removing the entry before its promise is settled is what lets the first outcome win: whichever
   * comes second gets `undefined` here.
   */
  private take(id: string): PendingRequest | undefined {
    const request = this.pending.get(id)
    this.pending.delete(id)
    clearTimeout(request?.timer)
    return request
  }
}
