import { applyAffine2D, applyAffineLinear2D } from '../../../document/geometry/affine-2d.ts'
import { type Bounds, sizeOfBounds } from '../../../document/geometry/bounds.ts'
import type { Affine2D } from '../../../document/records/geometry-types.ts'
import type { Paint, Vec2 } from '../../../document/records/value-types.ts'

/** The lines of one colour go along with the shape; where that skews them, the end moves to where they are upright again. */
export function linearEnds(from: Vec2, to: Vec2, matrix: Affine2D): [Vec2, Vec2] {
  const [start, end, beside] = [from, to, { x: from.x + from.y - to.y, y: from.y + to.x - from.x }].map((point) =>
    applyAffine2D(matrix, point),
  ) as [Vec2, Vec2, Vec2]
  const line = { x: beside.x - start.x, y: beside.y - start.y }
  const skew = ((end.x - start.x) * line.x + (end.y - start.y) * line.y) / (line.x ** 2 + line.y ** 2 || 1)
  return [start, { x: end.x - skew * line.x, y: end.y - skew * line.y }]
}

/** A circle keeps its area, as no gradient is an ellipse. */
function radialEnds(from: Vec2, to: Vec2, matrix: Affine2D): [Vec2, Vec2] {
  const start = applyAffine2D(matrix, from)
  const way = applyAffineLinear2D(matrix, { x: to.x - from.x, y: to.y - from.y })
  const [a, b, c, d] = matrix
  const radius = Math.hypot(to.x - from.x, to.y - from.y) * Math.sqrt(Math.abs(a * d - b * c))
  const factor = radius / (Math.hypot(way.x, way.y) || 1)
  return [start, { x: start.x + way.x * factor, y: start.y + way.y * factor }]
}

function mapEnds(paint: Paint, map: (start: Vec2, end: Vec2) => readonly [Vec2, Vec2]): Paint {
  if (paint.type !== 'linear' && paint.type !== 'radial') return paint
  const [start, end] = map(paint.start ?? { x: 0, y: 0 }, paint.end ?? { x: 1, y: 1 })
  return { ...paint, start, end }
}

/** The ends of a gradient, which are fractions of a box, as places where the matrix takes them. */
export function placeGradient(paint: Paint, box: Bounds, matrix: Affine2D): Paint {
  const size = sizeOfBounds(box)
  const placeOf = ({ x, y }: Vec2): Vec2 => ({ x: box.minX + x * size.x, y: box.minY + y * size.y })
  const move = paint.type === 'linear' ? linearEnds : radialEnds
  return mapEnds(paint, (start, end) => move(placeOf(start), placeOf(end), matrix))
}

/** The opposite, for the box of an outline in the same space. */
export function gradientWithin(paint: Paint, box: Bounds): Paint {
  const size = sizeOfBounds(box)
  const partOf = ({ x, y }: Vec2): Vec2 => ({ x: (x - box.minX) / (size.x || 1), y: (y - box.minY) / (size.y || 1) })
  return mapEnds(paint, (start, end) => [partOf(start), partOf(end)])
}
