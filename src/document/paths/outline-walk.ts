import type { Vec2 } from '../records/value-types.ts'
import { distanceToSegment } from './flatten.ts'

/** The unit direction from one point to another; null where they meet. */
export function directionBetween(from: Vec2 | null, to: Vec2 | null): Vec2 | null {
  if (!from || !to) return null
  const [x, y] = [to.x - from.x, to.y - from.y]
  const length = Math.hypot(x, y)
  return length > 1e-12 ? { x: x / length, y: y / length } : null
}

/** The points without those that lie on the one before. */
export function withoutRepeats(points: readonly Vec2[], closest = 1e-7): Vec2[] {
  const kept: Vec2[] = []
  for (const point of points) {
    const last = kept[kept.length - 1]
    if (!last || Math.hypot(point.x - last.x, point.y - last.y) > closest) kept.push(point)
  }
  return kept
}

/** The points without which the line would stray farther than the tolerance (Douglas-Peucker). */
export function decimate(points: readonly Vec2[], tolerance: number): Vec2[] {
  const kept = new Uint8Array(points.length)
  kept[0] = kept[points.length - 1] = 1
  const ranges: [from: number, to: number][] = [[0, points.length - 1]]
  for (let range = ranges.pop(); range; range = ranges.pop()) {
    const [from, to] = range
    const a = points[from]!
    const b = points[to]!
    let farthest = tolerance
    let split = -1
    for (let i = from + 1; i < to; i++) {
      const distance = distanceToSegment(points[i]!.x, points[i]!.y, a.x, a.y, b.x, b.y)
      if (distance > farthest) [farthest, split] = [distance, i]
    }
    if (split < 0) continue
    kept[split] = 1
    ranges.push([from, split], [split, to])
  }
  return points.filter((_point, index) => kept[index] === 1)
}

/** A polyline that can be walked along, round and round when it is closed. */
export class OutlineWalk {
  readonly points: readonly Vec2[]
  readonly closed: boolean
  /** The way from the first point to each, and round the whole outline. */
  readonly lengths: readonly number[]
  readonly total: number

  constructor(points: readonly Vec2[], closed: boolean) {
    this.points = points
    this.closed = closed
    const lengths: number[] = []
    let length = 0
    points.forEach((point, index) => {
      if (index > 0) length += Math.hypot(point.x - points[index - 1]!.x, point.y - points[index - 1]!.y)
      lengths.push(length)
    })
    const [first, last] = [points[0]!, points[points.length - 1]!]
    this.lengths = lengths
    this.total = length + (closed ? Math.hypot(first.x - last.x, first.y - last.y) : 0)
  }

  /** The point at a distance along the line, backwards when it is negative. Open lines end at their ends. */
  pointAlong(start: number, distance: number): Vec2 | null {
    const { points, closed } = this
    const count = points.length
    const step = distance < 0 ? -1 : 1
    let left = Math.abs(distance)
    let at = start
    for (let steps = 0; steps < count; steps++) {
      const next = closed ? (at + step + count) % count : at + step
      if (next < 0 || next >= count) return at === start ? null : points[at]!
      const [a, b] = [points[at]!, points[next]!]
      const length = Math.hypot(b.x - a.x, b.y - a.y)
      if (length >= left) {
        const t = length > 0 ? left / length : 0
        return { x: a.x + (b.x - a.x) * t, y: a.y + (b.y - a.y) * t }
      }
      left -= length
      at = next
      if (at === start) return null
    }
    return null
  }

  /** The direction in which the line passes a point, seen over a window round it. */
  tangentAt(index: number, window: number): Vec2 | null {
    const wide = directionBetween(this.pointAlong(index, -window), this.pointAlong(index, window))
    if (wide) return wide
    const { points, closed } = this
    const count = points.length
    const neighbour = (at: number) => points[closed ? (at + count) % count : Math.min(count - 1, Math.max(0, at))]!
    return directionBetween(neighbour(index - 1), neighbour(index + 1))
  }
}
