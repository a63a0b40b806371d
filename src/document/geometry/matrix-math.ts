/*
 * Builds, combines, inverts and takes apart the matrices that place layers in space, and maps
 * points through them. Matrices are flat arrays stored column by column, so a 4x4 matrix has its
 * translation at 12 to 14 and a 3x3 one at 6 and 7. In a product the right matrix acts first. The
 * functions keep no state and return new values; where a flat matrix or a point behind the viewer
 * leaves no usable answer, the functions concerned return null, which callers must handle.
 */
import type { Affine2D, Mat3, Mat4 } from '../records/geometry-types.ts'
import type { Vec2, Vec3 } from '../records/value-types.ts'

// Space has x to the right, y down and z away from the viewer. Angles are degrees.
// Elements are read by index: taking arrays apart by a pattern costs four times as much.

const RADIANS = Math.PI / 180
/**
 * An absolute limit, so it also depends on scale: shrinking all three axes to 0.00005 gives
 * 1.25e-13, which counts as flat.
 */
const SMALLEST_DETERMINANT = 1e-12
/**
 * Axes no longer than this have no dependable direction and are not divided by their length.
 */
const SMALLEST_LENGTH = 1e-9

export const IDENTITY_MAT4: Mat4 = [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1]

export function translationMat4(x: number, y: number, z: number): Mat4 {
  return [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, x, y, z, 1]
}

/**
 * Turns y towards z: 90 degrees take 0, 1, 0 to 0, 0, 1.
 */
export function rotationXMat4(angle: number): Mat4 {
  const cos = Math.cos(angle * RADIANS)
  const sin = Math.sin(angle * RADIANS)
  return [1, 0, 0, 0, 0, cos, sin, 0, 0, -sin, cos, 0, 0, 0, 0, 1]
}

/**
 * The minus sign sits in the first column, opposite to the other two rotations, because this one
 * turns z towards x: 90 degrees take 0, 0, 1 to 1, 0, 0.
 */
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
  // An angle of 0 skips the trigonometry and gives exact values; -0 ends up here too and yields 0.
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
  // This element is the sine of y. Rounding can push it slightly past 1, for which Math.asin would
  // give NaN.
  const sinY = Math.min(1, Math.max(-1, matrix[8]))
  // Near ±90° the cosine of y vanishes, and the elements normally used for x and z shrink to
  // rounding noise. Elements 5 and 6 still hold the sum of both angles, or at -90° their
  // difference: x 10 and z 30 come back as x -20 and z 0.
  const isLocked = Math.abs(sinY) >= 1 - 1e-12
  return {
    x: (isLocked ? Math.atan2(matrix[6], matrix[5]) : Math.atan2(-matrix[9], matrix[10])) / RADIANS,
    y: Math.asin(sinY) / RADIANS,
    z: isLocked ? 0 : Math.atan2(-matrix[4], matrix[0]) / RADIANS,
  }
}

/**
 * Gives the matrix that applies b and then a, so order matters. Moving by 10 as a and doubling as
 * b takes x 1 to 12; swapped, they take it to 22.
 */
export function multiplyMat4(a: Mat4, b: Mat4): Mat4 {
  return [
    a[0] * b[0] + a[4] * b[1] + a[8] * b[2] + a[12] * b[3],
    a[1] * b[0] + a[5] * b[1] + a[9] * b[2] + a[13] * b[3],
    a[2] * b[0] + a[6] * b[1] + a[10] * b[2] + a[14] * b[3],
    a[3] * b[0] + a[7] * b[1] + a[11] * b[2] + a[15] * b[3],
    a[0] * b[4] + a[4] * b[5] + a[8] * b[6] + a[12] * b[7],
    a[1] * b[4] + a[5] * b[5] + a[9] * b[6] + a[13] * b[7],
    a[2] * b[4] + a[6] * b[5] + a[10] * b[6] + a[14] * b[7],
    a[3] * b[4] + a[7] * b[5] + a[11] * b[6] + a[15] * b[7],
    a[0] * b[8] + a[4] * b[9] + a[8] * b[10] + a[12] * b[11],
    a[1] * b[8] + a[5] * b[9] + a[9] * b[10] + a[13] * b[11],
    a[2] * b[8] + a[6] * b[9] + a[10] * b[10] + a[14] * b[11],
    a[3] * b[8] + a[7] * b[9] + a[11] * b[10] + a[15] * b[11],
    a[0] * b[12] + a[4] * b[13] + a[8] * b[14] + a[12] * b[15],
    a[1] * b[12] + a[5] * b[13] + a[9] * b[14] + a[13] * b[15],
    a[2] * b[12] + a[6] * b[13] + a[10] * b[14] + a[14] * b[15],
    a[3] * b[12] + a[7] * b[13] + a[11] * b[14] + a[15] * b[15],
  ]
}

