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
