import type { Vec2, Vec3 } from '../records/value-types.ts'
import type { Affine2D, Mat3, Mat4 } from './geometry-types.ts'

// Space has x to the right, y down and z away from the viewer. Angles are degrees.

const RADIANS = Math.PI / 180
const SMALLEST_DETERMINANT = 1e-12
const SMALLEST_LENGTH = 1e-9

export const IDENTITY_MAT4: Mat4 = [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1]

export function identityMat4(): Mat4 {
  return IDENTITY_MAT4
}

export function translationMat4(x: number, y: number, z: number): Mat4 {
  return [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, x, y, z, 1]
}

export function rotationXMat4(angle: number): Mat4 {
  const cos = Math.cos(angle * RADIANS)
  const sin = Math.sin(angle * RADIANS)
  return [1, 0, 0, 0, 0, cos, sin, 0, 0, -sin, cos, 0, 0, 0, 0, 1]
}

export function rotationYMat4(angle: number): Mat4 {
  const cos = Math.cos(angle * RADIANS)
  const sin = Math.sin(angle * RADIANS)
  return [cos, 0, -sin, 0, 0, 1, 0, 0, sin, 0, cos, 0, 0, 0, 0, 1]
}

/** Positive angles turn clockwise on screen. */
export function rotationZMat4(angle: number): Mat4 {
  const cos = Math.cos(angle * RADIANS)
  const sin = Math.sin(angle * RADIANS)
  return [cos, sin, 0, 0, -sin, cos, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1]
}

/** Rx·Ry·Rz, written out. The subtractions give 0 instead of -0 for angles of 0. */
export function eulerXYZToMat4(angles: Vec3): Mat4 {
  const { x, y, z } = angles
  const sx = x === 0 ? 0 : Math.sin(x * RADIANS)
  const cx = x === 0 ? 1 : Math.cos(x * RADIANS)
  const sy = y === 0 ? 0 : Math.sin(y * RADIANS)
  const cy = y === 0 ? 1 : Math.cos(y * RADIANS)
  const sz = z === 0 ? 0 : Math.sin(z * RADIANS)
  const cz = z === 0 ? 1 : Math.cos(z * RADIANS)
  // prettier-ignore
  return [
    cy * cz, cx * sz + sx * sy * cz, sx * sz - cx * sy * cz, 0,
    0 - cy * sz, cx * cz - sx * sy * sz, sx * cz + cx * sy * sz, 0,
    sy, 0 - sx * cy, cx * cy, 0,
    0, 0, 0, 1,
  ]
}

/** The angles from which `eulerXYZToMat4` makes this rotation; with y at ±90°, all turning is given to x. */
export function mat4ToEulerXYZ(matrix: Mat4): Vec3 {
  const sinY = Math.min(1, Math.max(-1, matrix[8]))
  const isLocked = Math.abs(sinY) >= 1 - 1e-12
  return {
    x: (isLocked ? Math.atan2(matrix[6], matrix[5]) : Math.atan2(-matrix[9], matrix[10])) / RADIANS,
    y: Math.asin(sinY) / RADIANS,
    z: isLocked ? 0 : Math.atan2(-matrix[4], matrix[0]) / RADIANS,
  }
}

export function multiplyMat4(first: Mat4, second: Mat4): Mat4 {
  const [a0, a1, a2, a3, a4, a5, a6, a7, a8, a9, a10, a11, a12, a13, a14, a15] = first
  const [b0, b1, b2, b3, b4, b5, b6, b7, b8, b9, b10, b11, b12, b13, b14, b15] = second
  return [
    a0 * b0 + a4 * b1 + a8 * b2 + a12 * b3,
    a1 * b0 + a5 * b1 + a9 * b2 + a13 * b3,
    a2 * b0 + a6 * b1 + a10 * b2 + a14 * b3,
    a3 * b0 + a7 * b1 + a11 * b2 + a15 * b3,
    a0 * b4 + a4 * b5 + a8 * b6 + a12 * b7,
    a1 * b4 + a5 * b5 + a9 * b6 + a13 * b7,
    a2 * b4 + a6 * b5 + a10 * b6 + a14 * b7,
    a3 * b4 + a7 * b5 + a11 * b6 + a15 * b7,
    a0 * b8 + a4 * b9 + a8 * b10 + a12 * b11,
    a1 * b8 + a5 * b9 + a9 * b10 + a13 * b11,
    a2 * b8 + a6 * b9 + a10 * b10 + a14 * b11,
    a3 * b8 + a7 * b9 + a11 * b10 + a15 * b11,
    a0 * b12 + a4 * b13 + a8 * b14 + a12 * b15,
    a1 * b12 + a5 * b13 + a9 * b14 + a13 * b15,
    a2 * b12 + a6 * b13 + a10 * b14 + a14 * b15,
    a3 * b12 + a7 * b13 + a11 * b14 + a15 * b15,
  ]
}

