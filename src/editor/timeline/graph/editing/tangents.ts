import type { EaseHandle, HandleMode, Keyframe } from '../../../../document/records/property-types.ts'
import type { GraphChannel } from '../../../state/graph/graph-channels.ts'
import {
  effectiveHandles,
  type GraphPoint,
  type HandleSpan,
  isHandleCollapsed,
  keyframeHandlePoints,
  pointToHandle,
} from '../graph-handles.ts'
import type { HandleSide } from '../view/graph-points.ts'

const SAME = 1e-9

type Channel = Pick<GraphChannel, 'key' | 'get'>

export interface TangentHandles {
  inHandle: Readonly<EaseHandle>
  outHandle: Readonly<EaseHandle>
  handleMode?: HandleMode
}

/** A keyframe among those of its property, on one curve. */
export interface TangentPlace {
  kfs: readonly Keyframe[]
  index: number
  channel: Channel
}

/** How handles are measured on the screen: pixels per second and per unit of the value. */
export interface PixelScale {
  x: number
  y: number
}

const NAMES = { in: 'inHandle', out: 'outHandle' } as const
const OPPOSITE = { in: 'out', out: 'in' } as const
/** Where a handle lies on its keyframe, on either axis. */
const AT_KEY = { in: 1, out: 0 } as const

const changeOf = ({ a, b }: HandleSpan, { get }: Channel) => get(b.value) - get(a.value)

/** From the keyframe to the point. */
function offsetFrom({ kfs, index, channel }: TangentPlace, { t, v }: GraphPoint): GraphPoint {
  const key = kfs[index]!
  return { t: t - key.time, v: v - channel.get(key.value) }
}

/**
 * The handles of a keyframe when the end of one is put elsewhere. The other one of an aligned pair turns with it and
 * keeps its length on the screen.
 */
export function setHandlePoint(
  place: TangentPlace,
  side: HandleSide,
  point: GraphPoint,
  isAligned: boolean,
  scale: PixelScale,
): TangentHandles | null {
  const { kfs, index, channel } = place
  const key = kfs[index]
  const spans = keyframeHandlePoints(kfs, index, channel)
  const span = spans[side]
  if (!key || !span) return null
  const [own, other] = [NAMES[side], NAMES[OPPOSITE[side]]]
  const present = effectiveHandles(key, channel)
  const moved = pointToHandle(span, channel, point, present[own])
  if (!Number.isFinite(moved.x) || !Number.isFinite(moved.y)) return null
  const handles: TangentHandles = { ...present, [own]: moved, handleMode: isAligned ? 'aligned' : 'broken' }

  const opposite = isAligned ? spans[OPPOSITE[side]] : null
  const follows = opposite !== null && !isHandleCollapsed(opposite, key, channel)
  const rise = (moved.y - AT_KEY[side]) * changeOf(span, channel)
  // A handle beside equal values can't be tilted.
  if (follows && Math.abs(changeOf(opposite, channel)) < SAME && Math.abs(rise) > SAME) {
    return { ...handles, handleMode: 'broken' }
  }
  const way = { t: (moved.x - AT_KEY[side]) * (span.b.time - span.a.time), v: rise }
  // A handle on its keyframe couldn't be taken hold of again.
  if (Math.abs(way.t) <= SAME && Math.abs(way.v) <= SAME) return { ...handles, [own]: present[own] }
  return follows ? { ...handles, [other]: turned(place, opposite, way, scale) } : handles
}

/** The end of the opposite handle, in line with `way` on the other side of the keyframe and within its segment. */
function turned(place: TangentPlace, opposite: HandleSpan, way: GraphPoint, scale: PixelScale): EaseHandle {
  const { kfs, index, channel } = place
  const key = kfs[index]!
  const before = offsetFrom(place, opposite.point)
  const ratio = Math.hypot(before.t * scale.x, before.v * scale.y) / Math.hypot(way.t * scale.x, way.v * scale.y)
  const side = opposite.b === key ? 'in' : 'out'
  const [t, v] = [-way.t * ratio, -way.v * ratio]
  const part = t / (opposite.b.time - opposite.a.time)
  const room = part > 0 ? (1 - AT_KEY[side]) / part : part < 0 ? -AT_KEY[side] / part : 1
  const fraction = Math.min(1, Math.max(0, room))
  const end = { t: key.time + t * fraction, v: channel.get(key.value) + v * fraction }
  return pointToHandle(opposite, channel, end, effectiveHandles(key, channel)[NAMES[side]])
}

