/*
 * Carries requests to the browser and hands back what it says. Each request gets a number under
 * which its promise waits until an answer with the same number settles it; messages with a method
 * are events and go to the listeners. Once a pipe closes or fails, waiting requests are rejected
 * and new ones refused.
 */
import type { Readable, Writable } from 'node:stream'

export interface ProtocolEvent {
  readonly method: string
  readonly params: Record<string, unknown>
  readonly sessionId?: string
}

interface ProtocolAnswer {
  readonly id: number
  readonly result?: unknown
  readonly error?: { readonly message: string }
}

/** The browser's debugging protocol over two pipes: JSON texts, each followed by a zero byte. */
export class DebuggingPipe {
  /** Whether anything has come from the browser. */
  hasAnswered = false
  private lastId = 0
  private isClosed = false
  private pieces: Buffer[] = []
  private readonly waiting = new Map<number, { resolve: (value: unknown) => void; reject: (error: Error) => void }>()
  private readonly listeners = new Set<(event: ProtocolEvent) => void>()

  private readonly input: Writable

  constructor(input: Writable, output: Readable) {
    this.input = input

    output.on('data', (chunk: Buffer) => this.read(chunk))
    output.on('close', () => this.close())
    // A browser that ends breaks both pipes; `close` tells all that wait.
    output.on('error', () => this.close())
    input.on('error', () => this.close())
  }

  send<Result = Record<string, unknown>>(method: string, params: object = {}, sessionId?: string): Promise<Result> {
    if (this.isClosed) return Promise.reject(new Error(`The browser has ended (${method}).`))
    const id = ++this.lastId
    return new Promise((resolve, reject) => {
      this.waiting.set(id, { resolve: (value) => resolve(value as Result), reject })
      // Without a session, `JSON.stringify` leaves the field out.
      this.input.write(`${JSON.stringify({ id, method, params, sessionId })}\0`)
    })
  }

  listen(listener: (event: ProtocolEvent) => void) {
    this.listeners.add(listener)
  }

  private read(chunk: Buffer) {
    let start = 0
    // One chunk may hold several messages or a part of one: after `{"id":1}␀{"i`, the first is
    // taken and `{"i` waits in `pieces` for the next chunk.
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
      // Joined as bytes before decoding, so that a character split between two chunks stays whole.
      const text = Buffer.concat([...this.pieces, chunk.subarray(start, end)]).toString()
      this.pieces = []
      start = end + 1
      this.take(JSON.parse(text) as ProtocolAnswer | ProtocolEvent)
    }
    if (start < chunk.length) this.pieces.push(chunk.subarray(start))
  }

  private take(message: ProtocolAnswer | ProtocolEvent) {
    this.hasAnswered = true
    if ('method' in message) {
      for (const listener of this.listeners) listener(message)
      return
    }
    const request = this.waiting.get(message.id)
    this.waiting.delete(message.id)
    if (message.error) request?.reject(new Error(message.error.message))
    else request?.resolve(message.result)
  }

  /**
   * May run several times, as both pipes report their end; later runs find nobody waiting.
   */
  private close() {
    this.isClosed = true
    for (const { reject } of this.waiting.values()) reject(new Error('The browser has ended.'))
    this.waiting.clear()
  }
}
