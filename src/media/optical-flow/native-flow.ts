/*
 * Keeps one status of the helper program for the whole page and hands requests to the desktop
 * bridge. A status arrives as the answer to a question or unasked through the bridge's callback;
 * both ways record it with its time and send the event if it differs. Without a bridge, the status
 * says unavailable, inference throws and releasing does nothing.
 */
import { errorMessage } from '../../base/error-message.ts'
import type {
  OpticalFlowFrame,
  OpticalFlowMissingPair,
  OpticalFlowRequest,
  OpticalFlowStatus,
} from '../../bridge/desktop-bridge.ts'

/** Sent to the window when pictures that the helper program made may look different now. */
export const OPTICAL_FLOW_CHANGED_EVENT = 'quorvel:optical-flow-changed'

const NEEDS_DESKTOP = 'Native Optical Flow requires the desktop build.'
const STATUS_MS = 2000

let status: OpticalFlowStatus = { available: false, backend: 'unavailable', generation: 0 }
/**
 * Minus infinity makes the status count as out of date, so the first call asks.
 */
let recordedAt = -Infinity
let asking: Promise<OpticalFlowStatus> | undefined
let isSubscribed = false

function recordOpticalFlowStatus(next: OpticalFlowStatus): OpticalFlowStatus {
  const before = status
  status = next
  recordedAt = performance.now()
  // A different error text alone is no change and sends no event.
  const isOther =
    next.generation !== before.generation || next.available !== before.available || next.backend !== before.backend
  if (isOther) window.dispatchEvent(new Event(OPTICAL_FLOW_CHANGED_EVENT))
  return next
}

/** What the helper program can do at the moment; asked at most every two seconds. */
export async function getOpticalFlowStatus(): Promise<OpticalFlowStatus> {
  // Callers that come while a question is open share its answer.
  if (asking) return asking
  if (performance.now() - recordedAt < STATUS_MS) return status
  const bridge = globalThis.quorvel
  if (!bridge) return { ...status, error: NEEDS_DESKTOP }
  // Subscribes once, as otherwise each new question would add another callback.
  if (!isSubscribed) bridge.onOpticalFlowChanged(recordOpticalFlowStatus)
  isSubscribed = true
  // A failed question is turned into an unavailable status with a raised generation, so it counts
  // as a change and callers get a status, not a rejection.
  asking = bridge
    .opticalFlowStatus()
    .catch((error: unknown) => ({
      available: false,
      backend: 'unavailable' as const,
      generation: status.generation + 1,
      error: errorMessage(error),
    }))
    .then(recordOpticalFlowStatus)
    .finally(() => {
      asking = undefined
    })
  return asking
}

export function invalidateOpticalFlowStatus(): void {
  // Affects the next question only; one that is already open is still shared.
  recordedAt = -Infinity
}

export async function inferOpticalFlow(
  request: OpticalFlowRequest,
): Promise<OpticalFlowFrame | OpticalFlowMissingPair> {
  if (!globalThis.quorvel) throw new Error(NEEDS_DESKTOP)
  return globalThis.quorvel.opticalFlowInfer(request)
}

/** Lets the helper forget the pairs whose keys begin so. */
export function releaseOpticalFlow(prefix: string): void {
  // Nobody waits for the release, so its failure is swallowed.
  globalThis.quorvel?.opticalFlowRelease(prefix).catch(() => {})
}
