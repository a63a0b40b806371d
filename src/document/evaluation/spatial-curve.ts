import type { Keyframe } from '../records/property-types.ts'
import { lerpVectors, vectorZ } from '../geometry/vectors.ts'
import { isVec3 } from '../records/value-predicates.ts'
import type { Vector } from '../records/value-types.ts'

const SAMPLES = 32

interface ArcLengths {
  /** The twelve control coordinates that the table was built for. */
  controls: Float64Array
  /** The length that is passed at each sample. */
  table: Float64Array
  length: number
}

/** By the key that begins the segment. */
const arcLengths = new WeakMap<Keyframe, ArcLengths>()

/** The control points of the segment in hand: x, y and z of each. Only valid until the next one is read. */
const controls = new Float64Array(12)

export function hasSpatialTangent(tangent: Vector | undefined): tangent is Vector {
  return (
    tangent !== undefined &&
    (Math.abs(tangent.x) > 1e-6 || Math.abs(tangent.y) > 1e-6 || Math.abs(vectorZ(tangent)) > 1e-6)
  )
}

/** Whether the way from one key to the next is a curve of its own. */
export function isSpatialSegment(left: Keyframe, right: Keyframe): boolean {
  return hasSpatialTangent(left.spatialOut) || hasSpatialTangent(right.spatialIn)
}

function readControls(left: Keyframe, right: Keyframe) {
  const a = left.value as Vector
  const b = right.value as Vector
  const { spatialOut } = left
  const { spatialIn } = right
  const az = vectorZ(a)
  const bz = vectorZ(b)
  controls[0] = a.x
  controls[1] = a.y
  controls[2] = az
  controls[3] = a.x + (spatialOut?.x ?? 0)
  controls[4] = a.y + (spatialOut?.y ?? 0)
  controls[5] = az + vectorZ(spatialOut)
  controls[6] = b.x + (spatialIn?.x ?? 0)
  controls[7] = b.y + (spatialIn?.y ?? 0)
  controls[8] = bz + vectorZ(spatialIn)
  controls[9] = b.x
  controls[10] = b.y
  controls[11] = bz
}

/** One coordinate of the cubic in `controls`: 0 is x, 1 is y, 2 is z. */
function coordinateAt(s: number, axis: number): number {
  const r = 1 - s
  return (
    r * r * r * controls[axis]! +
    3 * r * r * s * controls[axis + 3]! +
    3 * r * s * s * controls[axis + 6]! +
    s * s * s * controls[axis + 9]!
  )
}

/** The length that the cubic in `controls` passes for each step of its parameter. */
function speedAt(s: number): number {
  const r = 1 - s
  let squares = 0
  for (let axis = 0; axis < 3; axis++) {
    const [a, b, c, d] = [controls[axis]!, controls[axis + 3]!, controls[axis + 6]!, controls[axis + 9]!]
    const speed = 3 * (r * r * (b - a) + 2 * r * s * (c - b) + s * s * (d - c))
    squares += speed * speed
  }
  return Math.sqrt(squares)
}

/** Of the cubic in `controls`, by Gauss's rule for three points: exact enough for what lies between two samples. */
function lengthBetween(from: number, to: number): number {
  const middle = (from + to) / 2
  const way = ((to - from) / 2) * Math.sqrt(3 / 5)
  return ((to - from) * (5 * speedAt(middle - way) + 8 * speedAt(middle) + 5 * speedAt(middle + way))) / 18
}

function measureArcLengths(): Omit<ArcLengths, 'controls'> {
  const table = new Float64Array(SAMPLES + 1)
  for (let k = 1; k <= SAMPLES; k++) table[k] = table[k - 1]! + lengthBetween((k - 1) / SAMPLES, k / SAMPLES)
  return { table, length: table[SAMPLES]! }
}

function arcLengthsOf(left: Keyframe): ArcLengths {
  const known = arcLengths.get(left)
  if (known) {
    let same = 0
    while (same < 12 && known.controls[same] === controls[same]) same++
    if (same === 12) return known
  }
  const measured = { controls: controls.slice(), ...measureArcLengths() }
  arcLengths.set(left, measured)
  return measured
}

