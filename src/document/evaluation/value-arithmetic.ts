import { isVector, vectorLength, vectorZ } from '../geometry/vectors.ts'
import { pathsShareTopology, rebuildPath } from '../paths/path-model.ts'
import { isColor, isPathValue, isVec3 } from '../records/value-predicates.ts'
import type { Color, PathValue, PathVertex, PropertyValue, Vec2, Vector } from '../records/value-types.ts'

/** Makes one number of a number of each value and a factor. Always one of the constants below, never a closure. */
type Combine = (a: number, b: number, factor: number) => number

const blend: Combine = (a, b, factor) => a + (b - a) * factor
const addScaled: Combine = (a, b, factor) => a + b * factor
const scaleFirst: Combine = (a, _, factor) => a * factor

function combinePoints(a: Vec2, b: Vec2, combine: Combine, factor: number): Vec2 {
  return { x: combine(a.x, b.x, factor), y: combine(a.y, b.y, factor) }
}

function combineVertexLists(
  a: readonly PathVertex[],
  b: readonly PathVertex[],
  combine: Combine,
  factor: number,
): PathVertex[] {
  return a.map((vertex, i) => {
    const other = b[i]!
    return {
      p: combinePoints(vertex.p, other.p, combine, factor),
      in: combinePoints(vertex.in, other.in, combine, factor),
      out: combinePoints(vertex.out, other.out, combine, factor),
    }
  })
}

/** Both paths have the same topology. */
function combinePaths(a: PathValue, b: PathValue, combine: Combine, factor: number): PathValue {
  const main = { closed: a.closed, vertices: combineVertexLists(a.vertices, b.vertices, combine, factor) }
  const others = (a.subpaths ?? []).map(({ closed, vertices }, i) => ({
    closed,
    vertices: combineVertexLists(vertices, b.subpaths![i]!.vertices, combine, factor),
  }))
  return rebuildPath(a, [main, ...others])
}

function combineVectors(a: Vector, b: Vector, combine: Combine, factor: number): Vector {
  const x = combine(a.x, b.x, factor)
  const y = combine(a.y, b.y, factor)
  return isVec3(a) || isVec3(b) ? { x, y, z: combine(vectorZ(a), vectorZ(b), factor) } : { x, y }
}

function combineColors(a: Color, b: Color, combine: Combine, factor: number): Color {
  return {
    r: combine(a.r, b.r, factor),
    g: combine(a.g, b.g, factor),
    b: combine(a.b, b.b, factor),
    a: combine(a.a, b.a, factor),
  }
}

/** Null when the two values have no common arithmetic. */
function combineValues(a: PropertyValue, b: PropertyValue, combine: Combine, factor: number): PropertyValue | null {
  if (typeof a === 'number') return typeof b === 'number' ? combine(a, b, factor) : null
  if (isVector(a)) return isVector(b) ? combineVectors(a, b, combine, factor) : null
  if (isColor(a)) return isColor(b) ? combineColors(a, b, combine, factor) : null
  return isPathValue(a) && isPathValue(b) && pathsShareTopology(a, b) ? combinePaths(a, b, combine, factor) : null
}

/** From `a` at 0 to `b` at 1; null when the two can't be blended. */
export function blendValues(a: PropertyValue, b: PropertyValue, fraction: number): PropertyValue | null {
  return combineValues(a, b, blend, fraction)
}

/** `a + b · factor`, without limits on colours; `a` when the two can't be added. */
export function addScaledValue(a: PropertyValue, b: PropertyValue, factor: number): PropertyValue {
  return combineValues(a, b, addScaled, factor) ?? a
}

export function scaleValue(value: PropertyValue, factor: number): PropertyValue {
  return combineValues(value, value, scaleFirst, factor) ?? value
}

function squaredLengthOfVertices(vertices: readonly PathVertex[]): number {
  let sum = 0
  for (const vertex of vertices) {
    const { p, in: into, out } = vertex
    sum += p.x * p.x + p.y * p.y + into.x * into.x + into.y * into.y + out.x * out.x + out.y * out.y
  }
  return sum
}

/** The length of the value taken as one long vector; 0 for what has no arithmetic. */
export function valueMagnitude(value: PropertyValue): number {
  if (typeof value === 'number') return Math.abs(value)
  if (isVector(value)) return vectorLength(value)
  if (isColor(value)) return Math.hypot(value.r, value.g, value.b, value.a)
  if (!isPathValue(value)) return 0
  let sum = squaredLengthOfVertices(value.vertices)
  for (const subpath of value.subpaths ?? []) sum += squaredLengthOfVertices(subpath.vertices)
  return Math.sqrt(sum)
}
