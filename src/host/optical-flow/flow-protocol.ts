/** What the optical-flow helper is told and answers: frames with one header, in both directions. */

export const OPS = { hello: 1, upload: 2, infer: 3, release: 4 } as const
export const REPLY_BIT = 0x8000
export const ERROR_OP = 0xffff
/** Bytes from the magic to the backend. */
const HEADER = 40
export const MAX_PIXELS = 16 * 1024 * 1024
/** Two images of the largest size. */
const MAX_PAYLOAD = MAX_PIXELS * 6

const LENGTH_SIZE = 4
const MAGIC = 'QOF1'
const VERSION = 1

export interface FlowFrame {
  op: number
  id: number
  session: number
  width: number
  height: number
  /** Between the left image (0) and the right one (1). */
  time: number
  /** In answers 1 for the processor, 2 for the GPU. */
  backend: number
  payload: Uint8Array
}

export type FlowRequest = Pick<FlowFrame, 'op' | 'id'> & Partial<FlowFrame>

/** The frame's bytes, without a copy of the payload. */
export function encode(request: FlowRequest): Uint8Array[] {
  const { op, id, session = 0, width = 0, height = 0, time = 0, backend = 0, payload = new Uint8Array() } = request
  if (!Number.isFinite(time) || payload.length > MAX_PAYLOAD) throw new Error('Invalid optical flow payload')
  const head = Buffer.alloc(LENGTH_SIZE + HEADER)
  head.writeUInt32LE(HEADER + payload.length, 0)
  head.write(MAGIC, 4, 'latin1')
  head.writeUInt16LE(VERSION, 8)
  head.writeUInt16LE(op, 10)
  ;[id, session, width, height].forEach((value, index) => head.writeUInt32LE(value, 12 + 4 * index))
  head.writeDoubleLE(time, 28)
  head.writeUInt32LE(payload.length, 36)
  head.writeUInt32LE(backend, 40)
  return payload.length > 0 ? [head, payload] : [head]
}

function readFrame(body: Buffer): FlowFrame {
  const time = body.readDoubleLE(24)
  const isValid =
    body.toString('latin1', 0, 4) === MAGIC &&
    body.readUInt16LE(4) === VERSION &&
    body.readUInt32LE(32) === body.length - HEADER &&
    Number.isFinite(time)
  if (!isValid) throw new Error('Invalid optical flow response')
  return {
    op: body.readUInt16LE(6),
    id: body.readUInt32LE(8),
    session: body.readUInt32LE(12),
    width: body.readUInt32LE(16),
    height: body.readUInt32LE(20),
    time,
    backend: body.readUInt32LE(36),
    payload: body.subarray(HEADER),
  }
}

/** Finds the frames in a stream that arrives in pieces of any size. After a failure it can't go on. */
export class Decoder {
  private readonly onFrame: (frame: FlowFrame) => void
  private pieces: Buffer[] = []
  private gathered = 0
  private wanted = LENGTH_SIZE
  private isBody = false

  constructor(onFrame: (frame: FlowFrame) => void) {
    this.onFrame = onFrame
  }

  push(piece: Buffer): void {
    let at = 0
    while (at < piece.length) {
      const part = piece.subarray(at, at + this.wanted - this.gathered)
      this.pieces.push(part)
      this.gathered += part.length
      at += part.length
      if (this.gathered === this.wanted) this.take()
    }
  }

  private take() {
    const whole = this.pieces.length === 1 ? this.pieces[0]! : Buffer.concat(this.pieces, this.gathered)
    this.pieces = []
    this.gathered = 0
    if (this.isBody) {
      this.isBody = false
      this.wanted = LENGTH_SIZE
      this.onFrame(readFrame(whole))
      return
    }
    const length = whole.readUInt32LE(0)
    if (length < HEADER || length > HEADER + MAX_PAYLOAD) throw new Error('Oversized optical flow response')
    this.isBody = true
    this.wanted = length
  }
}

const HIGHEST_NUMBER = 2 ** 32 - 2

/** Request ids and session numbers go round without ever being 0. */
export const nextNumber = (last: number): number => (last % HIGHEST_NUMBER) + 1
