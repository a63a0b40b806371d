/*
 * Fits a homography to point pairs, measures how well pairs obey it and recovers the camera
 * motions that could have caused it. The fit hands its estimate and error functions to the shared
 * RANSAC loop, and its matrix can then be decomposed together with pairs that tell which signs are
 * possible. Estimates reuse one equation system, so they must not overlap.
 */
import type { Triple } from '../../../document/records/tracking-types.ts'
import { HomogeneousSystem, svd3, symmetricEigen } from './decompositions.ts'
import type { RelativeMotion } from './poses.ts'
import { type Consensus, type Correspondence, hartleyNormalize, ransac, type RansacOptions } from './ransac.ts'
import { nearestRotation } from './rotations.ts'
import { mat3AddScaled, mat3FromColumns, mat3Inverse, mat3Mul, mat3MulVec, mat3Scale } from './three-space.ts'
import { mat3Transpose, type Matrix3, type Point2, vec3Add, vec3Cross, vec3Dot, vec3Scale } from './three-space.ts'

const system = new HomogeneousSystem(9)

export function homographyPoint(h: Matrix3, x: number, y: number): Point2 | null {
  // A w near zero means that the point goes off to infinity, which callers get as null.
  const w = h[6] * x + h[7] * y + h[8]
  if (!Number.isFinite(w) || Math.abs(w) < 1e-9) return null
  return [(h[0] * x + h[1] * y + h[2]) / w, (h[3] * x + h[4] * y + h[5]) / w]
}

/** The squared distance of the second point from where the homography takes the first. */
export function transferError(h: Matrix3, { p, q }: Correspondence): number {
  const w = h[6] * p[0] + h[7] * p[1] + h[8]
  if (Math.abs(w) < 1e-12) return Infinity
  return ((h[0] * p[0] + h[1] * p[1] + h[2]) / w - q[0]) ** 2 + ((h[3] * p[0] + h[4] * p[1] + h[5]) / w - q[1]) ** 2
}

function estimateHomography(pairs: readonly Correspondence[]): Matrix3 | null {
  const first = hartleyNormalize(pairs.map(({ p }) => p))
  const second = hartleyNormalize(pairs.map(({ q }) => q))
  const { row } = system
  for (const { p, q } of pairs) {
    const x = first[0] * p[0] + first[2]
    const y = first[4] * p[1] + first[5]
    for (let axis = 0; axis < 2; axis++) {
      const target = second[0] * q[axis]! + second[2 + 3 * axis]!
      // The row buffer is used again for each equation, and each axis leaves three of its columns
      // unwritten. A pair gives two equations, so four pairs give the eight that fix nine entries
      // up to scale.
      row.fill(0)
      row[3 * axis] = -x
      row[3 * axis + 1] = -y
      row[3 * axis + 2] = -1
      row[6] = target * x
      row[7] = target * y
      row[8] = target
      system.addRow()
    }
  }
  const normalized = [...system.nullVector()] as Matrix3
  const back = mat3Inverse(second)
  // The solution maps normalised p to normalised q; this goes into the first normalisation and
  // back out of the second.
  const h = back && mat3Mul(back, mat3Mul(normalized, first))
  // Scaling makes the last entry 1, so a homography that sends the origin to infinity is given up
  // as null.
  return h && Number.isFinite(h[8]) && Math.abs(h[8]) >= 1e-12 ? mat3Scale(h, 1 / h[8]) : null
}

export function homographyRansac(pairs: readonly Correspondence[], options: RansacOptions): Consensus | null {
  const model = { sampleSize: 4, refits: 1, estimate: estimateHomography, squaredError: transferError }
  return ransac(model, pairs, { ...options, seed: 40503 * options.seed + 17 })
}

/** The motions, up to four, under which a plane in front of the camera moves so. All in normalised coordinates. */
export function decomposeHomography(matrix: Matrix3, pairs: readonly Correspondence[]): RelativeMotion[] {
  const middle = svd3(matrix).s[1]
  if (middle <= 1e-12) return []
  // Exactly half is enough: 3 of 6 pairs pass, and so does an empty list.
  const holdsForMost = (test: (pair: Correspondence) => boolean) => 2 * pairs.filter(test).length >= pairs.length
  const isUpright = holdsForMost(({ p, q }) => vec3Dot([...q, 1], mat3MulVec(matrix, [...p, 1])) > 0)
  // A homography is known only up to a factor. That of a plane, R + t·nᵀ, has a middle singular
  // value of 1, which sets the size; the sign is the one that keeps most points in front.
  const h = mat3Scale(matrix, (isUpright ? 1 : -1) / middle)
  const { values, vectors } = symmetricEigen(mat3Mul(mat3Transpose(h), h))
  // Rounding could push these past 1 and make the roots below NaN.
  const [high, low] = [Math.max(1, values[2]), Math.min(1, Math.max(0, values[0]))]
  // With all stretches equal the homography is a pure turn, and no plane or translation can be
  // read from it.
  if (high - low < 1e-10) return [{ rotation: nearestRotation(h), translation: [0, 0, 0] }]

  const basis = (a: Triple, b: Triple) => mat3FromColumns(a, b, vec3Cross(a, b))
  return [1, -1].flatMap((side) => {
    // With the middle eigenvector, this one spans a plane whose lengths the homography keeps.
    const kept = vec3Add(
      vec3Scale(vectors[2], Math.sqrt((1 - low) / (high - low))),
      vec3Scale(vectors[0], side * Math.sqrt((high - 1) / (high - low))),
    )
    const moved = basis(mat3MulVec(h, vectors[1]), mat3MulVec(h, kept))
    // On vectors within the plane's directions R + t·nᵀ acts as R alone, so two of them and their
    // cross product, before and after, give the rotation. For singular values 1.2, 1 and 0.9, high
    // is 1.44 and low 0.81, the weights are about 0.55 and 0.84, and the kept vector has length 1
    // both before and after.
    const rotation = mat3Mul(moved, mat3Transpose(basis(vectors[1], kept)))
    return [1, -1]
      .map((sign) => vec3Scale(vec3Cross(vectors[1], kept), sign))
      .filter((normal) => holdsForMost(({ p }) => vec3Dot(normal, [...p, 1]) > 0))
      .map((normal) => ({ rotation, translation: mat3MulVec(mat3AddScaled(h, rotation, -1), normal) }))
  })
}
