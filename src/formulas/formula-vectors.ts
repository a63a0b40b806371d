import { cross, mat4ToEulerXYZ } from '../document/geometry/matrix-math.ts'
import type { Mat4 } from '../document/records/geometry-types.ts'
import type { Vec3 } from '../document/records/value-types.ts'
import { formulaArithmetic } from './formula-arithmetic.ts'
import {
  type FormulaValue,
  isFormulaArray,
  toFormulaNumber,
  toFormulaNumbers,
  unwrapHostValue,
} from './formula-values.ts'

function toVec3(value: FormulaValue): Vec3 {
  const [x = 0, y = 0, z = 0] = toFormulaNumbers(value)
  return { x, y, z }
}

/** Of one vector, or of the way between two. */
export function vectorLength(a: FormulaValue, b: FormulaValue): number {
  return Math.hypot(...toFormulaNumbers(b === undefined ? a : formulaArithmetic('-', a, b)))
}

export function normalize(value: FormulaValue): number[] {
  const numbers = toFormulaNumbers(value)
  const length = Math.hypot(...numbers)
  return numbers.map((number) => (length === 0 ? 0 : number / length))
}

export function dotProduct(a: FormulaValue, b: FormulaValue): number {
  const others = toFormulaNumbers(b)
  return toFormulaNumbers(a).reduce((sum, number, index) => sum + number * (others[index] ?? 0), 0)
}

export function crossProduct(a: FormulaValue, b: FormulaValue): number[] {
  const { x, y, z } = cross(toVec3(a), toVec3(b))
  return [x, y, z]
}

/** The orientation that points a layer's z axis from one point towards another. */
export function lookAt(from: FormulaValue, to: FormulaValue): number[] {
  const start = toVec3(from)
  const end = toVec3(to)
  const way = { x: end.x - start.x, y: end.y - start.y, z: end.z - start.z }
  const distance = Math.hypot(way.x, way.y, way.z)
  if (!(distance > 1e-12) || !Number.isFinite(distance)) return [0, 0, 0]
  const forward = { x: way.x / distance, y: way.y / distance, z: way.z / distance }
  const width = Math.hypot(forward.z, forward.x)
  const right = width > 1e-9 ? { x: forward.z / width, y: 0, z: -forward.x / width } : { x: 1, y: 0, z: 0 }
  const up = cross(forward, right)
  // prettier-ignore
  const rotation: Mat4 = [
    right.x, right.y, right.z, 0,
    up.x, up.y, up.z, 0,
    forward.x, forward.y, forward.z, 0,
    0, 0, 0, 1,
  ]
  const { x, y, z } = mat4ToEulerXYZ(rotation)
  return [x, y, z].map((angle) => (Math.abs(angle) < 1e-9 ? 0 : angle))
}

function clampNumber(value: number, a: number, b: number): number {
  return Math.max(Math.min(a, b), Math.min(Math.max(a, b), value))
}

export function clamp(value: FormulaValue, limit1: FormulaValue, limit2: FormulaValue): number | number[] {
  const plain = unwrapHostValue(value)
  if (!isFormulaArray(plain)) {
    return clampNumber(toFormulaNumber(plain), toFormulaNumber(limit1), toFormulaNumber(limit2))
  }
  const first = toFormulaNumbers(limit1)
  const second = toFormulaNumbers(limit2)
  return toFormulaNumbers(plain).map((number, index) =>
    clampNumber(number, first[index] ?? first[0] ?? Number.NaN, second[index] ?? second[0] ?? Number.NaN),
  )
}
