import type { Affine2D } from '../records/geometry-types.ts'
import type { Vec2 } from '../records/value-types.ts'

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

/** The affine that applies `n` first, then `m`. */
export function multiplyAffine2D(m: Affine2D, n: Affine2D): Affine2D {
  return [
    m[0] * n[0] + m[2] * n[1],
    m[1] * n[0] + m[3] * n[1],
    m[0] * n[2] + m[2] * n[3],
    m[1] * n[2] + m[3] * n[3],
    m[0] * n[4] + m[2] * n[5] + m[4],
    m[1] * n[4] + m[3] * n[5] + m[5],
  ]
}

/** The inverse, or null for a matrix whose determinant is below 1e-12. */
export function invertLayerMatrix(matrix: Affine2D): Affine2D | null {
  return invert(matrix, 1e-12)
}

/** The inverse for editing tools, which already give up at a determinant below 1e-9. */
export function invertAffine2D(matrix: Affine2D): Affine2D | null {
  return invert(matrix, 1e-9)
}

function invert(m: Affine2D, smallest: number): Affine2D | null {
  const determinant = m[0] * m[3] - m[1] * m[2]
  if (!(Math.abs(determinant) >= smallest)) return null
  return [
    m[3] / determinant,
    -m[1] / determinant,
    -m[2] / determinant,
    m[0] / determinant,
    (m[2] * m[5] - m[3] * m[4]) / determinant,
    (m[1] * m[4] - m[0] * m[5]) / determinant,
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
export function centerOffsetMatrix(m: Affine2D, width: number, height: number): Affine2D {
  const x = m[4] - (m[0] * width + m[2] * height) / 2
  return [m[0], m[1], m[2], m[3], x, m[5] - (m[1] * width + m[3] * height) / 2]
}

/** Rotation and scale factors; a mirrored matrix has a negative `sy`. */
export function decomposeMatrix2D([a, b, c, d]: Affine2D): { rotDeg: number; sx: number; sy: number } {
  const sx = Math.hypot(a, b)
  return { rotDeg: (Math.atan2(b, a) * 180) / Math.PI, sx, sy: sx > 1e-12 ? (a * d - b * c) / sx : 0 }
}

/** How much larger an affine draws, on average of both directions. */
export function averageAffineScale([a, b, c, d]: Affine2D): number {
  return (Math.hypot(a, b) + Math.hypot(c, d)) / 2
}
