import { randomUUID } from 'node:crypto'
import type { IncomingMessage, ServerResponse } from 'node:http'
import type { ScratchPart } from '../page/scratch.ts'
import type { PackedValue } from '../page/bridge-messages.ts'
import type { ScratchReader } from './scratch-reader.ts'

/** Larger than any project or rendered picture; a render that may grow beyond it is streamed in parts. */
const MAX_BYTES = 2 ** 31

/** Byte arrays on their way between page and host. Each is fetched once, and then forgotten. */
export class ByteTransfers {
  readonly scratch: ScratchReader
  private readonly waiting = new Map<string, Uint8Array>()

  constructor(scratch: ScratchReader) {
    this.scratch = scratch
  }

  /** Takes an array that the page sends. */
  async take(token: string, request: IncomingMessage, response: ServerResponse) {
    const size = Number(request.headers['content-length'])
    if (!token || !Number.isInteger(size) || size < 0 || size > MAX_BYTES) {
      response.writeHead(413).end()
      return
    }
    const bytes = Buffer.allocUnsafeSlow(size)
    let length = 0
    for await (const chunk of request as AsyncIterable<Buffer>) length += chunk.copy(bytes, length)
    if (length !== size) throw new Error('The page broke off a transfer.')
    this.waiting.set(token, bytes)
    response.writeHead(204).end()
  }

  give(token: string, response: ServerResponse) {
    const bytes = this.waiting.get(token)
    this.waiting.delete(token)
    if (!bytes) response.writeHead(404).end()
    else
      response.writeHead(200, { 'Content-Type': 'application/octet-stream', 'Content-Length': bytes.length }).end(bytes)
  }

  /** Puts the byte arrays of a payload aside for the page to fetch. */
  pack(payload: unknown): PackedValue<string> {
    if (payload instanceof Uint8Array) return { value: null, bytes: { '': this.keep(payload) } }
    if (payload === null || typeof payload !== 'object') return { value: payload ?? null }
    const bytes: Record<string, string> = {}
    const value: Record<string, unknown> = {}
    for (const [name, field] of Object.entries(payload)) {
      if (field instanceof Uint8Array) bytes[name] = this.keep(field)
      else value[name] = field
    }
    return Object.keys(bytes).length ? { value, bytes } : { value: payload }
  }

  /** The payload as the page gave it, with the byte arrays that it sent ahead. */
  async unpack({ value, bytes }: PackedValue): Promise<unknown> {
    if (!bytes) return value
    const fields = await Promise.all(
      Object.entries(bytes).map(async ([name, place]) => [name, await this.fetch(place)] as const),
    )
    return '' in bytes ? fields[0]![1] : { ...(value as object), ...Object.fromEntries(fields) }
  }

  clear() {
    this.waiting.clear()
  }

  private async fetch(place: string | ScratchPart): Promise<Uint8Array> {
    const bytes = typeof place === 'string' ? this.waiting.get(place) : await this.scratch.read(place)
    if (typeof place === 'string') this.waiting.delete(place)
    if (!bytes) throw new Error('The data of this request did not arrive.')
    return bytes
  }

  private keep(bytes: Uint8Array): string {
    const token = randomUUID()
    this.waiting.set(token, bytes)
    return token
  }
}
