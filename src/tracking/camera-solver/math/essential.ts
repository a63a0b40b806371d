/*
 * Estimates the essential matrix between two views from point pairs and splits it into candidate
 * motions. Random samples and later the agreeing pairs go through the linear estimate, and the
 * Sampson error decides which pairs agree. Estimates share one equation system, so the rows of one
 * must be added and solved before the next begins.
 */
import { HomogeneousSystem, svd3 } from './decompositions.ts'
import type { RelativeMotion } from './poses.ts'
import { type Consensus, type Correspondence, hartleyNormalize, ransac, type RansacOptions } from './ransac.ts'
import { rightHanded } from './rotations.ts'
import { mat3Column, mat3Mul, mat3Transpose, type Matrix3, vec3Scale } from './three-space.ts'

const system = new HomogeneousSystem(9)
const RANK_TWO: Matrix3 = [1, 0, 0, 0, 1, 0, 0, 0, 0]
/**
 * A turn of 90° about z: it takes x to y and y to −x.
 */
const QUARTER_TURN: Matrix3 = [0, -1, 0, 1, 0, 0, 0, 0, 1]

/** To first order, the squared distance of a pair from the nearest one that fits the matrix. */
function sampsonError(e: Matrix3, { p, q }: Correspondence): number {
  const a = e[0] * p[0] + e[1] * p[1] + e[2]
  const b = e[3] * p[0] + e[4] * p[1] + e[5]
  const c = e[6] * p[0] + e[7] * p[1] + e[8]
  const slope = a * a + b * b + (e[0] * q[0] + e[3] * q[1] + e[6]) ** 2 + (e[1] * q[0] + e[4] * q[1] + e[7]) ** 2
  // With no slope the quotient is undefined; Infinity keeps such a pair out of the inliers.
  return slope < 1e-300 ? Infinity : (a * q[0] + b * q[1] + c) ** 2 / slope
}

/** The eight-point method. */
function estimateEssential(pairs: readonly Correspondence[]): Matrix3 | null {
  const first = hartleyNormalize(pairs.map(({ p }) => p))
  const second = hartleyNormalize(pairs.map(({ q }) => q))
  const { row } = system
  for (const { p, q } of pairs) {
    for (let axis = 0; axis < 3; axis++) {
      // For axis 0 and 1 this is the normalised q, with its offset at index 2 or 5; for axis 2 it
      // is the homogeneous 1. The row thus holds the nine products of qᵀ·E·p = 0.
      const factor = axis < 2 ? second[0] * q[axis]! + second[2 + 3 * axis]! : 1
      row[3 * axis] = factor * (first[0] * p[0] + first[2])
      row[3 * axis + 1] = factor * (first[4] * p[1] + first[5])
      row[3 * axis + 2] = factor
    }
    system.addRow()
  }
  const { u, s, v } = svd3(mat3Mul(mat3Transpose(second), mat3Mul([...system.nullVector()] as Matrix3, first)))
  // Noise leaves three unequal singular values, while an essential matrix has two equal ones and a
  // zero, so they are replaced by 1, 1, 0.
  return s[0] > 0 && Number.isFinite(s[0]) ? mat3Mul(mat3Mul(u, RANK_TWO), mat3Transpose(v)) : null
}

/** Pairs and threshold are in normalised coordinates. */
export function essentialRansac(pairs: readonly Correspondence[], options: RansacOptions): Consensus | null {
  const model = { sampleSize: 8, refits: 2, estimate: estimateEssential, squaredError: sampsonError }
  return ransac(model, pairs, { ...options, seed: Math.imul(0x9e3779b1, options.seed) })
}

/** Four motions, of which one has the scene in front of both cameras. */
export function decomposeEssential(essential: Matrix3): RelativeMotion[] {
  const { u, v } = svd3(essential)
  // A flip of the third column only reverses the translation, and both signs are returned anyway.
  // That translation has length 1, since the matrix says nothing about scale.
  const left = rightHanded(u)
  return [QUARTER_TURN, mat3Transpose(QUARTER_TURN)].flatMap((turn) => {
    const rotation = mat3Mul(mat3Mul(left, turn), mat3Transpose(rightHanded(v)))
    return [1, -1].map((sign) => ({ rotation, translation: vec3Scale(mat3Column(left, 2), sign) }))
  })
}
