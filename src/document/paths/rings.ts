import type { RegionRing } from '../records/geometry-types.ts'
import type { Vec2 } from '../records/value-types.ts'
import { withoutRepeats } from './outline-walk.ts'

// Rings are closed without repeating their first point; a repeated one does no harm.

type ReadonlyRing = readonly (readonly [x: number, y: number])[]

/** Positive for rings that run clockwise on screen, where y grows downwards. */
export function ringSignedArea(ring: ReadonlyRing): number {
  let sum = 0
  let previous = ring[ring.length - 1]
  for (const point of ring) {
    sum += previous![0] * point[1] - point[0] * previous![1]
    previous = point
  }
  return sum / 2
}

/** The larger side of the ring's bounding box. */
export function ringExtent(ring: ReadonlyRing): number {
  let minX = Infinity
  let minY = Infinity
  let maxX = -Infinity
  let maxY = -Infinity
  for (const [x, y] of ring) {
    if (x < minX) minX = x
    if (x > maxX) maxX = x
    if (y < minY) minY = y
    if (y > maxY) maxY = y
  }
  return ring.length > 0 ? Math.max(maxX - minX, maxY - minY) : 0
}

/** Even-odd: the parts of a ring that it encloses twice are outside. */
export function pointInRing(point: Vec2, ring: ReadonlyRing): boolean {
  let inside = false
  let previous = ring[ring.length - 1]
  for (const current of ring) {
    const [x, y] = current
    const [previousX, previousY] = previous!
    if (y > point.y !== previousY > point.y) {
      if (point.x < ((previousX - x) * (point.y - y)) / (previousY - y) + x) inside = !inside
    }
    previous = current
  }
  return inside
}

/** A point inside the ring, near an edge where there is one. Null for rings without an inside. */
export function ringInteriorPoint(ring: ReadonlyRing): Vec2 | null {
  const count = ring.length
  if (count < 3) return null
  const side = ringSignedArea(ring) > 0 ? 1 : -1
  const step = Math.max(1e-6, 1e-4 * ringExtent(ring)) * side
  for (const [i, [x, y]] of ring.entries()) {
    const [nextX, nextY] = ring[(i + 1) % count]!
    const dx = nextX - x
    const dy = nextY - y
    const length = Math.hypot(dx, dy)
    if (length < 1e-9) continue
    const point = { x: (x + nextX) / 2 - (dy / length) * step, y: (y + nextY) / 2 + (dx / length) * step }
    if (pointInRing(point, ring)) return point
  }
  const mean = { x: 0, y: 0 }
  for (const [x, y] of ring) {
    mean.x += x / count
    mean.y += y / count
  }
  return pointInRing(mean, ring) ? mean : insideChordMiddle(ring)
}

function insideChordMiddle(ring: ReadonlyRing): Vec2 | null {
  for (const [i, [x, y]] of ring.entries()) {
    for (const [otherX, otherY] of ring.slice(i + 2)) {
      const point = { x: (x + otherX) / 2, y: (y + otherY) / 2 }
      if (pointInRing(point, ring)) return point
    }
  }
  return null
}

function distanceToLine(x: number, y: number, ax: number, ay: number, bx: number, by: number): number {
  const dx = bx - ax
  const dy = by - ay
  const length = Math.hypot(dx, dy)
  if (length < 1e-9) return Math.hypot(x - ax, y - ay)
  return Math.abs(dx * (y - ay) - dy * (x - ax)) / length
}

function withoutRepeatedEnd(ring: RegionRing): RegionRing {
  const first = ring[0]
  if (!first) return ring
  let end = ring.length
  while (end > 1) {
    const [x, y] = ring[end - 1]!
    if (Math.abs(x - first[0]) > 1e-9 || Math.abs(y - first[1]) > 1e-9) break
    end--
  }
  return end === ring.length ? ring : ring.slice(0, end)
}

/** The ring without points that lie on the line between their neighbours. */
export function simplifyRing(ring: RegionRing, tolerance = 0.05): RegionRing {
  const points = withoutRepeatedEnd(ring)
  const count = points.length
  if (count <= 3) return points
  let start = 0
  let farthest = -1
  for (let i = 0; i < count; i++) {
    const [x, y] = points[i]!
    const [ax, ay] = points[(i + count - 1) % count]!
    const [bx, by] = points[(i + 1) % count]!
    const distance = distanceToLine(x, y, ax, ay, bx, by)
    if (distance > farthest) {
      farthest = distance
      start = i
    }
  }
  let last = points[start]!
  const kept: RegionRing = [last]
  for (let step = 1; step < count; step++) {
    const point = points[(start + step) % count]!
    const next = points[(start + step + 1) % count]!
    if (distanceToLine(point[0], point[1], last[0], last[1], next[0], next[1]) < tolerance) continue
    kept.push(point)
    last = point
  }
  return kept.length >= 3 ? kept : points
}

/** The points of a closed polyline without immediate repeats; the last one goes when it equals the first. */
export function dedupePoints(points: readonly Vec2[]): Vec2[] {
  const kept = withoutRepeats(points)
  const first = kept[0]
  const last = kept[kept.length - 1]
  if (first && last && kept.length > 2 && Math.abs(last.x - first.x) <= 1e-7 && Math.abs(last.y - first.y) <= 1e-7) {
    kept.pop()
  }
  return kept
}

export function circleRing(center: Vec2, radius: number, count = 12): RegionRing {
  return Array.from({ length: count }, (_, k): [number, number] => {
    const angle = (k / count) * 2 * Math.PI
    return [center.x + Math.cos(angle) * radius, center.y + Math.sin(angle) * radius]
  })
}
