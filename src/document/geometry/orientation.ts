import type { Mat4, Quaternion } from '../records/geometry-types.ts'
import type { Vec3 } from '../records/value-types.ts'
import { dot, eulerXYZToMat4, mat4ToEulerXYZ } from './matrix-math.ts'
import { vectorLength } from './vectors.ts'

/** The turn of a matrix without scale. */
function mat4ToQuaternion(matrix: Mat4): Quaternion {
  const xx = matrix[0]
  const yy = matrix[5]
  const zz = matrix[10]
  const trace = xx + yy + zz
  if (trace > 0) {
    const s = 2 * Math.sqrt(trace + 1)
    return normalised(s / 4, (matrix[6] - matrix[9]) / s, (matrix[8] - matrix[2]) / s, (matrix[1] - matrix[4]) / s)
  }
  if (xx > yy && xx > zz) {
    const s = 2 * Math.sqrt(1 + xx - yy - zz)
    return normalised((matrix[6] - matrix[9]) / s, s / 4, (matrix[4] + matrix[1]) / s, (matrix[8] + matrix[2]) / s)
  }
  if (yy > zz) {
    const s = 2 * Math.sqrt(1 + yy - xx - zz)
    return normalised((matrix[8] - matrix[2]) / s, (matrix[4] + matrix[1]) / s, s / 4, (matrix[9] + matrix[6]) / s)
  }
  const s = 2 * Math.sqrt(1 + zz - xx - yy)
  return normalised((matrix[1] - matrix[4]) / s, (matrix[8] + matrix[2]) / s, (matrix[9] + matrix[6]) / s, s / 4)
}

function normalised(w: number, x: number, y: number, z: number): Quaternion {
  const length = Math.hypot(w, x, y, z) || 1
  return [w / length, x / length, y / length, z / length]
}

function quaternionToMat4(quaternion: Quaternion): Mat4 {
  const [w, x, y, z] = quaternion
  // prettier-ignore
  return [
    1 - 2 * (y * y + z * z), 2 * (x * y + w * z), 2 * (x * z - w * y), 0,
    2 * (x * y - w * z), 1 - 2 * (x * x + z * z), 2 * (y * z + w * x), 0,
    2 * (x * z + w * y), 2 * (y * z - w * x), 1 - 2 * (x * x + y * y), 0,
    0, 0, 0, 1,
  ]
}

/** Turns along the shortest way. The angles stay close to the plain blend, so that they never jump by 360°. */
export function slerpEulerXYZ(from: Vec3, to: Vec3, fraction: number): Vec3 {
  const a = mat4ToQuaternion(eulerXYZToMat4(from))
  const b = mat4ToQuaternion(eulerXYZToMat4(to))
  const signedDot = a[0] * b[0] + a[1] * b[1] + a[2] * b[2] + a[3] * b[3]
  const dot = Math.abs(signedDot)
  let weightA = 1 - fraction
  let weightB = fraction
  if (dot <= 1 - 1e-9) {
    const angle = Math.acos(Math.min(1, dot))
    weightA = Math.sin((1 - fraction) * angle) / Math.sin(angle)
    weightB = Math.sin(fraction * angle) / Math.sin(angle)
  }
  if (signedDot < 0) weightB = -weightB
  const turn = normalised(
    a[0] * weightA + b[0] * weightB,
    a[1] * weightA + b[1] * weightB,
    a[2] * weightA + b[2] * weightB,
    a[3] * weightA + b[3] * weightB,
  )
  const angles = mat4ToEulerXYZ(quaternionToMat4(turn))
  return {
    x: nearestEquivalentAngle(angles.x, from.x + (to.x - from.x) * fraction),
    y: nearestEquivalentAngle(angles.y, from.y + (to.y - from.y) * fraction),
    z: nearestEquivalentAngle(angles.z, from.z + (to.z - from.z) * fraction),
  }
}

/** The part of the shortest way between two orientations after which a third one is reached; NaN where it lies beside. */
export function turnProgress(from: Vec3, to: Vec3, at: Vec3): number {
  const [way, part] = [turnBetween(from, to), turnBetween(from, at)]
  const progress = dot(way, part) / dot(way, way)
  return vectorLength(turnBetween(slerpEulerXYZ(from, to, progress), at)) <= 1e-3 * vectorLength(way) ? progress : NaN
}

/** The axis of the shortest turn, as long as its angle. */
function turnBetween(from: Vec3, to: Vec3): Vec3 {
  const [aw, ax, ay, az] = mat4ToQuaternion(eulerXYZToMat4(from))
  const [bw, bx, by, bz] = mat4ToQuaternion(eulerXYZToMat4(to))
  const w = aw * bw + ax * bx + ay * by + az * bz
  const axis = {
    x: aw * bx - ax * bw - ay * bz + az * by,
    y: aw * by + ax * bz - ay * bw - az * bx,
    z: aw * bz - ax * by + ay * bx - az * bw,
  }
  const sine = vectorLength(axis)
  const angle = 2 * Math.atan2(sine, Math.abs(w))
  const scale = sine > 0 ? ((w < 0 ? -1 : 1) * angle) / sine : 0
  return { x: scale * axis.x, y: scale * axis.y, z: scale * axis.z }
}

/** The angle that looks the same as `angle` and lies nearest to `target`. */
export function nearestEquivalentAngle(angle: number, target: number): number {
  return angle + 360 * Math.floor((target - angle) / 360 + 0.5)
}
