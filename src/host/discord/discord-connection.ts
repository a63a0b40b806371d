/*
 * Speaks Discord's local protocol over one socket: connect, shake hands, then send activities and
 * wait for each to be acknowledged. The stage only moves forward, and a single timer limits
 * whichever step is awaited. Incoming bytes go through `receive`, which cuts them into frames, to
 * `take`, which answers pings and tells the owner of progress. Errors, timeouts and refusals lead
 * to `end`, which reports the first and ignores the rest; `close` is the silent way out. An ended
 * connection can't be used again.
 */
import { randomUUID } from 'node:crypto'
import { connect, type Socket } from 'node:net'
import { decodeFrames, encodeFrame, OPCODES, type DiscordFrame } from './discord-frames.ts'

const CONNECT_MS = 2000
const HANDSHAKE_MS = 5000
const ACKNOWLEDGE_MS = 10_000

/** The error's code and message on one line. */
function errorText(error: unknown): string {
  const { code, message } = (error ?? {}) as { code?: unknown; message?: unknown }
  // Empty parts are left out: code 4000 with message 'Invalid' gives '4000: Invalid', the message
  // alone just 'Invalid'.
  const text = [code, message].filter((part) => part !== undefined && part !== null && part !== '').join(': ')
  return text.replace(/[\r\n]+/g, ' ').slice(0, 500) || 'Unknown error'
}

interface ConnectionEvents {
  onReady: () => void
  /** Discord took the last activity. */
  onAccepted: () => void
  /** Called once, whatever ended it. `stage` tells how far it had come. */
  onEnd: (reason: string, stage: 'unconnected' | 'connected' | 'ready') => void
}

/** One connection to the Discord client on this machine. Its timers don't keep the application alive. */
export class DiscordConnection {
  private readonly socket: Socket
  private readonly events: ConnectionEvents
  /**
   * The start of a frame whose remainder hasn't arrived yet.
   */
  private rest: Buffer = Buffer.alloc(0)
  private stage: 'unconnected' | 'connected' | 'ready' = 'unconnected'
  private timer: NodeJS.Timeout | undefined
  /**
   * Of the activity that still waits for its answer, else null.
   */
  private nonce: string | null = null
  private hasEnded = false

  constructor(path: string, clientId: string, events: ConnectionEvents) {
    this.events = events
    this.socket = connect(path)
    this.socket.unref()
    this.limit(CONNECT_MS, 'Discord IPC connection timed out')
    this.socket.on('connect', () => {
      this.stage = 'connected'
      this.limit(HANDSHAKE_MS, 'Discord RPC handshake timed out')
      this.send(OPCODES.handshake, { v: 1, client_id: clientId })
    })
    this.socket.on('data', (bytes: Buffer) => this.receive(bytes))
    // One failure can raise several of these events, such as 'error' and then 'close'; `end` lets
    // only the first through.
    this.socket.on('error', (error) => this.end(`Discord IPC error: ${errorText(error)}`))
    this.socket.on('end', () => this.end('Discord IPC ended; reconnecting.'))
    this.socket.on('close', () => this.end('Discord IPC closed; reconnecting.'))
  }

  get isReady(): boolean {
    return this.stage === 'ready' && !this.hasEnded
  }

  get isAwaitingAnswer(): boolean {
    return this.nonce !== null
  }

  /** Without an activity the user's status is cleared. */
  setActivity(activity?: object): void {
    // Meant for a ready connection: the timer is shared, so a call during the handshake would
    // replace its limit.
    this.nonce = randomUUID()
    this.limit(ACKNOWLEDGE_MS, 'Discord SET_ACTIVITY acknowledgement timed out; reconnecting.')
    this.send(OPCODES.frame, this.activityMessage(this.nonce, activity))
  }

  /** Ends without a word to the owner; a status that is shown is taken away first. */
  close(): void {
    const wasReady = this.isReady
    // From here on `end` returns at once, also for a write that fails later.
    this.hasEnded = true
    clearTimeout(this.timer)
    this.socket.removeAllListeners()
    // The listeners are gone, and Node throws an 'error' event that nobody listens to.
    this.socket.on('error', () => {})
    // Before the handshake is done no activity was shown, so there is nothing to clear. Otherwise
    // the socket goes once the clearing message is written.
    if (!wasReady) this.socket.destroy()
    else this.socket.end(encodeFrame(OPCODES.frame, this.activityMessage(randomUUID())), () => this.socket.destroy())
  }

  private activityMessage(nonce: string, activity?: object) {
    // Without an activity the key is absent altogether, which clears the status.
    return { cmd: 'SET_ACTIVITY', args: { pid: process.pid, ...(activity && { activity }) }, nonce }
  }

  private send(op: number, payload: unknown) {
    this.socket.write(encodeFrame(op, payload), (error) => {
      if (error) this.end(`Discord IPC write failed: ${errorText(error)}`)
    })
  }

  private limit(ms: number, reason: string) {
    clearTimeout(this.timer)
    this.timer = setTimeout(() => this.end(reason), ms).unref()
  }

  private end(reason: string) {
    if (this.hasEnded) return
    this.hasEnded = true
    clearTimeout(this.timer)
    this.socket.destroy()
    this.events.onEnd(reason, this.stage)
  }

  private receive(bytes: Buffer) {
    try {
      // A frame may be split anywhere between two chunks, so the leftover goes before the new
      // bytes.
      const { frames, rest } = decodeFrames(Buffer.concat([this.rest, bytes]))
      this.rest = rest
      // A frame can end the connection; those behind it in the same chunk are then dropped.
      for (const frame of frames) if (!this.hasEnded) this.take(frame)
    } catch (error) {
      this.end(`Discord IPC protocol error: ${errorText(error)}`)
    }
  }

  private take({ op, data }: DiscordFrame) {
    if (op === OPCODES.ping) return this.send(OPCODES.pong, data)
    if (op === OPCODES.close) return this.end(`Discord closed RPC: ${errorText(data)}`)
    // A body that was no JSON is null here; it matches no case below and is ignored.
    const { cmd, evt, nonce, data: details } = (data ?? {}) as Record<string, unknown>
    const isReady = this.stage === 'ready'
    const isAnswer = this.nonce !== null && nonce === this.nonce
    if (evt === 'ERROR') {
      // Before the connection is ready, any error counts as a refused handshake; afterwards only
      // one that carries the awaited nonce.
      if (!isReady || isAnswer) {
        this.end(`Discord rejected ${isReady ? 'SET_ACTIVITY' : 'handshake'}: ${errorText(details)}`)
      }
    } else if (cmd === 'DISPATCH' && evt === 'READY' && !isReady) {
      clearTimeout(this.timer)
      // Set before the owner is told, since it checks `isReady` before it sends.
      this.stage = 'ready'
      this.events.onReady()
    } else if (cmd === 'SET_ACTIVITY' && isAnswer) {
      clearTimeout(this.timer)
      // Cleared before the owner is told, or it would find the connection still waiting and not
      // queue the next change.
      this.nonce = null
      this.events.onAccepted()
    }
  }
}
