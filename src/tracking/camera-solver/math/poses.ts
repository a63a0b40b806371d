import type { Triple } from '../../../document/records/tracking-types.ts'
import { HomogeneousSystem, symmetricEigen } from './decompositions.ts'
import type { Correspondence } from './ransac.ts'
import { bestOf } from './statistics.ts'
import { mat3Identity, mat3MulVec, mat3OuterSum, mat3TransposeMulVec, type Matrix3 } from './three-space.ts'
import { vec3Add, vec3Dot, vec3Normalize, vec3Scale, vec3Sub } from './three-space.ts'

/** A point X is at rotation·(X − center) for the camera, which looks along +z with x to the right and y down. */
export interface Pose {
  rotation: Matrix3
  center: Triple
}

/** A point X of the first view is at rotation·X + translation in the second. */
export interface RelativeMotion {
  rotation: Matrix3
  translation: Triple
}

export function identityPose(): Pose {
  return { rotation: mat3Identity(), center: [0, 0, 0] }
}

export function poseFromRt({ rotation, translation }: RelativeMotion): Pose {
  return { rotation, center: vec3Scale(mat3TransposeMulVec(rotation, translation), -1) }
}

export function toCameraFrame({ rotation, center }: Pose, point: Triple): Triple {
  return mat3MulVec(rotation, vec3Sub(point, center))
}

export function depthOf({ rotation: r, center }: Pose, point: Triple): number {
  return r[6] * (point[0] - center[0]) + r[7] * (point[1] - center[1]) + r[8] * (point[2] - center[2])
}

/** How far from (u, v) a point is drawn, in the unit of `focal`; infinite for a point behind the camera. */
export function reprojectionError(pose: Pose, focal: number, point: Triple, u: number, v: number): number {
  const { rotation: r, center } = pose
  const x = point[0] - center[0]
  const y = point[1] - center[1]
  const z = point[2] - center[2]
  const depth = r[6] * x + r[7] * y + r[8] * z
  if (!(depth > 1e-9)) return Infinity
  const across = (focal * (r[0] * x + r[1] * y + r[2] * z)) / depth - u
  const down = (focal * (r[3] * x + r[4] * y + r[5] * z)) / depth - v
  return Math.sqrt(across * across + down * down)
}

/** Finds the point where rays meet: add two or more, then take it. */
export class RayMeeting {
  readonly #system = new HomogeneousSystem(4)

  /** In normalised coordinates. */
  addRay(pose: Pose, x: number, y: number): void {
    this.#addPlane(pose, x, 0)
    this.#addPlane(pose, y, 3)
  }

  #addPlane({ rotation, center }: Pose, coordinate: number, rowStart: number): void {
    const { row } = this.#system
    let offset = 0
    let squares = 0
    for (let axis = 0; axis < 3; axis++) {
      const value = coordinate * rotation[6 + axis]! - rotation[rowStart + axis]!
      row[axis] = value
      offset -= value * center[axis]!
      squares += value * value
    }
    row[3] = offset
    this.#system.addRow(1 / Math.max(1e-300, squares + offset * offset))
  }

  takePoint(): Triple | null {
    const found = this.#system.nullVector()
    const w = found[3]!
    const point: Triple = [found[0]! / w, found[1]! / w, found[2]! / w]
    return Math.abs(w) >= 1e-12 && Number.isFinite(point[0] + point[1] + point[2]) ? point : null
  }
}

const rays = new RayMeeting()
const FIRST_VIEW = identityPose()

/** The first view stands at the origin; the pair is in normalised coordinates. */
export function triangulatePair(second: Pose, { p, q }: Correspondence): Triple | null {
  rays.addRay(FIRST_VIEW, p[0], p[1])
  rays.addRay(second, q[0], q[1])
  return rays.takePoint()
}

/** Of several motions, the pose that has most of the pairs in front of both cameras. */
export function votePose(motions: readonly RelativeMotion[], pairs: readonly Correspondence[]): Pose | null {
  const isInFront = (pose: Pose, point: Triple | null) => !!point && point[2] > 0 && depthOf(pose, point) > 0
  const votes = (pose: Pose) => pairs.filter((pair) => isInFront(pose, triangulatePair(pose, pair))).length
  return bestOf(motions.map(poseFromRt), votes)
}

/** Degrees between the directions from a point to two camera centres. */
export function parallaxAngle(first: Triple, second: Triple, point: Triple): number {
  const cosine = vec3Dot(vec3Normalize(vec3Sub(first, point)), vec3Normalize(vec3Sub(second, point)))
  return (Math.acos(Math.min(1, Math.max(-1, cosine))) * 180) / Math.PI
}

/** The thickness of a cloud over its breadth: 0 for points on a plane. */
export function planarity(points: readonly Triple[]): number {
  if (points.length < 3) return 1
  const middle = vec3Scale(points.reduce(vec3Add), 1 / points.length)
  const offsets = points.map((point) => vec3Sub(point, middle))
  const { values } = symmetricEigen(mat3OuterSum(offsets, offsets))
  return Math.sqrt(Math.max(0, values[0]) / Math.max(1e-300, values[1]))
}
