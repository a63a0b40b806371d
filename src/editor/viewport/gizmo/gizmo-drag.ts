import {
  cross,
  dot,
  IDENTITY_MAT4,
  invertMat4,
  mat4ToEulerXYZ,
  multiplyMat4,
  plus,
  scaled,
  transformVector3,
} from '../../../document/geometry/matrix-math.ts'
import { axisDragDistance, rotationSweepFrame } from '../../../document/layers/gizmo-drag.ts'
import { type GizmoFrame, gizmoOriginPoint, UNIT_AXES, unitVector } from '../../../document/layers/gizmo-frame.ts'
import { scaleHandleOffset } from '../../../document/layers/gizmo-handles.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import type { Mat4 } from '../../../document/records/geometry-types.ts'
import { withoutCarried } from '../../../document/records/layer-lookup.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import { isCameraLayer } from '../../../document/records/three-d-switch.ts'
import type { Vec2, Vec3 } from '../../../document/records/value-types.ts'
import { captureDraggedLayer, columnsOf, type GizmoDragLayer, handedness, turnedOrientation } from './dragged-layer.ts'
import {
  constrainedAxes,
  type GizmoConstraint,
  type GizmoDrag,
  type GizmoDragFeedback,
  type GizmoOperation,
  isAxisConstraint,
  planeNormalAxis,
  type TransformEdit,
} from './gizmo-types.ts'

/** Screen pixels: of the ball that a free turn rolls, and how near to the pivot a turn has no direction. */
const BALL_RADIUS = 76
const DEAD_RADIUS = 4
/** So many screen pixels double the scale. */
const DOUBLING_DISTANCE = 100
const SNAP = { move: 10, rotate: 15, scale: 0.1 }

export interface GizmoDragOptions {
  comp: Composition
  layers: readonly Layer[]
  time: number
  /** The handles' axes must be of unit length: give the frame an orientation. */
  frame: GizmoFrame
  operation: GizmoOperation
  constraint: GizmoConstraint
  /** Where the drag begins, in the viewport's units. */
  start: Vec2
  /** Screen pixels per unit. */
  scale: number
  /** Whether an axis stands for the plane on it. */
  planeLock?: boolean
  /** What turns and radial scales go round; the gizmo's origin unless given. */
  pivot?: Vec2
  /** Scale by the distance from the pivot. */
  radialScale?: boolean
}

/** How one operation answers the pointer. */
interface Movement {
  factor: number
  snap: boolean
  typed: number | undefined
}
type Apply = (pointer: Vec2, movement: Movement) => TransformEdit[]

interface Setup extends GizmoDragOptions {
  pivot: Vec2
  viewToWorld: Mat4
  /** Of the operation, in view space. */
  axes: readonly [Vec3, Vec3, Vec3]
  dragged: readonly GizmoDragLayer[]
  noteRotation: (degrees: number) => void
}

/** Those of the layers that a drag changes itself. Cameras have no size. */
export function changedLayers(comp: Composition, layers: readonly Layer[], operation: GizmoOperation): Layer[] {
  return withoutCarried(comp, operation === 'scale' ? layers.filter((layer) => !isCameraLayer(layer)) : layers)
}

