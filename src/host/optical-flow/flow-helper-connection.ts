/*
 * Starts a helper program and exchanges frames with it over its standard streams. A request gets
 * an id and a timer and waits in a map until the decoder finds the frame with that id in the
 * output. A crash, a timeout or an answer that breaks the protocol ends the whole connection and
 * fails all that is still waiting. After that the object stays dead, and its owner has to create
 * another.
 */
import { spawn, type ChildProcessWithoutNullStreams } from 'node:child_process'
import {
  Decoder,
  encode,
  ERROR_OP,
  nextNumber,
  OPS,
  REPLY_BIT,
  type FlowFrame,
  type FlowRequest,
} from './flow-protocol.ts'
import type { FlowHelper } from './flow-resources.ts'

const MAX_MESSAGE = 1024

interface Pending {
  request: FlowRequest
  resolve: (frame: FlowFrame) => void
  reject: (error: Error) => void
  timer: NodeJS.Timeout
}

interface ConnectionOptions {
  usesProcessor: boolean
  timeout: number
  /** The helper can't go on; `isFault` where that speaks against it. Called once. */
  onEnd: (error: Error, isFault: boolean) => void
}

/**
 * An answer has to echo its request: an infer (3) of 4 by 2 pixels must return op 0x8003, the same
 * session and size, and 4 * 2 * 3 = 24 bytes. The other operations must return no payload.
 */
function isWellFormed({ op, session = 0, width = 0, height = 0 }: FlowRequest, reply: FlowFrame): boolean {
  const length = op === OPS.infer ? width * height * 3 : 0
  return (
    reply.op === (op | REPLY_BIT) &&
    reply.session === session &&
    reply.width === (op === OPS.release ? 0 : width) &&
    reply.height === (op === OPS.release ? 0 : height) &&
    (reply.backend === 1 || reply.backend === 2) &&
    reply.payload.length === length
  )
}

/** One running helper program and the requests that it hasn't answered yet. */
export class FlowHelperConnection {
  private readonly child: ChildProcessWithoutNullStreams
  private readonly options: ConnectionOptions
  private readonly pending = new Map<number, Pending>()
  private lastId = 0
  private hasEnded = false

  constructor({ executable, firstArgument, folder, environment }: FlowHelper, options: ConnectionOptions) {
    this.options = options
    this.child = spawn(executable, [firstArgument, ...(options.usesProcessor ? ['--cpu'] : [])], {
      cwd: folder,
      env: environment,
      windowsHide: true,
      stdio: 'pipe',
    })
    const decoder = new Decoder((frame) => this.take(frame))
    const fail = (error: Error) => this.end(error, true)
    this.child.stdout.on('data', (piece: Buffer) => {
      // The decoder can't go on after a failure, so output that still arrives is dropped.
      if (this.hasEnded) return
      try {
        decoder.push(piece)
      } catch (error) {
        fail(error as Error)
      }
    })
    // Read and dropped: a full pipe would stop the helper.
    this.child.stderr.resume()
    this.child.on('error', fail)
    this.child.stdin.on('error', fail)
    // The exit that follows `kill` in `end` changes nothing, as the flag is already set; the first
    // cause is the one reported.
    this.child.on('exit', (code) => fail(new Error(`Optical Flow helper exited (${code ?? 'signal'})`)))
  }

  request(fields: Omit<FlowRequest, 'id'>): Promise<FlowFrame> {
    if (this.hasEnded) return Promise.reject(new Error('Optical Flow helper is not running'))
    const id = (this.lastId = nextNumber(this.lastId))
    const request: FlowRequest = { ...fields, id }
    // Encoded before anything is registered: if it throws, no entry and no timer are left behind.
    const pieces = encode(request)
    return new Promise((resolve, reject) => {
      const expire = () => this.end(new Error('Optical Flow inference timed out'), true)
      this.pending.set(id, { request, resolve, reject, timer: setTimeout(expire, this.options.timeout) })
      for (const piece of pieces) this.child.stdin.write(piece)
    })
  }

  end(error: Error, isFault = false): void {
    if (this.hasEnded) return
    this.hasEnded = true
    this.child.kill()
    for (const { reject, timer } of this.pending.values()) {
      clearTimeout(timer)
      reject(error)
    }
    this.pending.clear()
    // Called in the same run as the rejections, so the owner has reset its state before any
    // waiting caller continues.
    this.options.onEnd(error, isFault)
  }

  private take(frame: FlowFrame) {
    const pending = this.pending.get(frame.id)
    if (!pending) return this.end(new Error('Unexpected Optical Flow response'), true)
    this.pending.delete(frame.id)
    clearTimeout(pending.timer)
    // An error answer fails only its own request; the helper keeps running.
    if (frame.op === ERROR_OP) {
      pending.reject(new Error(Buffer.from(frame.payload).toString('utf8').slice(0, MAX_MESSAGE)))
    } else if (isWellFormed(pending.request, frame)) pending.resolve(frame)
    else {
      const error = new Error('Malformed Optical Flow response')
      pending.reject(error)
      this.end(error, true)
    }
  }
}
