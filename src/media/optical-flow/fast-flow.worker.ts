/*
 * Prepares a pair of frames once, keeps it under its key within a byte budget, and renders the
 * wanted time from it. Errors are sent as replies too, so the asking side needn't wait for its
 * timeout.
 */
import { errorMessage } from '../../base/error-message.ts'
import { prepareFastFlowPair, renderFastFlowFrame, type PreparedFlowPair } from '../../base/optical-flow/fast-flow.ts'
import { ByteBudgetCache } from '../shared/byte-budget-cache.ts'
import type { FastFlowReply, FastFlowRequest } from './fast-flow-messages.ts'

const pairs = new ByteBudgetCache<string, PreparedFlowPair>(64 * 1024 * 1024)

self.onmessage = ({ data: request }: MessageEvent<FastFlowRequest>) => {
  const reply = answer(request)
  // The pixel buffer is transferred, not copied, and is unusable here afterwards.
  self.postMessage(reply, 'pixels' in reply ? [reply.pixels.buffer] : [])
}

function answer({ id, key, width, height, time, blur, left, right }: FastFlowRequest): FastFlowReply {
  try {
    let pair = pairs.get(key)
    if (!pair) {
      // The pair is new or was evicted, and needs both frames.
      if (!left || !right) return { id, missingPair: true }
      pair = prepareFastFlowPair(left, right, width, height)
      pairs.set(key, pair, pair.bytes)
    }
    return { id, pixels: renderFastFlowFrame(pair, time, blur) }
  } catch (error) {
    return { id, error: errorMessage(error) }
  }
}
