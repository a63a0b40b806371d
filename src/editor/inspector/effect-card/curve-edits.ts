import { clamp } from '../../../base/clamp.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import { CURVE_POINT_LIMIT, LEAST_POINT_DISTANCE, sampleCurve } from '../../../render/effects/catalogue/curve-values.ts'

// Edits of the points of a tone curve, which stand in the unit square from left to right.

const GRAB_DISTANCE = 0.045

/** The nearest point within reach; −1 for none. */
export function pointNear(points: readonly Vec2[], { x, y }: Vec2): number {
  const distances = points.map((point) => Math.hypot(point.x - x, point.y - y))
  const least = Math.min(...distances)
  return least < GRAB_DISTANCE ? distances.indexOf(least) : -1
}

/** A point never passes its neighbours. */
export function movePoint(points: readonly Vec2[], index: number, to: Vec2): Vec2[] {
  const [before, after] = [points[index - 1], points[index + 1]]
  const left = before ? before.x + LEAST_POINT_DISTANCE : 0
  const right = after ? after.x - LEAST_POINT_DISTANCE : 1
  return points.with(index, { x: left <= right ? clamp(to.x, left, right) : points[index]!.x, y: clamp(to.y, 0, 1) })
}

/** Null when the curve is full. */
export function addPoint(points: readonly Vec2[], at: Vec2): { points: Vec2[]; index: number } | null {
  if (points.length >= CURVE_POINT_LIMIT) return null
  const added = [...points, at].toSorted((a, b) => a.x - b.x)
  return { points: added, index: added.indexOf(at) }
}

/** A point more that changes nothing, as the one of this index, which is at `x` if its neighbours leave room there. */
export function splitCurve(points: readonly Vec2[], index: number, x: number): Vec2[] {
  const left = (points[index - 1]?.x ?? -LEAST_POINT_DISTANCE) + LEAST_POINT_DISTANCE
  const right = (points[index]?.x ?? 1 + LEAST_POINT_DISTANCE) - LEAST_POINT_DISTANCE
  const at = left <= right ? clamp(x, left, right) : (left + right) / 2
  return points.toSpliced(index, 0, { x: at, y: sampleCurve(points, at) })
}

/** The curve that changes nothing, with as many points. */
export const straightened = (points: readonly Vec2[]): Vec2[] =>
  [0, ...points.slice(1, -1).map(({ x }) => x), 1].map((at) => ({ x: at, y: at }))
