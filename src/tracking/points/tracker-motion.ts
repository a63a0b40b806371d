import { vectorDistance } from '../../document/geometry/vectors.ts'
import type { Vec2 } from '../../document/records/value-types.ts'

/** The motion between two consecutive valid samples, in pixels a frame. */
export interface VelocitySegment extends Vec2 {
  /** Frames between the two, and the time half-way. */
  dt: number
  mid: number
  /** The same for all trackers that are valid on the same two frames. */
  key: string
}

/** How far on each side a segment is compared with its own tracker's motion. */
const NEIGHBORS = 4

export const ascending = (values: readonly number[]): number[] => values.toSorted((a, b) => a - b)

function medianOfSorted(sorted: readonly number[]): number {
  return sorted.length === 0 ? 0 : (sorted[(sorted.length - 1) >> 1]! + sorted[sorted.length >> 1]!) / 2
}

/** Of a sorted list from which one occurrence of a value is left out. */
export function medianWithout(sorted: readonly number[], value: number): number {
  const at = (index: number) => (sorted[index]! < value ? sorted[index]! : sorted[index + 1]!)
  return (at((sorted.length - 2) >> 1) + at((sorted.length - 1) >> 1)) / 2
}

export function vectorMedian(points: readonly Vec2[]): Vec2 {
  return {
    x: medianOfSorted(ascending(points.map(({ x }) => x))),
    y: medianOfSorted(ascending(points.map(({ y }) => y))),
  }
}

/** A standard deviation that a few wild points don't move. */
export function robustSpread(points: readonly Vec2[], center: Vec2): number {
  return 1.4826 * medianOfSorted(ascending(points.map((point) => vectorDistance(point, center))))
}

function acceleration(from: VelocitySegment, to: VelocitySegment): Vec2 {
  return { x: (to.x - from.x) / (to.mid - from.mid), y: (to.y - from.y) / (to.mid - from.mid) }
}

/** Whether a segment breaks with the motion before and after it. */
export function isJumpySegment(
  segments: readonly VelocitySegment[],
  index: number,
  tolerance: number,
  trackSize: number,
): boolean {
  const own = segments[index]!
  const neighbors = segments.slice(Math.max(0, index - NEIGHBORS), index + NEIGHBORS + 1).filter((one) => one !== own)
  if (neighbors.length >= 3) return isAbrupt(own, neighbors, tolerance) || isReversal(segments, index, tolerance)
  if (neighbors.length < 2 || index !== 1 || vectorDistance(neighbors[0]!, neighbors[1]!) >= tolerance) return false
  return (
    vectorDistance(own, vectorMedian(neighbors)) * own.dt > Math.max(2 * tolerance, 0.4 * trackSize) * Math.sqrt(own.dt)
  )
}

function isAbrupt(own: VelocitySegment, neighbors: readonly VelocitySegment[], tolerance: number): boolean {
  const trend = vectorMedian(neighbors.slice(1).map((to, before) => acceleration(neighbors[before]!, to)))
  const foreseen = neighbors.map(({ x, y, mid }) => ({
    x: x + trend.x * (own.mid - mid),
    y: y + trend.y * (own.mid - mid),
  }))
  const expected = vectorMedian(foreseen)
  const allowed = Math.max(tolerance * Math.sqrt(own.dt), 4 * robustSpread(foreseen, expected) * own.dt)
  return vectorDistance(own, expected) * own.dt > allowed
}

function isReversal(segments: readonly VelocitySegment[], index: number, tolerance: number): boolean {
  if (index === 0) return false
  const into = (at: number) => acceleration(segments[at - 1]!, segments[at]!)
  const others: Vec2[] = []
  for (let at = Math.max(1, index - NEIGHBORS); at <= Math.min(segments.length - 1, index + NEIGHBORS); at++) {
    if (at !== index && at !== index + 1) others.push(into(at))
  }
  if (others.length < 3) return false
  const usual = vectorMedian(others)
  return vectorDistance(into(index), usual) > Math.max(1.5 * tolerance, 4 * robustSpread(others, usual))
}
