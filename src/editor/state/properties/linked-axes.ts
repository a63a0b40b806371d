import { isVec3 } from '../../../document/records/value-predicates.ts'
import type { Vec2, Vec3, Vector } from '../../../document/records/value-types.ts'

const ZERO = 1e-6

/**
 * Sets one axis of a value whose axes keep their ratio. A value of zero has no ratio; then the one given counts, which
 * is the one that an earlier call answered. `ratio` is the other axis over the edited one.
 */
export function setLinkedAxis2D(
  axis: 'x' | 'y',
  value: number,
  current: Vec2,
  ratio: number | null = null,
): { value: Vec2; ratio: number | null } {
  const other = axis === 'x' ? 'y' : 'x'
  const pair = (otherValue: number): Vec2 => (axis === 'x' ? { x: value, y: otherValue } : { x: otherValue, y: value })
  if (Math.abs(current[axis]) > ZERO) {
    const kept = current[other] / current[axis]
    return { value: pair(kept * value), ratio: kept }
  }
  if (Math.abs(current[other]) > ZERO) return { value: pair(current[other]), ratio }
  return { value: pair((ratio ?? 1) * value), ratio: ratio ?? 1 }
}

export function setLinkedAxis3D(
  axis: 'x' | 'y' | 'z',
  value: number,
  current: Vec3,
  ratio: Vec3 | null = null,
): { value: Vec3; ratio: Vec3 | null } {
  const scaled = ({ x, y, z }: Vec3, factor: number): Vec3 => ({ x: x * factor, y: y * factor, z: z * factor })
  const edited = current[axis]
  if (Math.abs(edited) > ZERO) {
    const kept = { x: current.x / edited, y: current.y / edited, z: current.z / edited }
    return { value: { ...scaled(kept, value), [axis]: value }, ratio: kept }
  }
  const isZero = [current.x, current.y, current.z].every((component) => Math.abs(component) <= ZERO)
  if (!isZero) return { value: { ...current, [axis]: value }, ratio }
  const kept = ratio ?? { x: 1, y: 1, z: 1 }
  return { value: { ...scaled(kept, value), [axis]: value }, ratio: kept }
}

/**
 * What a scale becomes while that of another layer is dragged from `from` to `to` with linked axes: it grows by as much,
 * and keeps its own proportions, also when one of the two is mirrored. Null where there are none to keep.
 */
export function growLinkedAxes(value: Vector, from: Vector, to: Vector): Vector | null {
  const axis = Math.abs(from.x) >= Math.abs(from.y) ? 'x' : 'y'
  const reach = Math.max(Math.abs(value.x), Math.abs(value.y))
  if (reach <= ZERO || Math.abs(from[axis]) <= ZERO) return null
  const grown = reach + to[axis] * Math.sign(from[axis]) - Math.abs(from[axis])
  const flat = { x: (value.x / reach) * grown, y: (value.y / reach) * grown }
  if (!isVec3(value)) return flat
  return { ...flat, z: isVec3(from) ? (value.z / reach) * grown : value.z }
}