/** A drag of one of the gizmo's handles; null when the handle can't be dragged from there. */
export function createGizmoDrag(options: GizmoDragOptions): GizmoDrag | null {
  const { comp, time, frame, operation, start, planeLock = false, radialScale = false } = options
  const isPlane = planeLock && operation !== 'rotate' && isAxisConstraint(options.constraint)
  const constraint = isPlane ? ((options.constraint + 4) as GizmoConstraint) : options.constraint
  const pivot = options.pivot ?? gizmoOriginPoint(frame)
  const axisSet = { move: frame.moveAxes, rotate: frame.rotationAxes, scale: frame.scaleAxes }[operation]
  let feedback: GizmoDragFeedback = {
    operation,
    constraint,
    frame,
    start,
    pointer: start,
    rotationDegrees: 0,
    pivot,
    radial: operation === 'scale' && radialScale,
  }
  const setup: Setup = {
    ...options,
    constraint,
    pivot,
    viewToWorld: invertMat4(frame.camera.view) ?? IDENTITY_MAT4,
    axes: [
      unitVector(axisSet[0], UNIT_AXES[0]),
      unitVector(axisSet[1], UNIT_AXES[1]),
      unitVector(axisSet[2], UNIT_AXES[2]),
    ],
    dragged: changedLayers(comp, options.layers, operation).map((layer) => captureDraggedLayer(comp, layer, time)),
    noteRotation: (rotationDegrees) => (feedback = { ...feedback, rotationDegrees }),
  }
  const apply = MAKERS[operation](setup)
  if (!apply) return null
  return {
    get feedback() {
      return feedback
    },
    editsAt(pointer, fine, snap = false, typed) {
      if (typed !== undefined && !Number.isFinite(typed)) return []
      feedback = { ...feedback, pointer }
      const hasTyped = typed !== undefined
      return apply(pointer, { factor: fine && !hasTyped ? 0.1 : 1, snap: snap && !hasTyped, typed })
    },
    startEdits: () => setup.dragged.flatMap(({ startEdits }) => startEdits),
  }
}

/** Drags that several layers make each in its own frame, as one. */
export function combineGizmoDrags(drags: readonly GizmoDrag[], frame: GizmoFrame, showsAllFrames: boolean): GizmoDrag {
  const guideFrames = showsAllFrames ? drags.map(({ feedback }) => feedback.frame) : undefined
  return {
    get feedback() {
      return { ...drags[0]!.feedback, frame, ...(guideFrames && { guideFrames }) }
    },
    editsAt: (...input) => drags.flatMap((drag) => drag.editsAt(...input)),
    startEdits: () => drags.flatMap((drag) => drag.startEdits()),
  }
}

const MAKERS: Readonly<Record<GizmoOperation, (setup: Setup) => Apply | null>> = {
  move: makeMove,
  rotate: (setup) => (setup.constraint === 7 ? makeFreeTurn(setup) : makeSweep(setup)),
  scale: makeScale,
}

const toStep = (value: number, step: number) => step * Math.round(value / step)

/** Where the line of sight through a screen point meets the plane through the gizmo; null beside and behind it. */
function planeHit({ camera, originView }: GizmoFrame, normal: Vec3, point: Vec2): Vec3 | null {
  const sight = { x: (point.x - camera.centerX) / camera.zoom, y: (point.y - camera.centerY) / camera.zoom, z: 1 }
  const slope = dot(normal, sight)
  if (Math.abs(slope) < 1e-8) return null
  const depth = dot(normal, originView) / slope
  return depth > camera.near ? scaled(sight, depth) : null
}

function makeMove({ frame, constraint, start, scale, axes, viewToWorld, dragged }: Setup): Apply | null {
  const normalAxis = planeNormalAxis(constraint)
  const normal = constraint === 3 ? UNIT_AXES[2] : normalAxis === null ? null : axes[normalAxis]
  const from = normal && planeHit(frame, normal, start)
  if (normal && !from) return null
  /** What a drag in a plane goes along in steps, which keeps it in that plane. */
  const steps = constraint === 3 ? UNIT_AXES : constrainedAxes(constraint).map((axis) => axes[axis])

  function displacement(pointer: Vec2, { factor, snap, typed }: Movement): Vec3 | null {
    if (typed !== undefined) {
      const along = constraint === 3 ? [UNIT_AXES[0]] : constrainedAxes(constraint).map((axis) => axes[axis])
      return scaled(along.reduce(plus), typed)
    }
    if (isAxisConstraint(constraint)) {
      const distance = axisDragDistance(frame, constraint, start, pointer, scale) * factor
      return scaled(axes[constraint], snap ? toStep(distance, SNAP.move) : distance)
    }
    const to = normal && planeHit(frame, normal, pointer)
    if (!to || !from) return null
    const way = scaled(plus(to, scaled(from, -1)), factor)
    return snap ? steps.map((axis) => scaled(axis, toStep(dot(axis, way), SNAP.move))).reduce(plus) : way
  }

  return (pointer, movement) => {
    const way = displacement(pointer, movement)
    if (!way) return []
    const inWorld = transformVector3(viewToWorld, way)
    return dragged.map(({ layer, isFlat, position, parentInverse }) => {
      const { x, y, z } = plus(position, transformVector3(parentInverse, inWorld))
      return { id: layer.id, path: 'transform.position', value: isFlat ? { x, y } : { x, y, z } }
    })
  }
}

