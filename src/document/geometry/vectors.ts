import { isVec2, isVec3 } from '../records/value-predicates.ts'
import type { Vec3, Vector } from '../records/value-types.ts'

export function isVector(value: unknown): value is Vector {
  return isVec3(value) || isVec2(value)
}

/** A flat vector lies at z = 0. So does what isn't there. */
export function vectorZ(vector: Vector | undefined): number {
  return (vector as Vec3 | undefined)?.z ?? 0
}

export function addVectors(a: Vector, b: Vector): Vector {
  const x = a.x + b.x
  const y = a.y + b.y
  return isVec3(a) || isVec3(b) ? { x, y, z: vectorZ(a) + vectorZ(b) } : { x, y }
}

export function subtractVectors(a: Vector, b: Vector): Vector {
  const x = a.x - b.x
  const y = a.y - b.y
  return isVec3(a) || isVec3(b) ? { x, y, z: vectorZ(a) - vectorZ(b) } : { x, y }
}

export function lerpVectors(a: Vector, b: Vector, t: number): Vector {
  const x = a.x + (b.x - a.x) * t
  const y = a.y + (b.y - a.y) * t
  if (!isVec3(a) && !isVec3(b)) return { x, y }
  const z = vectorZ(a)
  return { x, y, z: z + (vectorZ(b) - z) * t }
}

export function scaleVector(vector: Vector, factor: number): Vector {
  const x = vector.x * factor
  const y = vector.y * factor
  return isVec3(vector) ? { x, y, z: vector.z * factor } : { x, y }
}

export function vectorLength(vector: Vector): number {
  return Math.hypot(vector.x, vector.y, vectorZ(vector))
}

export function vectorDistance(a: Vector, b: Vector): number {
  return Math.hypot(a.x - b.x, a.y - b.y, vectorZ(a) - vectorZ(b))
}

export function vectorToArray(vector: Vector): number[] {
  return isVec3(vector) ? [vector.x, vector.y, vector.z] : [vector.x, vector.y]
}

/** A single number stands for all components. The template says whether there is a z, and gives it when missing. */
export function arrayToVector(list: readonly number[], template: Vector): Vector {
  const x = list[0] ?? 0
  const y = list[1] ?? x
  if (!isVec3(template)) return { x, y }
  return { x, y, z: list[2] ?? (list.length === 1 ? x : template.z) }
}

/** The vector with a z exactly when the template has one. */
export function matchVectorDimension(vector: Vector, template: Vector): Vector {
  if (isVec3(template)) return isVec3(vector) ? vector : { x: vector.x, y: vector.y, z: template.z }
  return isVec3(vector) ? { x: vector.x, y: vector.y } : vector
}

/** The vector with a z: its own, or the given one. */
export function withZ(vector: Vector, z: number): Vec3 {
  return isVec3(vector) ? vector : { x: vector.x, y: vector.y, z }
}

/** Other x and y, the same z if there is one. */
export function withXY(vector: Vector, x: number, y: number): Vector {
  return isVec3(vector) ? { x, y, z: vector.z } : { x, y }
}
