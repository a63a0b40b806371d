import { arrivingHandle, leavingHandle } from '../../../document/evaluation/ease-curve.ts'
import type { EaseHandle, Keyframe } from '../../../document/records/property-types.ts'
import type { GraphChannel } from '../../state/graph/graph-channels.ts'

const SAME = 1e-9
const STRAIGHT = 1e-5

type Channel = Pick<GraphChannel, 'key' | 'get'>

/** A point of the graph: seconds, and units of the channel. */
export interface GraphPoint {
  t: number
  v: number
}

/** A handle as drawn, with the two keyframes of the segment that it shapes. */
export interface HandleSpan {
  a: Keyframe
  b: Keyframe
  point: GraphPoint
}

export function effectiveHandles(key: Keyframe, { key: channel }: Channel) {
  const name = channel === 'v' ? undefined : channel
  return { inHandle: arrivingHandle(key, name), outHandle: leavingHandle(key, name) }
}

function spanOf(
  a: Keyframe | undefined,
  b: Keyframe | undefined,
  channel: Channel,
  side: 'inHandle' | 'outHandle',
): HandleSpan | null {
  if (!a || !b || a.easing === 'hold' || b.time <= a.time) return null
  const handle = effectiveHandles(side === 'outHandle' ? a : b, channel)[side]
  const start = channel.get(a.value)
  const point = {
    t: a.time + handle.x * (b.time - a.time),
    v: start + handle.y * (channel.get(b.value) - start),
  }
  return { a, b, point }
}

/** The handles on both sides of a keyframe; null where there is nothing to shape. */
export function keyframeHandlePoints(
  keyframes: readonly Keyframe[],
  index: number,
  channel: Channel,
): { in: HandleSpan | null; out: HandleSpan | null } {
  const key = keyframes[index]
  if (!key || key.easing === 'hold') return { in: null, out: null }
  return {
    in: spanOf(keyframes[index - 1], key, channel, 'inHandle'),
    out: spanOf(key, keyframes[index + 1], channel, 'outHandle'),
  }
}

/** Whether the handle lies on its keyframe. */
export function isHandleCollapsed(span: HandleSpan | null, key: Keyframe, channel: Channel): boolean {
  if (!span) return true
  return Math.abs(span.point.t - key.time) <= SAME && Math.abs(span.point.v - channel.get(key.value)) <= SAME
}

/** The handle whose end lies at the point. Where the value doesn't change, `fallback` keeps its height. */
export function pointToHandle(
  { a, b }: Pick<HandleSpan, 'a' | 'b'>,
  channel: Channel,
  { t, v }: GraphPoint,
  fallback: Readonly<EaseHandle>,
): EaseHandle {
  const duration = b.time - a.time
  if (duration <= 0 || !Number.isFinite(t) || !Number.isFinite(v)) return { ...fallback }
  const start = channel.get(a.value)
  const change = channel.get(b.value) - start
  return {
    x: Math.min(1, Math.max(0, (t - a.time) / duration)),
    y: Math.abs(change) < SAME ? fallback.y : (v - start) / change,
  }
}

/** Whether the two handles of a keyframe move apart from each other. */
export function isHandleBroken(keyframes: readonly Keyframe[], index: number, channel: Channel): boolean {
  const key = keyframes[index]
  const spans = keyframeHandlePoints(keyframes, index, channel)
  if (!key || !spans.in || !spans.out) return true
  if (isHandleCollapsed(spans.in, key, channel) || isHandleCollapsed(spans.out, key, channel)) return true
  const stored = (channel.key !== 'v' && key.channelHandleModes?.[channel.key]) || key.handleMode
  if (stored) return stored === 'broken'
  const value = channel.get(key.value)
  const [p, q] = [spans.in.point, spans.out.point].map(({ t, v }) => ({ t: t - key.time, v: v - value })) as [
    GraphPoint,
    GraphPoint,
  ]
  const isOpposite = p.t * q.t + p.v * q.v < 0
  const isStraight = Math.abs(p.t * q.v - p.v * q.t) <= STRAIGHT * Math.hypot(p.t, p.v) * Math.hypot(q.t, q.v)
  return !isOpposite || !isStraight
}