const NEWTON_STEPS = 4

/** The parameter of the cubic in `controls` at which the fraction `e` of its length is passed. */
function parameterAtLength({ table, length }: ArcLengths, e: number): number {
  if (e <= 0 || e >= 1 || length <= 1e-9) return e
  const wanted = e * length
  let low = 0
  let high = SAMPLES
  while (high - low > 1) {
    const middle = (low + high) >> 1
    if (table[middle]! <= wanted) low = middle
    else high = middle
  }
  const step = table[high]! - table[low]!
  const start = low / SAMPLES
  let s = (low + (step > 1e-12 ? (wanted - table[low]!) / step : 0)) / SAMPLES
  // Between two samples the speed changes, too: what moves evenly would be seen to stutter.
  for (let k = 0; k < NEWTON_STEPS; k++) {
    const speed = speedAt(s)
    const missing = wanted - table[low]! - lengthBetween(start, s)
    if (speed <= 1e-9 || Math.abs(missing) < 1e-9 * length) break
    s = Math.min(high / SAMPLES, Math.max(start, s + missing / speed))
  }
  return s
}

/**
 * How far along the curve between two keys the fraction `e` of its length is passed, as the curve's parameter. Before 0
 * and after 1, the curve is thought to go on.
 */
export function spatialParameter(left: Keyframe, right: Keyframe, e: number): number {
  readControls(left, right)
  const lengths = arcLengthsOf(left)
  if (e >= 0 && e <= 1) return parameterAtLength(lengths, e)
  const end = e < 0 ? 0 : 1
  let s = e
  for (let k = 0; k < NEWTON_STEPS; k++) {
    const speed = speedAt(s)
    if (speed <= 1e-9) return e
    s += ((e - end) * lengths.length - lengthBetween(end, s)) / speed
  }
  return s
}

/** How long the way from one key to the next is. */
export function spatialLength(left: Keyframe, right: Keyframe): number {
  readControls(left, right)
  return arcLengthsOf(left).length
}

/** The point of `controls` that shows which way the curve leaves its end: tangents without a length tell nothing. */
function directionPoint(end: number, inner: number, outer: number): number {
  const isApart = (point: number) =>
    [0, 1, 2].some((axis) => Math.abs(controls[point + axis]! - controls[end + axis]!) > 1e-6)
  return isApart(inner) ? inner : isApart(outer) ? outer : 9 - end
}

/** Straight on from the curve's start (before 0) or its end (after 1), at the speed that it has along the curve. */
function pointBeyond(e: number, length: number): [x: number, y: number, z: number] {
  const [end, past, from] = e < 0 ? [0, -e, directionPoint(0, 3, 6)] : [9, e - 1, directionPoint(9, 6, 3)]
  const away = (axis: number) => controls[end + axis]! - controls[from + axis]!
  const distance = Math.hypot(away(0), away(1), away(2))
  const step = distance > 1e-9 ? (past * length) / distance : 0
  const at = (axis: number) => controls[end + axis]! + step * away(axis)
  return [at(0), at(1), at(2)]
}

/**
 * The point on the way between two keys with vector values. Equal steps of `e` are equal distances along the
 * curve; whoever overshoots goes straight on beyond it.
 */
export function spatialBezierValue(left: Keyframe, right: Keyframe, e: number): Vector {
  if (!isSpatialSegment(left, right)) return lerpVectors(left.value as Vector, right.value as Vector, e)
  readControls(left, right)
  const lengths = arcLengthsOf(left)
  const is3D = isVec3(left.value) || isVec3(right.value) || isVec3(left.spatialOut) || isVec3(right.spatialIn)
  if (e < 0 || e > 1) {
    const [x, y, z] = pointBeyond(e, lengths.length)
    return is3D ? { x, y, z } : { x, y }
  }
  const s = parameterAtLength(lengths, e)
  const x = coordinateAt(s, 0)
  const y = coordinateAt(s, 1)
  return is3D ? { x, y, z: coordinateAt(s, 2) } : { x, y }
}
