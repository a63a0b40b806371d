/*
 * Vector and 3×3 matrix arithmetic on plain arrays for the camera solver. Functions leave their
 * arguments alone and return new values, so results can be passed on or nested freely. The matrix
 * product, determinant and inverse are built from columns and the vector operations, and so depend
 * on the row-by-row layout that the column helpers encode.
 */
import type { Triple } from '../../../document/records/tracking-types.ts'

/** Row by row, unlike the matrices that go to the GPU. */
export type Matrix3 = [number, number, number, number, number, number, number, number, number]
export type Point2 = [number, number]

export function mat3Identity(): Matrix3 {
  return [1, 0, 0, 0, 1, 0, 0, 0, 1]
}

export function vec3Add(a: Triple, b: Triple): Triple {
  return [a[0] + b[0], a[1] + b[1], a[2] + b[2]]
}

export function vec3Sub(a: Triple, b: Triple): Triple {
  return [a[0] - b[0], a[1] - b[1], a[2] - b[2]]
}

export function vec3Scale(v: Triple, factor: number): Triple {
  return [v[0] * factor, v[1] * factor, v[2] * factor]
}

/**
 * t isn't clamped, so values outside 0 to 1 go beyond the ends.
 */
export function vec3Lerp(a: Triple, b: Triple, t: number): Triple {
  return vec3Add(a, vec3Scale(vec3Sub(b, a), t))
}

export function vec3Dot(a: Triple, b: Triple): number {
  return a[0] * b[0] + a[1] * b[1] + a[2] * b[2]
}

export function vec3Cross(a: Triple, b: Triple): Triple {
  return [a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2], a[0] * b[1] - a[1] * b[0]]
}

export function vec3Length(v: Triple): number {
  return Math.sqrt(vec3Dot(v, v))
}

export function vec3Distance(a: Triple, b: Triple): number {
  return vec3Length(vec3Sub(a, b))
}

/**
 * A zero vector comes back as zero instead of NaN, because its length is replaced by 1.
 */
export function vec3Normalize(v: Triple): Triple {
  return vec3Scale(v, 1 / (vec3Length(v) || 1))
}

/**
 * Steps by three through the rows: column 2 is made of entries 2, 5 and 8.
 */
export function mat3Column(m: ArrayLike<number>, column: number): Triple {
  return [m[column]!, m[column + 3]!, m[column + 6]!]
}

export function mat3FromColumns(a: Triple, b: Triple, c: Triple): Matrix3 {
  return [a[0], b[0], c[0], a[1], b[1], c[1], a[2], b[2], c[2]]
}

export function mat3Transpose(m: Matrix3): Matrix3 {
  return [m[0], m[3], m[6], m[1], m[4], m[7], m[2], m[5], m[8]]
}

export function mat3MulVec(m: Matrix3, [x, y, z]: Triple): Triple {
  return [m[0] * x + m[1] * y + m[2] * z, m[3] * x + m[4] * y + m[5] * z, m[6] * x + m[7] * y + m[8] * z]
}

/**
 * Equals mat3MulVec of the transpose without building it; for a rotation this is the inverse turn.
 */
export function mat3TransposeMulVec(m: Matrix3, [x, y, z]: Triple): Triple {
  return [m[0] * x + m[3] * y + m[6] * z, m[1] * x + m[4] * y + m[7] * z, m[2] * x + m[5] * y + m[8] * z]
}

/**
 * Sends each column of b through a, so the product applies b first and a second.
 */
export function mat3Mul(a: Matrix3, b: Matrix3): Matrix3 {
  const column = (index: number) => mat3MulVec(a, mat3Column(b, index))
  return mat3FromColumns(column(0), column(1), column(2))
}

export function mat3Scale(m: Matrix3, factor: number): Matrix3 {
  return m.map((value) => value * factor) as Matrix3
}

/**
 * A factor of −1 subtracts b.
 */
export function mat3AddScaled(a: Matrix3, b: Matrix3, factor: number): Matrix3 {
  return a.map((value, index) => value + factor * b[index]!) as Matrix3
}

/** The sum of a·bᵀ over two lists of vectors. */
export function mat3OuterSum(as: readonly Triple[], bs: readonly Triple[]): Matrix3 {
  const sum: Matrix3 = [0, 0, 0, 0, 0, 0, 0, 0, 0]
  as.forEach((a, index) => {
    // The lists are paired by index, so bs must be at least as long as the first list.
    const b = bs[index]!
    for (let row = 0; row < 3; row++) {
      for (let column = 0; column < 3; column++) sum[3 * row + column]! += a[row]! * b[column]!
    }
  })
  return sum
}

/**
 * The triple product of the columns, negative where they form a left-handed basis.
 */
export function mat3Det(m: Matrix3): number {
  return vec3Dot(mat3Column(m, 0), vec3Cross(mat3Column(m, 1), mat3Column(m, 2)))
}

export function mat3Inverse(m: Matrix3): Matrix3 | null {
  const determinant = mat3Det(m)
  // Catches only determinants that would break the division; a nearly singular matrix still gets
  // an inverse, with very large entries.
  if (!Number.isFinite(determinant) || Math.abs(determinant) < 1e-300) return null
  const [a, b, c] = [mat3Column(m, 0), mat3Column(m, 1), mat3Column(m, 2)]
  // The cross products of the columns are the rows of the inverse times the determinant. For a
  // diagonal of 2, 4, 5 the first is (20, 0, 0), and 20 / 40 gives 0.5.
  return mat3Scale([...vec3Cross(b, c), ...vec3Cross(c, a), ...vec3Cross(a, b)], 1 / determinant)
}
