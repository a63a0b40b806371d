import type { Vec2 } from '../records/value-types.ts'
import type { Affine2D } from './geometry-types.ts'

export const IDENTITY_AFFINE: Affine2D = [1, 0, 0, 1, 0, 0]

const RADIANS = Math.PI / 180

/** Scale is in percent, rotation in degrees; the anchor lands on the position. */
export function affineFromTransform(position: Vec2, scale: Vec2, rotation: number, anchor: Vec2): Affine2D {
  const sin = rotation === 0 ? 0 : Math.sin(rotation * RADIANS)
  const cos = rotation === 0 ? 1 : Math.cos(rotation * RADIANS)
  const a = (cos * scale.x) / 100
  const b = (sin * scale.x) / 100
  // Subtracted, so that an unturned layer gets 0 and not -0.
  const c = 0 - (sin * scale.y) / 100
  const d = (cos * scale.y) / 100
  return [a, b, c, d, position.x - (a * anchor.x + c * anchor.y), position.y - (b * anchor.x + d * anchor.y)]
}

/** The affine that applies `second` first, then `first`. */
export function multiplyAffine2D(first: Affine2D, second: Affine2D): Affine2D {
  const [a, b, c, d, e, f] = first
  const [a2, b2, c2, d2, e2, f2] = second
  return [a * a2 + c * b2, b * a2 + d * b2, a * c2 + c * d2, b * c2 + d * d2, a * e2 + c * f2 + e, b * e2 + d * f2 + f]
}

/** The inverse, or null for a matrix whose determinant is below 1e-12. */
export function invertLayerMatrix(matrix: Affine2D): Affine2D | null {
  return invert(matrix, 1e-12)
}

/** The inverse for editing tools, which already give up at a determinant below 1e-9. */
export function invertAffine2D(matrix: Affine2D): Affine2D | null {
  return invert(matrix, 1e-9)
}

function invert(matrix: Affine2D, smallest: number): Affine2D | null {
  const [a, b, c, d, e, f] = matrix
  const determinant = a * d - b * c
  if (!(Math.abs(determinant) >= smallest)) return null
  return [
    d / determinant,
    -b / determinant,
    -c / determinant,
    a / determinant,
    (c * f - d * e) / determinant,
    (b * e - a * f) / determinant,
  ]
}

export function applyAffine2D(matrix: Affine2D, point: Vec2): Vec2 {
  return {
    x: matrix[0] * point.x + matrix[2] * point.y + matrix[4],
    y: matrix[1] * point.x + matrix[3] * point.y + matrix[5],
  }
}

/** Maps a direction or distance: without the matrix's translation. */
export function applyAffineLinear2D(matrix: Affine2D, vector: Vec2): Vec2 {
  return { x: matrix[0] * vector.x + matrix[2] * vector.y, y: matrix[1] * vector.x + matrix[3] * vector.y }
}

/** For content of the given size: from its pixels, which start at its top left corner, instead of its centre. */
export function centerOffsetMatrix(matrix: Affine2D, width: number, height: number): Affine2D {
  const [a, b, c, d, e, f] = matrix
  return [a, b, c, d, e - (a * width + c * height) / 2, f - (b * width + d * height) / 2]
}