export function invertMat4(matrix: Mat4): Mat4 | null {
  const [m0, m1, m2, m3, m4, m5, m6, m7, m8, m9, m10, m11, m12, m13, m14, m15] = matrix
  // The 2x2 minors of the first and of the last two columns.
  const a = m0 * m5 - m1 * m4
  const b = m0 * m6 - m2 * m4
  const c = m0 * m7 - m3 * m4
  const d = m1 * m6 - m2 * m5
  const e = m1 * m7 - m3 * m5
  const f = m2 * m7 - m3 * m6
  const g = m8 * m13 - m9 * m12
  const h = m8 * m14 - m10 * m12
  const i = m8 * m15 - m11 * m12
  const j = m9 * m14 - m10 * m13
  const k = m9 * m15 - m11 * m13
  const l = m10 * m15 - m11 * m14
  const determinant = a * l - b * k + c * j + d * i - e * h + f * g
  if (!isInvertible(determinant)) return null
  return [
    (m5 * l - m6 * k + m7 * j) / determinant,
    (m2 * k - m1 * l - m3 * j) / determinant,
    (m13 * f - m14 * e + m15 * d) / determinant,
    (m10 * e - m9 * f - m11 * d) / determinant,
    (m6 * i - m4 * l - m7 * h) / determinant,
    (m0 * l - m2 * i + m3 * h) / determinant,
    (m14 * c - m12 * f - m15 * b) / determinant,
    (m8 * f - m10 * c + m11 * b) / determinant,
    (m4 * k - m5 * i + m7 * g) / determinant,
    (m1 * i - m0 * k - m3 * g) / determinant,
    (m12 * e - m13 * c + m15 * a) / determinant,
    (m9 * c - m8 * e - m11 * a) / determinant,
    (m5 * h - m4 * j - m6 * g) / determinant,
    (m0 * j - m1 * h + m2 * g) / determinant,
    (m13 * b - m12 * d - m14 * a) / determinant,
    (m8 * d - m9 * b + m10 * a) / determinant,
  ]
}

function isInvertible(determinant: number): boolean {
  return Number.isFinite(determinant) && Math.abs(determinant) >= SMALLEST_DETERMINANT
}

/** Without a division by w. */
export function transformPoint3(matrix: Mat4, point: Vec3): Vec3 {
  const { x, y, z } = point
  return {
    x: matrix[0] * x + matrix[4] * y + matrix[8] * z + matrix[12],
    y: matrix[1] * x + matrix[5] * y + matrix[9] * z + matrix[13],
    z: matrix[2] * x + matrix[6] * y + matrix[10] * z + matrix[14],
  }
}

/** Maps a direction or distance: without the matrix's translation. */
export function transformVector3(matrix: Mat4, vector: Vec3): Vec3 {
  const { x, y, z } = vector
  return {
    x: matrix[0] * x + matrix[4] * y + matrix[8] * z,
    y: matrix[1] * x + matrix[5] * y + matrix[9] * z,
    z: matrix[2] * x + matrix[6] * y + matrix[10] * z,
  }
}

export function affine2DToMat4(affine: Affine2D): Mat4 {
  const [a, b, c, d, e, f] = affine
  return [a, b, 0, 0, c, d, 0, 0, 0, 0, 1, 0, e, f, 0, 1]
}

export interface Transform3D {
  position: Vec3
  orientation: Vec3
  xRotation: number
  yRotation: number
  zRotation: number
  /** Percent. */
  scale: Vec3
  anchor: Vec3
}

/** First the anchor moves to the origin, then scale, own rotations, orientation and position follow. */
export function transformToMat4(transform: Transform3D): Mat4 {
  const { position, orientation, xRotation, yRotation, zRotation, scale, anchor } = transform
  const own = eulerXYZToMat4({ x: xRotation, y: yRotation, z: zRotation })
  const isOriented = orientation.x !== 0 || orientation.y !== 0 || orientation.z !== 0
  const turn = isOriented ? multiplyMat4(eulerXYZToMat4(orientation), own) : own
  const sx = scale.x / 100
  const sy = scale.y / 100
  const sz = scale.z / 100
  const ax = anchor.x * sx
  const ay = anchor.y * sy
  const az = anchor.z * sz
  // prettier-ignore
  return [
    turn[0] * sx, turn[1] * sx, turn[2] * sx, 0,
    turn[4] * sy, turn[5] * sy, turn[6] * sy, 0,
    turn[8] * sz, turn[9] * sz, turn[10] * sz, 0,
    position.x - (turn[0] * ax + turn[4] * ay + turn[8] * az),
    position.y - (turn[1] * ax + turn[5] * ay + turn[9] * az),
    position.z - (turn[2] * ax + turn[6] * ay + turn[10] * az),
    1,
  ]
}

