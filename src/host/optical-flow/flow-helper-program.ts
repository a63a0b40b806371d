// The helper program that comes with the application. It has no learned model: it runs the block matching of the "Fast"
// engine on the frames at up to their full size, where that engine looks at small copies.
import { prepareFastFlowPair, renderFastFlowFrame, type PreparedFlowPair } from '../../base/optical-flow/fast-flow.ts'
import { Decoder, encode, ERROR_OP, OPS, REPLY_BIT, type FlowFrame, type FlowRequest } from './flow-protocol.ts'

/** Larger frames are analysed at half their size: the coarsest level would no longer see fast motion. */
const FINEST_SIDE = 2048
const PROCESSOR = 1

const pairs = new Map<number, PreparedFlowPair>()

/** Answers the payload of the reply. */
function perform({ op, session, width, height, time, payload }: FlowFrame): Uint8Array {
  if (op === OPS.infer) {
    const pair = pairs.get(session)
    if (pair?.width !== width || pair.height !== height) throw new Error('Unknown Optical Flow session')
    return renderFastFlowFrame(pair, time)
  }
  if (op === OPS.upload) {
    const size = width * height * 3
    pairs.set(
      session,
      prepareFastFlowPair(payload.subarray(0, size), payload.subarray(size), width, height, FINEST_SIDE),
    )
  } else if (op === OPS.release) pairs.delete(session)
  else if (op !== OPS.hello) throw new Error(`Unknown Optical Flow operation ${op}`)
  return new Uint8Array()
}

function replyTo(request: FlowFrame): FlowRequest {
  try {
    return { ...request, op: request.op | REPLY_BIT, backend: PROCESSOR, payload: perform(request) }
  } catch (error) {
    return { op: ERROR_OP, id: request.id, backend: PROCESSOR, payload: Buffer.from((error as Error).message) }
  }
}

const decoder = new Decoder((request) => {
  for (const piece of encode(replyTo(request))) process.stdout.write(piece)
})
// The program ends with its input, so it never outlives the host.
process.stdin.on('data', (piece: Buffer) => decoder.push(piece))