export function invertMat4(m: Mat4): Mat4 | null {
  // The 2x2 minors of the first and of the last two columns.
  const a = m[0] * m[5] - m[1] * m[4]
  const b = m[0] * m[6] - m[2] * m[4]
  const c = m[0] * m[7] - m[3] * m[4]
  const d = m[1] * m[6] - m[2] * m[5]
  const e = m[1] * m[7] - m[3] * m[5]
  const f = m[2] * m[7] - m[3] * m[6]
  const g = m[8] * m[13] - m[9] * m[12]
  const h = m[8] * m[14] - m[10] * m[12]
  const i = m[8] * m[15] - m[11] * m[12]
  const j = m[9] * m[14] - m[10] * m[13]
  const k = m[9] * m[15] - m[11] * m[13]
  const l = m[10] * m[15] - m[11] * m[14]
  // Each minor of the first two columns is paired with the one from the remaining two rows of the
  // last two columns, with the sign of that choice of rows. The inverse below reuses the same
  // twelve minors.
  const determinant = a * l - b * k + c * j + d * i - e * h + f * g
  // Has to come before the divisions, which would otherwise fill the result with infinite or huge
  // numbers.
  if (!isInvertible(determinant)) return null
  return [
    (m[5] * l - m[6] * k + m[7] * j) / determinant,
    (m[2] * k - m[1] * l - m[3] * j) / determinant,
    (m[13] * f - m[14] * e + m[15] * d) / determinant,
    (m[10] * e - m[9] * f - m[11] * d) / determinant,
    (m[6] * i - m[4] * l - m[7] * h) / determinant,
    (m[0] * l - m[2] * i + m[3] * h) / determinant,
    (m[14] * c - m[12] * f - m[15] * b) / determinant,
    (m[8] * f - m[10] * c + m[11] * b) / determinant,
    (m[4] * k - m[5] * i + m[7] * g) / determinant,
    (m[1] * i - m[0] * k - m[3] * g) / determinant,
    (m[12] * e - m[13] * c + m[15] * a) / determinant,
    (m[9] * c - m[8] * e - m[11] * a) / determinant,
    (m[5] * h - m[4] * j - m[6] * g) / determinant,
    (m[0] * j - m[1] * h + m[2] * g) / determinant,
    (m[13] * b - m[12] * d - m[14] * a) / determinant,
    (m[8] * d - m[9] * b + m[10] * a) / determinant,
  ]
}

/**
 * The test for a finite number also turns away matrices with NaN or infinite elements.
 */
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

/**
 * The plane's x and y are mapped as before, while z passes through unchanged.
 */
export function affine2DToMat4(affine: Affine2D): Mat4 {
  return [affine[0], affine[1], 0, 0, affine[2], affine[3], 0, 0, 0, 0, 1, 0, affine[4], affine[5], 0, 1]
}

/**
 * The two kinds of rotation are kept apart because they are applied one after the other; adding
 * their angles would give a different turn.
 */
interface Transform3D {
  position: Vec3
  orientation: Vec3
  xRotation: number
  yRotation: number
  zRotation: number
  /** Percent. */
  scale: Vec3
  /**
   * In the layer's own units, before scaling. This is the point that ends up at the position.
   */
  anchor: Vec3
}