function makeSweep({ frame, constraint, start, scale, axes, pivot, viewToWorld, dragged, noteRotation }: Setup): Apply {
  const angleOf = ({ x, y }: Vec2) =>
    Math.hypot(x - pivot.x, y - pivot.y) * scale >= DEAD_RADIUS ? Math.atan2(y - pivot.y, x - pivot.x) : null
  const axis = isAxisConstraint(constraint) ? constraint : null
  const sign = axis === null ? 1 : rotationSweepFrame(frame, axis).sign
  const worldAxis = unitVector(transformVector3(viewToWorld, axis === null ? UNIT_AXES[2] : axes[axis]), UNIT_AXES[2])
  // A flat layer turns about the composition's z, which may point the other way.
  const flatSign = worldAxis.z < 0 ? -1 : 1
  let last = angleOf(start)
  let swept = 0

  return (pointer, { factor, snap, typed }) => {
    const angle = angleOf(pointer)
    if (angle !== null && last !== null) swept += Math.atan2(Math.sin(angle - last), Math.cos(angle - last))
    last = angle
    const turned = typed ?? ((swept * 180) / Math.PI) * sign * factor
    const degrees = snap ? toStep(turned, SNAP.rotate) : turned
    noteRotation(degrees)
    return dragged.flatMap((each) => {
      if (!each.isFlat) return turnedOrientation(each, worldAxis, degrees)
      const value = each.rotation + degrees * flatSign * handedness(each.parent)
      return constraint === 3 || constraint === 2
        ? { id: each.layer.id, path: 'transform.rotation' as const, value }
        : []
    })
  }
}

/** A point on the screen as one on a ball round the pivot, whose rim goes on as a sheet. */
function ballPoint(pivot: Vec2, radius: number, point: Vec2): Vec3 {
  const x = (point.x - pivot.x) / radius
  const y = (point.y - pivot.y) / radius
  const squared = x * x + y * y
  const z = squared <= 0.5 ? Math.sqrt(1 - squared) : 0.5 / Math.sqrt(squared)
  return unitVector({ x, y, z: -z }, UNIT_AXES[2])
}

/** Measured from the start each time, so that it never drifts. */
function makeFreeTurn({ start, scale, pivot, viewToWorld, dragged }: Setup): Apply {
  const from = ballPoint(pivot, BALL_RADIUS / scale, start)
  return (pointer, { factor }) => {
    const to = ballPoint(pivot, BALL_RADIUS / scale, pointer)
    const across = cross(from, to)
    const degrees = (Math.atan2(Math.hypot(across.x, across.y, across.z), dot(from, to)) * 180) / Math.PI
    const axis = unitVector(transformVector3(viewToWorld, unitVector(across, UNIT_AXES[0])), UNIT_AXES[0])
    return dragged.flatMap((each) => (each.isFlat ? [] : turnedOrientation(each, axis, degrees * factor)))
  }
}