/** A mirrored matrix gets a negative y scale; the rotation is always a proper one. */
export function decomposeRotationScale(matrix: Mat4): { rotation: Mat4; scale: Vec3 } {
  const columnX = { x: matrix[0], y: matrix[1], z: matrix[2] }
  const columnY = { x: matrix[4], y: matrix[5], z: matrix[6] }
  const columnZ = { x: matrix[8], y: matrix[9], z: matrix[10] }
  const length = Math.hypot(columnX.x, columnX.y, columnX.z)
  const x = length > SMALLEST_LENGTH ? scaled(columnX, 1 / length) : { x: 1, y: 0, z: 0 }
  const across = plus(columnY, scaled(x, -dot(x, columnY)))
  const height = Math.hypot(across.x, across.y, across.z)
  let y: Vec3 = { x: 0, y: 1, z: 0 }
  if (height > SMALLEST_LENGTH) y = scaled(across, 1 / height)
  else if (length > SMALLEST_LENGTH) y = anyPerpendicular(x)
  if (dot(columnX, cross(columnY, columnZ)) < 0) y = scaled(y, -1)
  const z = cross(x, y)
  return {
    rotation: [x.x, x.y, x.z, 0, y.x, y.y, y.z, 0, z.x, z.y, z.z, 0, 0, 0, 0, 1],
    scale: { x: length, y: dot(y, columnY), z: dot(z, columnZ) },
  }
}

function anyPerpendicular(axis: Vec3): Vec3 {
  const side = cross(axis, Math.abs(axis.x) < 0.9 ? { x: 1, y: 0, z: 0 } : { x: 0, y: 1, z: 0 })
  return cross(scaled(side, 1 / Math.hypot(side.x, side.y, side.z)), axis)
}

/** The matrix's axes without scale and shear, or null when it is flat. The z axis keeps its direction. */
export function rigidBasisOf(matrix: Mat4): { x: Vec3; y: Vec3; z: Vec3 } | null {
  const depth = Math.hypot(matrix[8], matrix[9], matrix[10])
  if (!(depth > SMALLEST_LENGTH)) return null
  const z = { x: matrix[8] / depth, y: matrix[9] / depth, z: matrix[10] / depth }
  const columnY = { x: matrix[4], y: matrix[5], z: matrix[6] }
  const across = plus(columnY, scaled(z, -dot(z, columnY)))
  const height = Math.hypot(across.x, across.y, across.z)
  if (!(height > SMALLEST_LENGTH)) return null
  const y = scaled(across, 1 / height)
  return { x: cross(y, z), y, z }
}

export function dot(a: Vec3, b: Vec3): number {
  return a.x * b.x + a.y * b.y + a.z * b.z
}

export function cross(a: Vec3, b: Vec3): Vec3 {
  return { x: a.y * b.z - a.z * b.y, y: a.z * b.x - a.x * b.z, z: a.x * b.y - a.y * b.x }
}

function plus(a: Vec3, b: Vec3): Vec3 {
  return { x: a.x + b.x, y: a.y + b.y, z: a.z + b.z }
}

function scaled(vector: Vec3, factor: number): Vec3 {
  return { x: vector.x * factor, y: vector.y * factor, z: vector.z * factor }
}

export function affine2DToMat3(affine: Affine2D): Mat3 {
  const [a, b, c, d, e, f] = affine
  return [a, b, 0, c, d, 0, e, f, 1]
}

export function multiplyMat3(first: Mat3, second: Mat3): Mat3 {
  const [a0, a1, a2, a3, a4, a5, a6, a7, a8] = first
  const [b0, b1, b2, b3, b4, b5, b6, b7, b8] = second
  return [
    a0 * b0 + a3 * b1 + a6 * b2,
    a1 * b0 + a4 * b1 + a7 * b2,
    a2 * b0 + a5 * b1 + a8 * b2,
    a0 * b3 + a3 * b4 + a6 * b5,
    a1 * b3 + a4 * b4 + a7 * b5,
    a2 * b3 + a5 * b4 + a8 * b5,
    a0 * b6 + a3 * b7 + a6 * b8,
    a1 * b6 + a4 * b7 + a7 * b8,
    a2 * b6 + a5 * b7 + a8 * b8,
  ]
}

export function invertMat3(matrix: Mat3): Mat3 | null {
  const [m0, m1, m2, m3, m4, m5, m6, m7, m8] = matrix
  const a = m4 * m8 - m5 * m7
  const b = m5 * m6 - m3 * m8
  const c = m3 * m7 - m4 * m6
  const determinant = m0 * a + m1 * b + m2 * c
  if (!isInvertible(determinant)) return null
  return [
    a / determinant,
    (m2 * m7 - m1 * m8) / determinant,
    (m1 * m5 - m2 * m4) / determinant,
    b / determinant,
    (m0 * m8 - m2 * m6) / determinant,
    (m2 * m3 - m0 * m5) / determinant,
    c / determinant,
    (m1 * m6 - m0 * m7) / determinant,
    (m0 * m4 - m1 * m3) / determinant,
  ]
}

/** Null where the homogeneous w is not above `smallestW`: behind the viewer. */
export function applyHomography(homography: Mat3, point: Vec2, smallestW = 0): Vec2 | null {
  const w = homography[2] * point.x + homography[5] * point.y + homography[8]
  if (!(w > smallestW)) return null
  return {
    x: (homography[0] * point.x + homography[3] * point.y + homography[6]) / w,
    y: (homography[1] * point.x + homography[4] * point.y + homography[7]) / w,
  }
}
