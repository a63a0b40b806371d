import { BYTES_PATH, type HostMessage, type PackedValue, type PageMessage } from './bridge-messages.ts'
import type { BridgeTransport } from './create-desktop-bridge.ts'

type Unaddressed<Message> = Message extends unknown ? Omit<Message, 'page'> : never

/** Settles requests by their number; everything else the host says goes to listeners. */
export class HostConnection implements BridgeTransport {
  private lastId = 0
  private readonly page = crypto.randomUUID()
  private readonly waiting = new Map<number, { resolve: (value: unknown) => void; reject: (error: Error) => void }>()
  private readonly stakes = new Set<string>()
  private readonly listeners = new Map<string, Set<(payload: unknown) => void>>()

  private readonly sendText: (text: string) => void

  constructor(sendText: (text: string) => void) {
    this.sendText = sendText
  }

  send(message: Unaddressed<PageMessage>) {
    this.sendText(JSON.stringify({ ...message, page: this.page }))
  }

  /** Sends a message that carries a fresh id, and waits for the host's answer to it. */
  ask(build: (id: number) => Unaddressed<PageMessage>): Promise<unknown> {
    const id = ++this.lastId
    return new Promise((resolve, reject) => {
      this.waiting.set(id, { resolve, reject })
      this.send(build(id))
    })
  }

  async request(channel: string, payload: unknown) {
    const packed = await pack(payload)
    return this.ask((id) => ({ kind: 'request', id, channel, ...packed }))
  }

  /** Whether leaving the page would lose something. Then the browser asks the host first. */
  get isWorkAtStake() {
    return this.stakes.size > 0
  }

  message(channel: string, payload: unknown) {
    if (channel === 'window:confirm-close') this.stakes.clear()
    else if (channel === 'document:dirty' || channel === 'document:rendering') {
      if (payload) this.stakes.add(channel)
      else this.stakes.delete(channel)
    }
    this.send({ kind: 'message', channel, value: payload })
  }

  subscribe(channel: string, callback: (payload: unknown) => void) {
    const own = (payload: unknown) => callback(payload)
    const known = this.listeners.get(channel) ?? new Set()
    this.listeners.set(channel, known.add(own))
    return () => void known.delete(own)
  }

  receive(message: HostMessage) {
    if (message.kind === 'event') this.publish(message.channel, message)
    if (message.kind !== 'answer' && message.kind !== 'failure') return
    const request = this.waiting.get(message.id)
    this.waiting.delete(message.id)
    if (!request) return
    if (message.kind === 'failure') request.reject(new Error(message.message))
    else unpack(message).then(request.resolve, request.reject)
  }

  private publish(channel: string, packed: PackedValue) {
    const tell = (payload: unknown) => {
      for (const listener of this.listeners.get(channel) ?? []) listener(payload)
    }
    if (packed.bytes) unpack(packed).then(tell, (error: unknown) => console.error(error))
    else tell(packed.value)
  }
}

async function pack(payload: unknown): Promise<PackedValue> {
  if (payload instanceof Uint8Array) return { value: null, bytes: { '': await upload(payload) } }
  if (payload === null || typeof payload !== 'object') return { value: payload }
  const arrays = Object.entries(payload).filter(([, value]) => value instanceof Uint8Array)
  if (!arrays.length) return { value: payload }
  const tokens = await Promise.all(arrays.map(async ([name, value]) => [name, await upload(value as Uint8Array)]))
  const rest = Object.entries(payload).filter(([, value]) => !(value instanceof Uint8Array))
  return { value: Object.fromEntries(rest), bytes: Object.fromEntries(tokens) as Record<string, string> }
}

async function upload(bytes: Uint8Array): Promise<string> {
  const token = crypto.randomUUID()
  // The fetch copies the bytes at once, so the caller may change them afterwards.
  const response = await fetch(BYTES_PATH + token, { method: 'PUT', body: bytes as Uint8Array<ArrayBuffer> })
  if (!response.ok) throw new Error(`The application did not take the data (${response.status}).`)
  return token
}

async function unpack({ value, bytes }: PackedValue): Promise<unknown> {
  if (!bytes) return value
  const fields = await Promise.all(
    Object.entries(bytes).map(async ([name, token]) => {
      const response = await fetch(BYTES_PATH + token)
      if (!response.ok) throw new Error(`The application did not hand over the data (${response.status}).`)
      return [name, new Uint8Array(await response.arrayBuffer())] as const
    }),
  )
  return '' in bytes ? fields[0]![1] : { ...(value as object), ...Object.fromEntries(fields) }
}
