/*
 * Captures a layer's transform at the start of a gizmo drag and offers the matrix helpers with
 * which new values are worked out from it. The captured record holds the plain values next to
 * matrices made from them, so that later edits need not read the composition again. Matrices are
 * stored column by column, four entries each, and the helpers for columns, mirroring and turns all
 * rely on that order.
 */
import {
  cross,
  dot,
  eulerXYZToMat4,
  IDENTITY_MAT4,
  invertMat4,
  mat4ToEulerXYZ,
  multiplyMat4,
  transformVector3,
} from '../../../document/geometry/matrix-math.ts'
import { withZ } from '../../../document/geometry/vectors.ts'
import { parentWorldMatrixOf } from '../../../document/layers/layer-placement.ts'
import { readTransform } from '../../../document/layers/transform-values.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import type { Mat4 } from '../../../document/records/geometry-types.ts'
import type { Layer, Transform } from '../../../document/records/layer-types.ts'
import type { AnimatedProperty } from '../../../document/records/property-types.ts'
import { isLayer3D } from '../../../document/records/three-d-switch.ts'
import type { PropertyValue, Vec3 } from '../../../document/records/value-types.ts'
import type { TransformEdit } from './gizmo-types.ts'

const NO_TURN: Vec3 = { x: 0, y: 0, z: 0 }

/** What a gizmo drag starts from, read once. Modifiers don't count, as the drag edits what lies under them. */
export interface GizmoDragLayer {
  layer: Layer
  /**
   * Decides whether edits carry a depth, and whether a turn is written as rotation or as
   * orientation.
   */
  isFlat: boolean
  parent: Mat4
  /**
   * Brings directions of the composition into the space where position and orientation are
   * written. It is the identity when the parent has no inverse, as with a scale of zero.
   */
  parentInverse: Mat4
  position: Vec3
  /** Percent. */
  scale: Vec3
  rotation: number
  orientation: Mat4
  /** What comes after the orientation. */
  ownTurnsInverse: Mat4
  /** Turns and scale. */
  linear: Mat4
  /**
   * The values as they were read, before a depth is filled in, so a flat layer gets back vectors
   * of the kind it had.
   */
  startEdits: TransformEdit[]
}

export function captureDraggedLayer(comp: Composition, layer: Layer, t: number): GizmoDragLayer {
  const { transform } = layer
  const read = <Value extends PropertyValue>(name: keyof Transform, property: AnimatedProperty<Value>) =>
    readTransform(comp, layer, property, name, t, false)
  const position = read('position', transform.position)
  const scale = read('scale', transform.scale)
  const rotation = read('rotation', transform.rotation)
  const angles = transform.orientation ? read('orientation', transform.orientation) : NO_TURN
  const parent = parentWorldMatrixOf(comp, layer, t)
  const orientation = eulerXYZToMat4(angles)
  // The layer's whole turn is the orientation times these. A new whole turn is therefore
  // multiplied by their inverse to get the orientation to write. A pure turn can be inverted,
  // which the assertion below relies on.
  const ownTurns = eulerXYZToMat4({
    x: transform.xRotation ? read('xRotation', transform.xRotation) : 0,
    y: transform.yRotation ? read('yRotation', transform.yRotation) : 0,
    z: rotation,
  })
  const depthScale = withZ(scale, 100)
  const isFlat = !isLayer3D(layer)
  const { id } = layer
  return {
    layer,
    isFlat,
    parent,
    parentInverse: invertMat4(parent) ?? IDENTITY_MAT4,
    position: withZ(position, 0),
    scale: depthScale,
    rotation,
    orientation,
    ownTurnsInverse: invertMat4(ownTurns)!,
    linear: scaleColumns(multiplyMat4(orientation, ownTurns), depthScale),
    startEdits: [
      { id, path: 'transform.position', value: position },
      { id, path: 'transform.scale', value: scale },
      isFlat
        ? { id, path: 'transform.rotation', value: rotation }
        : { id, path: 'transform.orientation', value: angles },
    ],
  }
}

function scaleColumns(matrix: Mat4, { x, y, z }: Vec3): Mat4 {
  // The fourth column gets 100 percent, so the division below leaves it as it was. Entry 5, for
  // example, has the column index 5 >> 2 = 1 and is scaled by y.
  const columns = [x, y, z, 100]
  return matrix.map((value, index) => (value * columns[index >> 2]!) / 100) as unknown as Mat4
}

/**
 * The directions in which the matrix sends x, y and z, with their lengths; the translation is left
 * out.
 */
export function columnsOf(matrix: Mat4): [Vec3, Vec3, Vec3] {
  const column = (start: 0 | 4 | 8): Vec3 => ({ x: matrix[start], y: matrix[start + 1]!, z: matrix[start + 2]! })
  return [column(0), column(4), column(8)]
}

/** -1 for a space that shows its content mirrored: turns in it look reversed. */
export function handedness(matrix: Mat4): 1 | -1 {
  const [x, y, z] = columnsOf(matrix)
  // This is the determinant of the three columns. Mirroring x alone gives (-1, 0, 0) · (1, 0, 0) =
  // -1; a collapsed space gives 0 and counts as not mirrored.
  return dot(x, cross(y, z)) < 0 ? -1 : 1
}

/** A turn by degrees about a direction of unit length. */
function axisTurnMat4({ x, y, z }: Vec3, degrees: number): Mat4 {
  const angle = (degrees * Math.PI) / 180
  const cos = Math.cos(angle)
  const sin = Math.sin(angle)
  // Listed by columns: 90 degrees about z makes the first column (0, 1, 0), so x turns to y.
  const rest = 1 - cos
  // prettier-ignore
  return [
    rest * x * x + cos, rest * x * y + sin * z, rest * x * z - sin * y, 0,
    rest * x * y - sin * z, rest * y * y + cos, rest * y * z + sin * x, 0,
    rest * x * z + sin * y, rest * y * z - sin * x, rest * z * z + cos, 0,
    0, 0, 0, 1,
  ]
}

/** The layer turned about a direction of the composition. */
export function turnedOrientation(dragged: GizmoDragLayer, worldAxis: Vec3, degrees: number): TransformEdit {
  const local = transformVector3(dragged.parentInverse, worldAxis)
  const length = Math.hypot(local.x, local.y, local.z)
  // A scaled parent changes the length, to 0.5 for one at 200 percent, while the turn needs a unit
  // axis.
  const axis = length > 0 ? { x: local.x / length, y: local.y / length, z: local.z / length } : worldAxis
  const turn = axisTurnMat4(axis, degrees * handedness(dragged.parent))
  // The turn stands on the left, so it happens after the present orientation and its axis stays
  // fixed in the parent's space.
  const value = mat4ToEulerXYZ(multiplyMat4(turn, dragged.orientation))
  return { id: dragged.layer.id, path: 'transform.orientation', value }
}
