import type { Triple } from '../../../document/records/tracking-types.ts'
import { svd3 } from './decompositions.ts'
import {
  mat3AddScaled,
  mat3Column,
  mat3Det,
  mat3Identity,
  mat3Mul,
  mat3OuterSum,
  mat3Transpose,
  type Matrix3,
  vec3Length,
  vec3Normalize,
  vec3Scale,
} from './three-space.ts'

/** From an axis whose length is the angle in radians. */
export function rotationFromAxisAngle(axis: Triple): Matrix3 {
  const [x, y, z] = axis
  const angle = vec3Length(axis)
  const skew: Matrix3 = [0, -z, y, z, 0, -x, -y, x, 0]
  if (angle < 1e-12) return mat3AddScaled(mat3Identity(), skew, 1)
  const firstOrder = mat3AddScaled(mat3Identity(), skew, Math.sin(angle) / angle)
  return mat3AddScaled(firstOrder, mat3Mul(skew, skew), (1 - Math.cos(angle)) / angle ** 2)
}

function axisAngleFromRotation(r: Matrix3): Triple {
  const sines: Triple = [(r[7] - r[5]) / 2, (r[2] - r[6]) / 2, (r[3] - r[1]) / 2]
  const angle = Math.atan2(vec3Length(sines), (r[0] + r[4] + r[8] - 1) / 2)
  if (Math.PI - angle >= 1e-6) return vec3Scale(vec3Normalize(sines), angle)
  // At half a turn the sines vanish, but every column of R + I lies along the axis.
  const diagonal = [r[0], r[4], r[8]]
  const longest = mat3Column(mat3AddScaled(r, mat3Identity(), 1), diagonal.indexOf(Math.max(...diagonal)))
  return vec3Scale(vec3Normalize(longest), angle)
}

/** The turn that takes `from` to `to`, as an axis whose length is the angle. */
export function turnBetween(from: Matrix3, to: Matrix3): Triple {
  return axisAngleFromRotation(mat3Mul(to, mat3Transpose(from)))
}

/** Goes on beyond the ends for t outside 0 to 1. */
export function slerpRotation(from: Matrix3, to: Matrix3, t: number): Matrix3 {
  return mat3Mul(rotationFromAxisAngle(vec3Scale(turnBetween(from, to), t)), from)
}

const MIRROR_Z: Matrix3 = [1, 0, 0, 0, 1, 0, 0, 0, -1]

/** Turns the third column round where an orthonormal basis is left-handed. */
export function rightHanded(basis: Matrix3): Matrix3 {
  return mat3Det(basis) < 0 ? mat3Mul(basis, MIRROR_Z) : basis
}

export function nearestRotation(matrix: Matrix3): Matrix3 {
  const { u, v } = svd3(matrix)
  return mat3Mul(rightHanded(u), mat3Transpose(rightHanded(v)))
}

/** The rotation that brings the vectors `from` closest to the vectors `to`. */
export function fitRotation(from: readonly Triple[], to: readonly Triple[]): Matrix3 | null {
  return from.length < 2 ? null : nearestRotation(mat3OuterSum(to, from))
}
