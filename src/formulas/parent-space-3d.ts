import {
  type EvaluationContext,
  type Evaluation3DHooks,
  evaluationHooks,
} from '../document/evaluation/evaluation-context.ts'
import {
  decomposeRotationScale,
  eulerXYZToMat4,
  IDENTITY_MAT4,
  invertMat4,
  mat4ToEulerXYZ,
  multiplyMat4,
  transformPoint3,
} from '../document/geometry/matrix-math.ts'
import { isVector, withZ } from '../document/geometry/vectors.ts'
import { readTransform } from '../document/layers/transform-values.ts'
import type { Composition } from '../document/records/document-types.ts'
import { parentsOf } from '../document/records/layer-lookup.ts'
import type { Mat4 } from '../document/records/geometry-types.ts'
import type { Layer } from '../document/records/layer-types.ts'
import { isVec3 } from '../document/records/value-predicates.ts'
import type { PropertyValue, Vec3, Vector } from '../document/records/value-types.ts'
import {
  bakeError,
  type BakeDirection,
  type BakedKey,
  COLLAPSED_PARENT,
  PARENT_WITHOUT_SCALE,
  wrapDegrees180,
} from './baked-properties.ts'
import { compOf } from './formula-site.ts'
import { FormulaError } from './formula-vocabulary.ts'

export function spaceHooks(): Evaluation3DHooks {
  if (!evaluationHooks.space3D) throw new FormulaError('3D coordinate conversion is unavailable here')
  return evaluationHooks.space3D
}

const NO_TURN: Vec3 = { x: 0, y: 0, z: 0 }
const SHEARED =
  'it is rotated inside a non-uniformly scaled parent, so its world axes are sheared and have no single scale'

function nearAngles(angles: Vec3, reference: Vec3): Vec3 {
  return {
    x: reference.x + wrapDegrees180(angles.x - reference.x),
    y: reference.y + wrapDegrees180(angles.y - reference.y),
    z: reference.z + wrapDegrees180(angles.z - reference.z),
  }
}

function angleDistance(a: Vec3, b: Vec3): number {
  return Math.abs(a.x - b.x) + Math.abs(a.y - b.y) + Math.abs(a.z - b.z)
}

/** Each rotation has two sets of angles, each with whole turns more or less. The nearest keeps turns that were made. */
function closestEuler(matrix: Mat4, reference: Vec3): Vec3 {
  const angles = mat4ToEulerXYZ(matrix)
  const direct = nearAngles(angles, reference)
  const other = nearAngles({ x: angles.x + 180, y: 180 - angles.y, z: angles.z + 180 }, reference)
  return angleDistance(other, reference) < angleDistance(direct, reference) - 1e-9 ? other : direct
}

/** Of a rotation, which always has one. */
function inverseTurn(turn: Mat4): Mat4 {
  return invertMat4(turn) ?? IDENTITY_MAT4
}

function rotationsOf(comp: Composition, layer: Layer, t: number): Vec3 {
  const { xRotation, yRotation, rotation } = layer.transform
  return {
    x: xRotation ? readTransform(comp, layer, xRotation, 'xRotation', t, true) : 0,
    y: yRotation ? readTransform(comp, layer, yRotation, 'yRotation', t, true) : 0,
    z: readTransform(comp, layer, rotation, 'rotation', t, true),
  }
}

/**
 * About what a layer's angles are in the world, with all turns that its parents have made: each times its `sign`, plus its
 * `turn`. As in `decomposeRotationScale`, two mirrored axes are half a turn, and a single one is taken for y.
 */
function turnsOfParents3D(comp: Composition, layer: Layer, t: number): { sign: Vec3; turn: Vec3 } {
  const sign = { x: 1, y: 1, z: 1 }
  const turn = { ...NO_TURN }
  /** Half a turn about an axis reverses those about the axes after it. */
  const ways = { x: 1, y: 1, z: 1 }
  const flip = (axis: 'x' | 'y') => {
    sign[axis] = -sign[axis]
    turn[axis] = -turn[axis]
  }
  for (const parent of parentsOf(comp, layer)) {
    const { x, y, z } = withZ(readTransform(comp, parent, parent.transform.scale, 'scale', t, true), 100)
    if (x * y * z < 0) {
      turn.x = -turn.x
      turn.z = -turn.z
    }
    if (x < 0) flip('x')
    if (x < 0 && z >= 0) flip('y')
    if (z < 0) {
      turn[x < 0 ? 'y' : 'x'] -= 180
      ways.z = -ways.z
      if (x >= 0) ways.y = -ways.y
    } else if (x < 0) turn.z -= 180
    const rotations = rotationsOf(comp, parent, t)
    for (const axis of ['x', 'y', 'z'] as const) turn[axis] += ways[axis] * rotations[axis]
  }
  return { sign, turn }
}

class ParentSpace3D {
  readonly #comp: Composition
  readonly #layer: Layer
  readonly #t: number
  readonly #world: Mat4