/** The part of a common way that keeps all handles within their segments and off their keyframes. */
export function clampHandleDelta(places: readonly TangentPlace[], side: HandleSide, delta: GraphPoint): GraphPoint {
  const nowhere = { t: 0, v: 0 }
  if (!Number.isFinite(delta.t) || !Number.isFinite(delta.v)) return nowhere
  const spans = places.flatMap((place) => {
    const span = keyframeHandlePoints(place.kfs, place.index, place.channel)[side]
    return span && !isHandleCollapsed(span, place.kfs[place.index]!, place.channel) ? [{ place, span }] : []
  })
  const least = spans.reduce((most, { span }) => Math.max(most, span.a.time - span.point.t), -Infinity)
  const most = spans.reduce((min, { span }) => Math.min(min, span.b.time - span.point.t), Infinity)
  const t = Math.min(most, Math.max(least, delta.t))
  const isLost = spans.some(({ place, span }) => {
    const end = offsetFrom(place, { t: span.point.t + t, v: span.point.v + delta.v })
    return Math.abs(end.t) <= SAME && Math.abs(end.v) <= SAME
  })
  return isLost ? nowhere : { t, v: delta.v }
}

/** The handles with one of them drawn back onto the keyframe. */
export function retracted({ kfs, index, channel }: TangentPlace, side: HandleSide): TangentHandles | null {
  if (!keyframeHandlePoints(kfs, index, channel)[side]) return null
  const end = { x: AT_KEY[side], y: AT_KEY[side] }
  return { ...effectiveHandles(kfs[index]!, channel), [NAMES[side]]: end, handleMode: 'broken' }
}

/** "complete" gives a handle that was drawn back the mirror image of the other one. */
export type KeyframeKind = 'smooth' | 'complete' | 'corner'

/** What a keyframe becomes when it is switched on. */
export function nextKind({ kfs, index, channel }: TangentPlace): KeyframeKind {
  const key = kfs[index]!
  const { in: into, out } = keyframeHandlePoints(kfs, index, channel)
  const [isInCollapsed, isOutCollapsed] = [isHandleCollapsed(into, key, channel), isHandleCollapsed(out, key, channel)]
  if (isInCollapsed && isOutCollapsed) return 'smooth'
  return into && out && isInCollapsed !== isOutCollapsed ? 'complete' : 'corner'
}

export function keyframeKindHandles(place: TangentPlace, kind: KeyframeKind): TangentHandles | null {
  const { kfs, index, channel } = place
  const key = kfs[index]
  const spans = keyframeHandlePoints(kfs, index, channel)
  if (!key || (!spans.in && !spans.out)) return null
  if (kind !== 'complete') return shapedHandles(place, spans, kind)
  const isCollapsed = { in: isHandleCollapsed(spans.in, key, channel), out: isHandleCollapsed(spans.out, key, channel) }
  if (isCollapsed.in && isCollapsed.out) return shapedHandles(place, spans, 'smooth')
  if (!spans.in || !spans.out || isCollapsed.in === isCollapsed.out) return null
  const side = isCollapsed.in ? 'in' : 'out'
  const { t, v } = offsetFrom(place, spans[OPPOSITE[side]]!.point)
  const end = { t: key.time - t, v: channel.get(key.value) - v }
  const present = effectiveHandles(key, channel)
  const mirrored = pointToHandle(spans[side]!, channel, end, present[NAMES[side]])
  return { ...present, [NAMES[side]]: mirrored, handleMode: 'aligned' }
}

type Spans = ReturnType<typeof keyframeHandlePoints>

function shapedHandles(place: TangentPlace, spans: Spans, kind: 'smooth' | 'corner'): TangentHandles {
  const { kfs, index, channel } = place
  const key = kfs[index]!
  const slope = slopeThrough(spans, channel)
  const present = effectiveHandles(key, channel)
  const handleOn = (side: HandleSide): Readonly<EaseHandle> => {
    const span = spans[side]
    if (!span) return present[NAMES[side]]
    if (kind === 'corner') return { x: AT_KEY[side], y: AT_KEY[side] }
    const t = ((span.b.time - span.a.time) / 3) * (side === 'in' ? -1 : 1)
    const end = { t: key.time + t, v: channel.get(key.value) + slope * t }
    return pointToHandle(span, channel, end, present[NAMES[side]])
  }
  return { inHandle: handleOn('in'), outHandle: handleOn('out'), handleMode: kind === 'smooth' ? 'aligned' : 'broken' }
}

/** That of the line from one neighbour to the other; none at a peak. */
function slopeThrough({ in: into, out }: Spans, channel: Channel): number {
  const slopeOf = (span: HandleSpan) => changeOf(span, channel) / (span.b.time - span.a.time)
  if (into && out) {
    if (slopeOf(into) * slopeOf(out) <= 0) return 0
    return (changeOf(into, channel) + changeOf(out, channel)) / (out.b.time - into.a.time)
  }
  const only = into ?? out
  return only ? slopeOf(only) : 0
}
