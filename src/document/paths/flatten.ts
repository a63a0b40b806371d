import type { Contour, PathValue, PathVertex, Vec2 } from '../records/value-types.ts'
import { listContours } from './path-model.ts'

/** Points joined by straight lines. */
export interface Polyline {
  points: Vec2[]
  closed: boolean
}

/**
 * A contour with every segment cut at equal steps of its parameter. The last point of a closed contour repeats the
 * first.
 */
export function flattenContour({ closed, vertices }: Contour, steps = 24): Vec2[] {
  const [first] = vertices
  if (!first) return []
  const points: Vec2[] = [{ x: first.p.x, y: first.p.y }]
  const segments = closed ? vertices.length : vertices.length - 1
  for (let i = 0; i < segments; i++) {
    appendSegmentPoints(points, vertices[i]!, vertices[(i + 1) % vertices.length]!, steps)
  }
  return points
}

function appendSegmentPoints(points: Vec2[], from: PathVertex, to: PathVertex, steps: number): void {
  const x1 = from.p.x + from.out.x
  const y1 = from.p.y + from.out.y
  const x2 = to.p.x + to.in.x
  const y2 = to.p.y + to.in.y
  for (let k = 1; k < steps; k++) {
    const t = k / steps
    const s = 1 - t
    const a = s * s * s
    const b = 3 * s * s * t
    const c = 3 * s * t * t
    const d = t * t * t
    points.push({ x: a * from.p.x + b * x1 + c * x2 + d * to.p.x, y: a * from.p.y + b * y1 + c * y2 + d * to.p.y })
  }
  points.push({ x: to.p.x, y: to.p.y })
}

export function flattenPathContours(path: PathValue, steps = 24): Polyline[] {
  return listContours(path)
    .filter((contour) => contour.vertices.length > 0)
    .map((contour) => ({ points: flattenContour(contour, steps), closed: contour.closed }))
}

/** The points of a polyline, without the repeated first point at the end of a closed one. */
export function distinctPoints({ points, closed }: Polyline): Vec2[] {
  const first = points[0]
  const last = points[points.length - 1]
  const repeats = closed && points.length > 1 && first?.x === last?.x && first?.y === last?.y
  return repeats ? points.slice(0, -1) : points
}

/** A point of an adaptive flattening, with its segment and its parameter there. */
export interface FlatPoint {
  p: Vec2
  seg: number
  t: number
}

const MAX_DEPTH = 14

/** The distance of a point from the segment between two others. */
export function distanceToSegment(px: number, py: number, ax: number, ay: number, bx: number, by: number): number {
  const dx = bx - ax
  const dy = by - ay
  const squared = dx * dx + dy * dy
  const t = squared > 1e-18 ? Math.min(1, Math.max(0, ((px - ax) * dx + (py - ay) * dy) / squared)) : 0
  return Math.hypot(px - ax - dx * t, py - ay - dy * t)
}

/**
 * A contour as a polyline no farther than `tolerance` from the curve. The closing point of a closed contour is not
 * repeated.
 */
export function flattenContourAdaptive(
  vertices: readonly PathVertex[],
  tolerance: number,
  minimumLength: number,
  closed = true,
): FlatPoint[] {
  const [first] = vertices
  if (!first) return []
  const points: FlatPoint[] = []
  const halve = (
    seg: number,
    x0: number,
    y0: number,
    x1: number,
    y1: number,
    x2: number,
    y2: number,
    x3: number,
    y3: number,
    t0: number,
    t1: number,
    depth: number,
  ): void => {
    const flatness = Math.max(distanceToSegment(x1, y1, x0, y0, x3, y3), distanceToSegment(x2, y2, x0, y0, x3, y3))
    // A loop starts and ends in one place: the chord alone doesn't tell that a piece is short.
    const isShort = flatness <= minimumLength && Math.hypot(x3 - x0, y3 - y0) <= minimumLength
    if (depth >= MAX_DEPTH || !(flatness > tolerance) || isShort) {
      points.push({ p: { x: x3, y: y3 }, seg, t: t1 })
      return
    }
    const ax = (x0 + x1) / 2
    const ay = (y0 + y1) / 2
    const bx = (x1 + x2) / 2
    const by = (y1 + y2) / 2
    const cx = (x2 + x3) / 2
    const cy = (y2 + y3) / 2
    const abx = (ax + bx) / 2
    const aby = (ay + by) / 2
    const bcx = (bx + cx) / 2
    const bcy = (by + cy) / 2
    const mx = (abx + bcx) / 2
    const my = (aby + bcy) / 2
    const middle = (t0 + t1) / 2
    halve(seg, x0, y0, ax, ay, abx, aby, mx, my, t0, middle, depth + 1)
    halve(seg, mx, my, bcx, bcy, cx, cy, x3, y3, middle, t1, depth + 1)
  }
  const count = closed ? vertices.length : vertices.length - 1
  if (count > 0) points.push({ p: { x: first.p.x, y: first.p.y }, seg: 0, t: 0 })
  for (let seg = 0; seg < count; seg++) {
    const from = vertices[seg]!
    const to = vertices[(seg + 1) % vertices.length]!
    const { x, y } = from.p
    const end = to.p
    halve(seg, x, y, x + from.out.x, y + from.out.y, end.x + to.in.x, end.y + to.in.y, end.x, end.y, 0, 1, 0)
  }
  const last = points[points.length - 1]
  if (closed && last && points.length > 1) {
    if (Math.hypot(last.p.x - first.p.x, last.p.y - first.p.y) <= minimumLength) points.pop()
  }
  return points
}

export interface ExtentBox {
  minX: number
  minY: number
  /** The larger side, at least 1. */
  size: number
}

/** The box round the anchors and handle ends of contours; coordinates that aren't finite don't count. */
export function handleBox(contours: readonly Pick<Contour, 'vertices'>[]): ExtentBox {
  let minX = Infinity
  let minY = Infinity
  let maxX = -Infinity
  let maxY = -Infinity
  const include = (x: number, y: number) => {
    if (!Number.isFinite(x) || !Number.isFinite(y)) return
    minX = Math.min(minX, x)
    minY = Math.min(minY, y)
    maxX = Math.max(maxX, x)
    maxY = Math.max(maxY, y)
  }
  for (const { vertices } of contours) {
    for (const vertex of vertices) {
      include(vertex.p.x, vertex.p.y)
      include(vertex.p.x + vertex.in.x, vertex.p.y + vertex.in.y)
      include(vertex.p.x + vertex.out.x, vertex.p.y + vertex.out.y)
    }
  }
  if (minX > maxX) return { minX: 0, minY: 0, size: 1 }
  return { minX, minY, size: Math.max(1, maxX - minX, maxY - minY) }
}

/** How far a polyline may be from curves of this size. */
export function flatteningTolerance(size: number): number {
  return Math.min(0.75, Math.max(0.05, size / 1400))
}

/** One polyline per contour of at least two vertices, within a tolerance that follows the contour's size. */
export function flattenPathToPolylines(path: PathValue, tolerance?: number): Polyline[] {
  return listContours(path)
    .filter((contour) => contour.vertices.length >= 2)
    .map((contour) => {
      const { size } = handleBox([contour])
      const shortest = Math.max(1e-5, 1e-7 * size)
      const flat = flattenContourAdaptive(
        contour.vertices,
        tolerance ?? flatteningTolerance(size),
        shortest,
        contour.closed,
      )
      return { points: flat.map((point) => point.p), closed: contour.closed }
    })
}
