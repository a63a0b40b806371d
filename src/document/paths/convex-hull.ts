import { applyAffine2D } from '../geometry/affine-2d.ts'
import type { Affine2D } from '../records/geometry-types.ts'
import type { Vec2 } from '../records/value-types.ts'

function turn(a: Vec2, b: Vec2, c: Vec2): number {
  return (b.x - a.x) * (c.y - a.y) - (b.y - a.y) * (c.x - a.x)
}

/** The corners of the convex hull, clockwise on screen. */
export function convexHullPoints(points: readonly Vec2[]): Vec2[] {
  const sorted = points.toSorted((a, b) => a.x - b.x || a.y - b.y)
  const distinct = sorted.filter(({ x, y }, i) => i === 0 || x !== sorted[i - 1]!.x || y !== sorted[i - 1]!.y)
  if (distinct.length < 3) return distinct
  const halfHull = (ordered: readonly Vec2[]) => {
    const hull: Vec2[] = []
    for (const point of ordered) {
      while (hull.length > 1 && turn(hull[hull.length - 2]!, hull[hull.length - 1]!, point) <= 0) hull.pop()
      hull.push(point)
    }
    return hull.slice(0, -1)
  }
  return [...halfHull(distinct), ...halfHull(distinct.toReversed())]
}

/** The hull of the points and all their copies. Each list makes copies of what the lists before it made. */
export function hullWithArrayCopies(points: readonly Vec2[], copies: readonly (readonly Affine2D[])[]): Vec2[] {
  let hull = convexHullPoints(points)
  for (const matrices of copies) {
    hull = convexHullPoints(matrices.flatMap((matrix) => hull.map((point) => applyAffine2D(matrix, point))))
  }
  return hull
}

/** Turns and scales about the anchor, which lands on the position. The angle is in radians. */
export function copyPlacementMatrix(angle: number, scale: number, anchor: Vec2, position: Vec2): Affine2D {
  const cos = Math.cos(angle) * scale
  const sin = Math.sin(angle) * scale
  return [
    cos,
    sin,
    -sin,
    cos,
    position.x - (cos * anchor.x - sin * anchor.y),
    position.y - (sin * anchor.x + cos * anchor.y),
  ]
}
