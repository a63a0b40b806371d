import type { ChannelName, EaseHandle, Keyframe } from '../records/property-types.ts'

export const DEFAULT_OUT_HANDLE: Readonly<EaseHandle> = { x: 0.33, y: 0 }
export const DEFAULT_IN_HANDLE: Readonly<EaseHandle> = { x: 0.67, y: 1 }
/** The handles of a linear side within a bezier segment. */
export const LINEAR_OUT_HANDLE: Readonly<EaseHandle> = { x: 0.333, y: 0.333 }
export const LINEAR_IN_HANDLE: Readonly<EaseHandle> = { x: 0.667, y: 0.667 }

const NEWTON_STEPS = 8
const BISECTION_STEPS = 48

/** The handle that shapes the start of the segment leaving a key. */
export function leavingHandle(key: Keyframe, channel?: ChannelName): Readonly<EaseHandle> {
  const own = channel && key.channelHandles?.[channel]?.outHandle
  return own ?? (key.easing === 'bezier' ? (key.outHandle ?? DEFAULT_OUT_HANDLE) : LINEAR_OUT_HANDLE)
}

/** The handle that shapes the end of the segment arriving at a key. */
export function arrivingHandle(key: Keyframe, channel?: ChannelName): Readonly<EaseHandle> {
  const own = channel && key.channelHandles?.[channel]?.inHandle
  if (own) return own
  if (key.easing === 'bezier') return key.inHandle ?? DEFAULT_IN_HANDLE
  // A key that holds has a handle when the curve that leads to it was cut in two.
  return (key.easing === 'hold' && key.customEase && key.inHandle) || LINEAR_IN_HANDLE
}

/**
 * How far the value has moved from one key to the next after the fraction `u` of their time. Handles may take it
 * below 0 and above 1.
 */
export function easeSegment(left: Keyframe, right: Keyframe, u: number, channel?: ChannelName): number {
  if (left.easing === 'hold') return 0
  if (left.easing !== 'bezier' && right.easing !== 'bezier') {
    const isShaped =
      channel && (left.channelHandles?.[channel]?.outHandle ?? right.channelHandles?.[channel]?.inHandle) !== undefined
    if (!isShaped) return u
  }
  return solveEaseCurve(leavingHandle(left, channel), arrivingHandle(right, channel), u)
}

/** The y of the cubic from (0, 0) through the two handles to (1, 1) where its x is `u`. */
function solveEaseCurve(out: Readonly<EaseHandle>, into: Readonly<EaseHandle>, u: number): number {
  if (u <= 0) return 0
  if (u >= 1) return 1
  const s = parameterAt(out.x, into.x, u)
  const cy = 3 * out.y
  const by = 3 * (into.y - out.y) - cy
  const ay = 1 - cy - by
  return ((ay * s + by) * s + cy) * s
}

/** Where along the curve its x is `u`. */
function parameterAt(outX: number, intoX: number, u: number): number {
  const cx = 3 * outX
  const bx = 3 * (intoX - outX) - cx
  const ax = 1 - cx - bx
  let s = u
  for (let step = 0; step < NEWTON_STEPS; step++) {
    const slope = (3 * ax * s + 2 * bx) * s + cx
    if (Math.abs(slope) < 1e-6) break
    const change = (((ax * s + bx) * s + cx) * s - u) / slope
    s = Math.min(1, Math.max(0, s - change))
    if (Math.abs(change) < 1e-12) return s
  }
  // Handles of full length make the curve stand upright, where Newton's steps go astray.
  let [low, high] = [0, 1]
  for (let step = 0; step < BISECTION_STEPS; step++) {
    s = (low + high) / 2
    const x = ((ax * s + bx) * s + cx) * s
    if (x === u) break
    if (x < u) low = s
    else high = s
  }
  return s
}