  constructor(context: EvaluationContext, layer: Layer, t: number) {
    this.#comp = compOf(context)
    this.#layer = layer
    this.#t = t
    this.#world = spaceHooks().parentWorldMatrix(this.#comp, layer, t)
  }

  convertPosition(position: Vector, direction: BakeDirection): Vector {
    const matrix = direction === 'toComp' ? this.#world : invertMat4(this.#world)
    if (!matrix) throw bakeError(this.#layer, COLLAPSED_PARENT)
    const { x, y, z } = transformPoint3(matrix, withZ(position, isVec3(position) ? position.z : 0))
    return isVec3(position) ? { x, y, z } : { x, y }
  }

  #parentTurn(): Mat4 {
    return decomposeRotationScale(this.#world).rotation
  }

  convertOrientation(angles: Vec3, direction: BakeDirection, reference: Vec3): Vec3 {
    const turn = this.#parentTurn()
    const matrix = multiplyMat4(direction === 'toComp' ? turn : inverseTurn(turn), eulerXYZToMat4(angles))
    return closestEuler(matrix, reference)
  }

  #orientation(): Mat4 {
    const { orientation } = this.#layer.transform
    return eulerXYZToMat4(
      orientation ? readTransform(this.#comp, this.#layer, orientation, 'orientation', this.#t, true) : NO_TURN,
    )
  }

  #rotations(): Vec3 {
    return rotationsOf(this.#comp, this.#layer, this.#t)
  }

  /** How long one unit along each of the layer's axes is in the world. */
  #axisLengths(): Vec3 {
    const turned = multiplyMat4(multiplyMat4(this.#world, this.#orientation()), eulerXYZToMat4(this.#rotations()))
    const columns = [0, 4, 8].map((start) => turned.slice(start, start + 3))
    const lengths = columns.map((column) => Math.hypot(...column))
    if (!lengths.every((length) => length > 1e-9)) throw bakeError(this.#layer, PARENT_WITHOUT_SCALE)
    for (const [i, j] of [
      [0, 1],
      [0, 2],
      [1, 2],
    ] as const) {
      const overlap = columns[i]!.reduce((sum, number, row) => sum + number * columns[j]![row]!, 0)
      if (Math.abs(overlap) > 1e-6 * lengths[i]! * lengths[j]!) throw bakeError(this.#layer, SHEARED)
    }
    return { x: lengths[0]!, y: lengths[1]!, z: lengths[2]! }
  }

  convertScale(scale: Vector, direction: BakeDirection): Vector {
    const lengths = this.#axisLengths()
    const convert = (axis: 'x' | 'y' | 'z', value: number) =>
      direction === 'toComp' ? value * lengths[axis] : value / lengths[axis]
    const x = convert('x', scale.x)
    const y = convert('y', scale.y)
    return isVec3(scale) ? { x, y, z: convert('z', scale.z) } : { x, y }
  }

  /** The layer's own rotations come after its orientation, so the parent's turn is seen from there. */
  convertAngle(axis: 'x' | 'y' | 'z', angle: number, direction: BakeDirection, reference: number): number {
    const orientation = this.#orientation()
    const turn = multiplyMat4(multiplyMat4(inverseTurn(orientation), this.#parentTurn()), orientation)
    const stored = { ...this.#rotations(), [axis]: direction === 'toComp' ? angle : reference }
    const { sign, turn: turned } = turnsOfParents3D(this.#comp, this.#layer, this.#t)
    const near = {
      x: sign.x * stored.x + turned.x,
      y: sign.y * stored.y + turned.y,
      z: sign.z * stored.z + turned.z,
    }
    const inWorld = closestEuler(multiplyMat4(turn, eulerXYZToMat4(stored)), near)
    if (direction === 'toComp') return inWorld[axis]
    const wanted = eulerXYZToMat4({ ...inWorld, [axis]: angle })
    const turnedOn = { ...stored, [axis]: reference + sign[axis] * (angle - inWorld[axis]) }
    return closestEuler(multiplyMat4(inverseTurn(turn), wanted), turnedOn)[axis]
  }
}

const AXES = { rotation: 'z', xRotation: 'x', yRotation: 'y' } as const

export function bake3D(
  context: EvaluationContext,
  layer: Layer,
  key: BakedKey,
  value: PropertyValue,
  t: number,
  direction: BakeDirection,
  reference: PropertyValue = value,
): PropertyValue {
  const space = new ParentSpace3D(context, layer, t)
  if (key === 'position') return isVector(value) ? space.convertPosition(value, direction) : value
  if (key === 'scale') return isVector(value) ? space.convertScale(value, direction) : value
  if (key === 'orientation') {
    return isVec3(value) ? space.convertOrientation(value, direction, isVec3(reference) ? reference : value) : value
  }
  if (typeof value !== 'number') return value
  return space.convertAngle(AXES[key], value, direction, typeof reference === 'number' ? reference : value)
}
