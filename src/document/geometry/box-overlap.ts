import type { Vec2 } from '../records/value-types.ts'

/** Whether a convex polygon touches the upright rectangle from `min` to `max`. */
export function quadsOverlap(polygon: readonly Vec2[], min: Vec2, max: Vec2): boolean {
  if (polygon.length === 0) return false
  const rect = [min, { x: max.x, y: min.y }, max, { x: min.x, y: max.y }]
  if (isApart(polygon, rect, 1, 0) || isApart(polygon, rect, 0, 1)) return false
  return polygon.every((from, i) => {
    const to = polygon[(i + 1) % polygon.length]!
    const x = from.y - to.y
    const y = to.x - from.x
    return (x === 0 && y === 0) || !isApart(polygon, rect, x, y)
  })
}

/** The same for the four corners of a layer's box. */
export function boxCornersOverlap(corners: readonly Vec2[], min: Vec2, max: Vec2): boolean {
  return quadsOverlap(corners.slice(0, 4), min, max)
}

/** Whether a gap lies between the two along a direction. */
function isApart(a: readonly Vec2[], b: readonly Vec2[], x: number, y: number): boolean {
  const [aMin, aMax] = reachAlong(a, x, y)
  const [bMin, bMax] = reachAlong(b, x, y)
  return aMax < bMin || bMax < aMin
}

function reachAlong(points: readonly Vec2[], x: number, y: number): [min: number, max: number] {
  let min = Infinity
  let max = -Infinity
  for (const point of points) {
    const along = point.x * x + point.y * y
    min = Math.min(min, along)
    max = Math.max(max, along)
  }
  return [min, max]
}
