#!/usr/bin/env node
// Stands in for the optical-flow helper in tests: mixes the two images. Widths from 13 on play a fault.
const sessions = new Map()
const isOnProcessor = process.argv.includes('--cpu')
/**
 * Holds bytes that don't make a whole frame yet, since one piece of input may carry part of a
 * frame or several.
 */
let stream = Buffer.alloc(0)

function reply(request, fields = {}) {
  const { op = request.op | 0x8000, payload = Buffer.alloc(0), id = request.id } = fields
  const frame = Buffer.alloc(44 + payload.length)
  // The length leaves out its own four bytes: a payload of 3 gives 43, in a frame of 47.
  frame.writeUInt32LE(40 + payload.length, 0)
  frame.write('QOF1', 4)
  frame.writeUInt16LE(1, 8)
  frame.writeUInt16LE(op, 10)
  frame.writeUInt32LE(id, 12)
  frame.writeUInt32LE(request.session, 16)
  frame.writeUInt32LE(request.width, 20)
  frame.writeUInt32LE(request.height, 24)
  frame.writeUInt32LE(payload.length, 36)
  frame.writeUInt32LE(isOnProcessor ? 1 : 2, 40)
  payload.copy(frame, 44)
  // In two pieces, as pipes do.
  process.stdout.write(frame.subarray(0, 10))
  process.stdout.write(frame.subarray(10))
}

function answer(request) {
  const { op, session, width, time, payload } = request
  if (op === 2) sessions.set(session, payload)
  // `delete` tells whether the pair was there, so dropping the same one twice gets an error reply.
  if (op === 4 && !sessions.delete(session)) return reply(request, { op: 0xffff, payload: Buffer.from('unknown pair') })
  if (op !== 3) return reply(request)
  // With op 3, these widths end the process, report an error, return a payload of one byte, or
  // give no reply at all.
  if (width === 13) process.exit(3)
  if (width === 14) return reply(request, { op: 0xffff, payload: Buffer.from('too hard') })
  if (width === 15) return reply(request, { payload: Buffer.alloc(1) })
  if (width === 16) return
  const pair = sessions.get(session)
  const half = pair.length / 2
  // The stored payload is two images of equal size, one after the other. At time 0.25, the bytes
  // 100 and 200 mix to 125.
  const mix = (_, index) => Math.round(pair[index] * (1 - time) + pair[half + index] * time)
  reply(request, { payload: Buffer.from(Array.from({ length: half }, mix)) })
}

process.stdin.on('data', (piece) => {
  stream = Buffer.concat([stream, piece])
  // The length can't be read before four bytes are there, and a frame is cut off only once it's
  // complete.
  while (stream.length >= 4 && stream.length >= 4 + stream.readUInt32LE(0)) {
    const end = 4 + stream.readUInt32LE(0)
    const frame = stream.subarray(0, end)
    stream = stream.subarray(end)
    answer({
      op: frame.readUInt16LE(10),
      id: frame.readUInt32LE(12),
      session: frame.readUInt32LE(16),
      width: frame.readUInt32LE(20),
      height: frame.readUInt32LE(24),
      time: frame.readDoubleLE(28),
      payload: Buffer.from(frame.subarray(44)),
    })
  }
})