/** First the anchor moves to the origin, then scale, own rotations, orientation and position follow. */
export function transformToMat4(transform: Transform3D): Mat4 {
  const { position, orientation, xRotation, yRotation, zRotation, scale, anchor } = transform
  const own = eulerXYZToMat4({ x: xRotation, y: yRotation, z: zRotation })
  const isOriented = orientation.x !== 0 || orientation.y !== 0 || orientation.z !== 0
  // The own rotations stand on the right and so act first. Without an orientation the product
  // would change nothing and is saved.
  const turn = isOriented ? multiplyMat4(eulerXYZToMat4(orientation), own) : own
  const sx = scale.x / 100
  const sy = scale.y / 100
  const sz = scale.z / 100
  // The anchor is scaled here and turned below, because the translation must cancel where scale
  // and rotation carry it. Unturned, with position 300, anchor 7 and scale 50, ax is 3.5 and the
  // translation 296.5, so x 7 lands on 3.5 + 296.5 = 300.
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
  // The columns are where the three unit axes end up. They are made perpendicular one after
  // another: x keeps its direction, y loses its part along x, and z follows from both.
  const columnX = { x: matrix[0], y: matrix[1], z: matrix[2] }
  const columnY = { x: matrix[4], y: matrix[5], z: matrix[6] }
  const columnZ = { x: matrix[8], y: matrix[9], z: matrix[10] }
  const length = Math.hypot(columnX.x, columnX.y, columnX.z)
  // A vanished x axis is replaced by the unit axis, so that the rotation stays complete while the
  // scale still reports the tiny length.
  const x = length > SMALLEST_LENGTH ? scaled(columnX, 1 / length) : { x: 1, y: 0, z: 0 }
  // What y has in common with x is shear. It is dropped here, and neither the rotation nor the
  // scale returns it.
  const across = plus(columnY, scaled(x, -dot(x, columnY)))
  const height = Math.hypot(across.x, across.y, across.z)
  let y: Vec3 = { x: 0, y: 1, z: 0 }
  if (height > SMALLEST_LENGTH) y = scaled(across, 1 / height)
  else if (length > SMALLEST_LENGTH) y = anyPerpendicular(x)
  // A negative triple product means that the axes are mirrored. Turning y round before z is
  // derived puts the sign into the y scale: columns 2, -3 and 4 along their axes give the scale 2,
  // -3, 4 and no rotation. A flat matrix gives 0 and is not flipped.
  if (dot(columnX, cross(columnY, columnZ)) < 0) y = scaled(y, -1)
  const z = cross(x, y)
  return {
    rotation: [x.x, x.y, x.z, 0, y.x, y.y, y.z, 0, z.x, z.y, z.z, 0, 0, 0, 0, 1],
    scale: { x: length, y: dot(y, columnY), z: dot(z, columnZ) },
  }
}

function anyPerpendicular(axis: Vec3): Vec3 {
  // Expects an axis of length 1. The helper direction must not be nearly parallel to it, or the
  // cross product would approach zero and the division below would fail; hence y takes over from x
  // at 0.9.
  const side = cross(axis, Math.abs(axis.x) < 0.9 ? { x: 1, y: 0, z: 0 } : { x: 0, y: 1, z: 0 })
  return cross(scaled(side, 1 / Math.hypot(side.x, side.y, side.z)), axis)
}

/** The matrix's axes without scale and shear, or null when it is flat. The z axis keeps its direction. */
export function rigidBasisOf(matrix: Mat4): { x: Vec3; y: Vec3; z: Vec3 } | null {
  const depth = Math.hypot(matrix[8], matrix[9], matrix[10])
  // Written as a negated comparison so that a NaN length gives null as well.
  if (!(depth > SMALLEST_LENGTH)) return null
  const z = { x: matrix[8] / depth, y: matrix[9] / depth, z: matrix[10] / depth }
  const columnY = { x: matrix[4], y: matrix[5], z: matrix[6] }
  // Here y gives way to z, the reverse of decomposeRotationScale, where x comes first.
  const across = plus(columnY, scaled(z, -dot(z, columnY)))
  const height = Math.hypot(across.x, across.y, across.z)
  if (!(height > SMALLEST_LENGTH)) return null
  const y = scaled(across, 1 / height)
  // The matrix's own x column is never read. Mirroring or a zero length along x therefore leaves
  // no trace, and the basis is always right-handed.
  return { x: cross(y, z), y, z }
}

