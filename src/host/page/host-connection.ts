import { BYTES_PATH, type HostMessage, type PackedValue, type PageMessage } from './bridge-messages.ts'
import type { BridgeTransport } from './create-desktop-bridge.ts'
import { ScratchFiles } from './scratch-files.ts'

/** Smaller arrays go by HTTP, which needs no preparation. */
const SCRATCH_FROM_BYTES = 2 ** 18

type Unaddressed<Message> = Message extends unknown ? Omit<Message, 'page'> : never

/** Settles requests by their number; everything else the host says goes to listeners. */
export class HostConnection implements BridgeTransport {
  private lastId = 0
  private readonly page = crypto.randomUUID()
  private readonly waiting = new Map<number, { resolve: (value: unknown) => void; reject: (error: Error) => void }>()
  private readonly scratch = new ScratchFiles(
    (names) => this.ask((id) => ({ kind: 'find-scratch', id, names })) as Promise<boolean>,
  )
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
    const { packed, release } = await this.pack(payload)
    try {
      return await this.ask((id) => ({ kind: 'request', id, channel, ...packed }))
    } finally {
      release?.()
    }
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

  /** The caller leaves its byte arrays as they are until the request is answered. */
  private async pack(payload: unknown): Promise<OutgoingValue> {
    const fields = payload instanceof Uint8Array ? { '': payload } : payload
    if (fields === null || typeof fields !== 'object') return { packed: { value: fields } }
    const entries = Object.entries(fields)
    const arrays = entries.filter((entry): entry is [string, Uint8Array<ArrayBuffer>] => entry[1] instanceof Uint8Array)
    if (!arrays.length) return { packed: { value: fields } }
    const value = Object.fromEntries(entries.filter(([, field]) => !(field instanceof Uint8Array)))
    const size = arrays.reduce((sum, [, bytes]) => sum + bytes.length, 0)
    const scratch = size < SCRATCH_FROM_BYTES ? null : await this.scratch.write(arrays.map(([, bytes]) => bytes))
    const places = scratch?.parts ?? (await Promise.all(arrays.map(([, bytes]) => upload(bytes))))
    const bytes = Object.fromEntries(arrays.map(([name], index) => [name, places[index]!]))
    return { packed: { value, bytes }, release: scratch?.release }
  }

  private publish(channel: string, packed: PackedValue<string>) {
    const tell = (payload: unknown) => {
      for (const listener of this.listeners.get(channel) ?? []) listener(payload)
    }
    if (packed.bytes) unpack(packed).then(tell, (error: unknown) => console.error(error))
    else tell(packed.value)
  }
}

interface OutgoingValue {
  readonly packed: PackedValue
  readonly release?: () => void
}

async function upload(bytes: Uint8Array<ArrayBuffer>): Promise<string> {
  const token = crypto.randomUUID()
  const response = await fetch(BYTES_PATH + token, { method: 'PUT', body: bytes })
  if (!response.ok) throw new Error(`The application did not take the data (${response.status}).`)
  return token
}

async function unpack({ value, bytes }: PackedValue<string>): Promise<unknown> {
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
