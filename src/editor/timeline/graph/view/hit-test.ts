/*
 * Finds what lies under a place in the plot area. Points and handles are chosen by pixel distance
 * from what the generators of drawn items yield around that place. A hit test on the whole graph
 * tries keyframes first, and only without one does it cut each channel's curve into pieces without
 * jumps, search each piece for its nearest place and keep the closest.
 */
import { interpolateSegment } from '../../../../document/evaluation/keyframe-interpolation.ts'
import type { Keyframe } from '../../../../document/records/property-types.ts'
import type { Vec2 } from '../../../../document/records/value-types.ts'
import { nearestCurveParam } from '../../../../document/paths/nearest-point-on-path.ts'
import { firstKeyframeFrom } from '../../track-span.ts'
import type { GraphSeries, GraphSeriesChannel } from '../graph-series.ts'
import { type DrawnHandle, type DrawnPoint, type GraphContent, handlesBetween, pointsBetween } from './graph-points.ts'
import { BEFORE_STEP } from './sample-curve.ts'

/** Within this many pixels, a point or a handle is taken hold of. */
const GRAB_RADIUS = 8
const POINT_RADIUS = 7

export interface GraphHit {
  series: GraphSeries
  channel: GraphSeriesChannel
  t: number
  v: number
  distance: number
  /** In pixels of the plot area. */
  point: Vec2
  /** Only where a keyframe was hit. */
  key?: Keyframe
}

/** The nearest point whose square of twice the radius covers the place. Of equal ones, that drawn last. */
export function pointAt(content: GraphContent, x: number, y: number, radius = GRAB_RADIUS): DrawnPoint | null {
  let nearest: DrawnPoint | null = null
  let least = Infinity
  for (const point of pointsBetween(content, x - radius, x + radius)) {
    const distance = Math.hypot(point.x - x, point.y - y)
    // The generator has already limited x, so only y is checked here and the distance merely
    // ranks. With a radius of 8, a point 8 px away on both axes, about 11.3 px in all, still
    // counts.
    if (Math.abs(point.y - y) > radius || distance > least) continue
    least = distance
    nearest = point
  }
  return nearest
}

export function handleAt(content: GraphContent, x: number, y: number): DrawnHandle | null {
  let nearest: DrawnHandle | null = null
  // Starting from the radius makes the reach a circle here, unlike the square of pointAt.
  let least = GRAB_RADIUS
  for (const handle of handlesBetween(content, x - GRAB_RADIUS, x + GRAB_RADIUS)) {
    const distance = Math.hypot(handle.x - x, handle.y - y)
    if (distance > least) continue
    least = distance
    nearest = handle
  }
  return nearest
}

interface TimeSpan {
  from: number
  to: number
  valueAt: (time: number) => number
}

/** The pieces of a curve between two times. Steps belong to none of them. */
function* piecesOf(
  { prop, kfs, evaluate }: GraphSeries,
  channel: GraphSeriesChannel,
  from: number,
  to: number,
  includesOutside: boolean,
) {
  const piece = (start: number, end: number, valueAt: (time: number) => number): TimeSpan | null => {
    const span = { from: Math.max(from, start), to: Math.min(to, end), valueAt }
    // Pieces outside the window or without length become null, which the caller skips. This also
    // keeps two keyframes at the same time from reaching the division by their distance.
    return span.to > span.from ? span : null
  }
  const sampleAt = evaluate && ((time: number) => channel.sample(evaluate(time)))
  const [first, last] = [kfs[0], kfs.at(-1)]
  // Without any keyframe, the property's own value is the level. The piece before the first
  // keyframe then runs on to Infinity and covers the whole window.
  const flat = (key: Keyframe | undefined) => sampleAt ?? (() => channel.sample(key?.value ?? prop.value))
  if (includesOutside) yield piece(-Infinity, first?.time ?? Infinity, flat(first))
  // One keyframe back, as the segment that crosses the start of the window begins before it.
  for (let index = Math.max(0, firstKeyframeFrom(kfs, from) - 1); index < kfs.length - 1; index++) {
    const [a, b] = [kfs[index]!, kfs[index + 1]!]
    if (a.time > to) break
    const isHeld = a.easing === 'hold'
    // A value held from 1 to 2 s gives a piece that ends at 1.999999 s, so the search does not
    // meet the jump to the next value.
    const end = isHeld ? b.time - BEFORE_STEP : b.time
    const keyed = (time: number) =>
      channel.sample(isHeld ? a.value : interpolateSegment(a, b, (time - a.time) / (b.time - a.time)))
    yield piece(a.time, end, sampleAt ?? keyed)
  }
  if (includesOutside && last) yield piece(last.time, Infinity, flat(last))
}

/** What lies under a place: a keyframe, else the nearest point of a curve within the radius. */
export function hitTestGraph(
  content: GraphContent,
  x: number,
  y: number,
  radius: number,
  includesOutside: boolean,
): GraphHit | null {
  const point = pointAt(content, x, y, POINT_RADIUS)
  if (point) {
    const { series, channel, key } = point
    const distance = Math.hypot(point.x - x, point.y - y)
    // Here v is read from the keyframe's own value, while the point's y was placed by
    // shownKeyframeValue.
    return { series, channel, key, t: key.time, v: channel.get(key.value), distance, point }
  }
  const { scale } = content
  // Times before 0 are never searched. A place whose whole reach lies before 0 yields no pieces
  // and so null.
  const [from, to] = [Math.max(0, scale.timeAt(x - radius)), scale.timeAt(x + radius)]
  let nearest: GraphHit | null = null
  for (const series of content.series) {
    for (const channel of series.channels) {
      for (const piece of piecesOf(series, channel, from, to, includesOutside)) {
        if (!piece) continue
        const timeOf = (u: number) => piece.from + (piece.to - piece.from) * u
        const placeOf = (u: number) => ({ x: scale.xOf(timeOf(u)), y: scale.yOf(piece.valueAt(timeOf(u))) })
        const found = nearestCurveParam(placeOf, { x, y })
        // Phrased as a negation so that a NaN distance is refused too. Until something is found
        // the radius is the limit, and at equal distance the later curve wins.
        if (!(found.distance <= (nearest?.distance ?? radius))) continue
        const t = timeOf(found.t)
        nearest = { series, channel, t, v: piece.valueAt(t), distance: found.distance, point: found.point }
      }
    }
  }
  return nearest
}