function makeScale(setup: Setup): Apply | null {
  const { frame, constraint, start, scale, axes, pivot, radialScale, viewToWorld, dragged } = setup
  const handle = isAxisConstraint(constraint) && !radialScale ? scaleHandleOffset(frame, constraint, scale) : undefined
  if (handle === null) return null
  const startDistance = Math.hypot(start.x - pivot.x, start.y - pivot.y)

  function growth({ x, y }: Vec2): number {
    if (radialScale) return startDistance > 0.001 ? Math.hypot(x - pivot.x, y - pivot.y) / startDistance - 1 : 0
    if (!handle) return ((x - start.x - (y - start.y)) * scale) / DOUBLING_DISTANCE
    return ((x - start.x) * handle.x + (y - start.y) * handle.y) / (handle.x * handle.x + handle.y * handle.y)
  }

  const worldAxes = constrainedAxes(constraint).map((axis) =>
    unitVector(transformVector3(viewToWorld, axes[axis]), UNIT_AXES[axis]),
  )
  return (pointer, { factor, snap, typed }) => {
    const grown = typed ?? 1 + growth(pointer) * factor
    const by = snap ? Math.round(grown / SNAP.scale) * SNAP.scale : grown
    if (!Number.isFinite(by)) return []
    if (constraint === 3) return dragged.map((each) => scaleEdit(each, scaled(each.scale, by)))
    const stretch = stretchAlong(worldAxes, by)
    return dragged.flatMap((each) => stretchLayer(each, stretch))
  }
}

function scaleEdit({ layer, isFlat }: GizmoDragLayer, { x, y, z }: Vec3): TransformEdit {
  return { id: layer.id, path: 'transform.scale', value: isFlat ? { x, y } : { x, y, z } }
}

/** Scales along some directions, and leaves what is across them. */
function stretchAlong(directions: readonly Vec3[], by: number): Mat4 {
  const stretch = [...IDENTITY_MAT4]
  for (const direction of directions) {
    const parts = [direction.x, direction.y, direction.z]
    for (const [column, a] of parts.entries()) {
      for (const [row, b] of parts.entries()) stretch[column * 4 + row]! += (by - 1) * a * b
    }
  }
  return stretch as unknown as Mat4
}

/** The stretched layer has other axes, so a layer in space turns as well. Sides that were mirrored stay so. */
function stretchLayer(each: GizmoDragLayer, stretch: Mat4): TransformEdit[] {
  const inParent = multiplyMat4(each.parentInverse, multiplyMat4(stretch, multiplyMat4(each.parent, each.linear)))
  const before = columnsOf(each.linear)
  const scalesBefore = [each.scale.x, each.scale.y, each.scale.z]
  const columns = columnsOf(inParent)
  const sides = columns.map((column, index) => {
    const isMirrored = scalesBefore[index]! < 0 !== dot(column, before[index]!) < 0
    return Math.hypot(column.x, column.y, column.z) * (isMirrored ? -1 : 1)
  }) as [number, number, number]
  // What remains is a turn, which mirrors nothing.
  if (!each.isFlat && sides[0] * sides[1] * sides[2] * handedness(inParent) < 0) sides[0] = -sides[0]
  if (!sides.every(Number.isFinite)) return []
  const edit = scaleEdit(each, scaled({ x: sides[0], y: sides[1], z: sides[2] }, 100))
  if (each.isFlat) return [edit]
  const [x, y, z] = columns.map((column, index) =>
    sides[index] === 0 ? UNIT_AXES[index as 0 | 1 | 2] : scaled(column, 1 / sides[index]!),
  ) as [Vec3, Vec3, Vec3]
  const rotation: Mat4 = [x.x, x.y, x.z, 0, y.x, y.y, y.z, 0, z.x, z.y, z.z, 0, 0, 0, 0, 1]
  const value = mat4ToEulerXYZ(multiplyMat4(rotation, each.ownTurnsInverse))
  return [edit, { id: each.layer.id, path: 'transform.orientation', value }]
}