export function dot(a: Vec3, b: Vec3): number {
  return a.x * b.x + a.y * b.y + a.z * b.z
}

/**
 * Order matters: x with y gives z, y with x gives -z. Parallel vectors give zero, which must not
 * be normalized.
 */
export function cross(a: Vec3, b: Vec3): Vec3 {
  return { x: a.y * b.z - a.z * b.y, y: a.z * b.x - a.x * b.z, z: a.x * b.y - a.y * b.x }
}

export function plus(a: Vec3, b: Vec3): Vec3 {
  return { x: a.x + b.x, y: a.y + b.y, z: a.z + b.z }
}

export function scaled(vector: Vec3, factor: number): Vec3 {
  return { x: vector.x * factor, y: vector.y * factor, z: vector.z * factor }
}

/**
 * For use with multiplyMat3 and applyHomography. The third element of each column makes w 1, so
 * such a matrix causes no perspective.
 */
export function affine2DToMat3(affine: Affine2D): Mat3 {
  return [affine[0], affine[1], 0, affine[2], affine[3], 0, affine[4], affine[5], 1]
}

export function multiplyMat3(a: Mat3, b: Mat3): Mat3 {
  return [
    a[0] * b[0] + a[3] * b[1] + a[6] * b[2],
    a[1] * b[0] + a[4] * b[1] + a[7] * b[2],
    a[2] * b[0] + a[5] * b[1] + a[8] * b[2],
    a[0] * b[3] + a[3] * b[4] + a[6] * b[5],
    a[1] * b[3] + a[4] * b[4] + a[7] * b[5],
    a[2] * b[3] + a[5] * b[4] + a[8] * b[5],
    a[0] * b[6] + a[3] * b[7] + a[6] * b[8],
    a[1] * b[6] + a[4] * b[7] + a[7] * b[8],
    a[2] * b[6] + a[5] * b[7] + a[8] * b[8],
  ]
}

export function invertMat3(m: Mat3): Mat3 | null {
  // These three cofactors serve twice: for the determinant and, divided by it, as elements 0, 3
  // and 6 of the inverse.
  const a = m[4] * m[8] - m[5] * m[7]
  const b = m[5] * m[6] - m[3] * m[8]
  const c = m[3] * m[7] - m[4] * m[6]
  const determinant = m[0] * a + m[1] * b + m[2] * c
  if (!isInvertible(determinant)) return null
  return [
    a / determinant,
    (m[2] * m[7] - m[1] * m[8]) / determinant,
    (m[1] * m[5] - m[2] * m[4]) / determinant,
    b / determinant,
    (m[0] * m[8] - m[2] * m[6]) / determinant,
    (m[2] * m[3] - m[0] * m[5]) / determinant,
    c / determinant,
    (m[1] * m[6] - m[0] * m[7]) / determinant,
    (m[0] * m[4] - m[1] * m[3]) / determinant,
  ]
}

/** Null where the homogeneous w is not above `smallestW`: behind the viewer. */
export function applyHomography(homography: Mat3, point: Vec2, smallestW = 0): Vec2 | null {
  // Dividing by w makes the perspective. If element 2 is 0.001 in an otherwise neutral matrix, the
  // point 1000, 500 has w 2 and lands on 500, 250.
  const w = homography[2] * point.x + homography[5] * point.y + homography[8]
  // With the default limit this also keeps w from being 0 in the divisions, and a NaN ends in
  // null.
  if (!(w > smallestW)) return null
  return {
    x: (homography[0] * point.x + homography[3] * point.y + homography[6]) / w,
    y: (homography[1] * point.x + homography[4] * point.y + homography[7]) / w,
  }
}
