import { projectViewPointClamped } from '../geometry/camera-projection.ts'
import {
  dot,
  eulerXYZToMat4,
  multiplyMat4,
  rotationXMat4,
  rotationYMat4,
  transformPoint3,
  transformToMat4,
  transformVector3,
} from '../geometry/matrix-math.ts'
import { withZ } from '../geometry/vectors.ts'
import type { Composition } from '../records/document-types.ts'
import type { CameraView, Mat4 } from '../records/geometry-types.ts'
import type { Layer } from '../records/layer-types.ts'
import { isConnectorOrHull } from '../records/value-predicates.ts'
import type { Vec2, Vec3 } from '../records/value-types.ts'
import { layerWorldMatrix } from './layer-matrices.ts'
import { readTransform } from './transform-values.ts'
import { layerViewFrame, type ViewFrame } from './view-frames.ts'

export const GIZMO_AXIS_NAMES = ['x', 'y', 'z'] as const

export type AxisTriple<T> = readonly [x: T, y: T, z: T]

const ORIGIN: Vec3 = { x: 0, y: 0, z: 0 }
const X: Readonly<Vec3> = { x: 1, y: 0, z: 0 }
const Y: Readonly<Vec3> = { x: 0, y: 1, z: 0 }
const Z: Readonly<Vec3> = { x: 0, y: 0, z: 1 }
export const UNIT_AXES: AxisTriple<Readonly<Vec3>> = [X, Y, Z]

/** Absent, each handle follows the space that it changes. */
export type GizmoOrientation = 'local' | 'view' | 'global'

/** Where the gizmo of a layer stands and how its handles are turned, in view space. */
export interface GizmoFrame {
  camera: CameraView
  space: ViewFrame
  /** The layer's anchor. */
  originView: Vec3
  /** As long as one unit of the position. */
  moveAxes: AxisTriple<Vec3>
  rotationAxes: AxisTriple<Vec3>
  scaleAxes: AxisTriple<Vec3>
}

export function unitVector(vector: Vec3, fallback: Readonly<Vec3>): Vec3 {
  const length = Math.hypot(vector.x, vector.y, vector.z)
  if (!(length > 1e-12) || !Number.isFinite(length)) return { ...fallback }
  return { x: vector.x / length, y: vector.y / length, z: vector.z / length }
}

/** The layer's own rotations with their modifiers. */
function turnsOf(comp: Composition, layer: Layer, t: number) {
  const { orientation, xRotation, yRotation } = layer.transform
  return {
    orientation: orientation ? readTransform(comp, layer, orientation, 'orientation', t, true) : { x: 0, y: 0, z: 0 },
    xRotation: xRotation ? readTransform(comp, layer, xRotation, 'xRotation', t, true) : 0,
    yRotation: yRotation ? readTransform(comp, layer, yRotation, 'yRotation', t, true) : 0,
  }
}

/** Null for layers that the camera doesn't see in space, or whose anchor lies behind it. */
export function gizmoFrame3D(
  comp: Composition,
  layer: Layer,
  t: number,
  camera?: CameraView,
  orientation?: GizmoOrientation,
): GizmoFrame | null {
  const space = isConnectorOrHull(layer) ? null : layerViewFrame(comp, layer, t, camera)
  if (!space) return null
  const anchor = readTransform(comp, layer, layer.transform.anchor, 'anchor', t, true)
  const { view, near } = space.camera
  const toView = multiplyMat4(view, layerWorldMatrix(comp, layer, t, null, true))
  const originView = transformPoint3(toView, withZ(anchor, 0))
  if (!Number.isFinite(originView.x + originView.y) || !(originView.z > near)) return null
  const axes = ownAxes(space, toView, turnsOf(comp, layer, t))
  return { camera: space.camera, space, originView, ...(orientation ? sharedAxes(axes, view, orientation) : axes) }
}

type GizmoAxes = Pick<GizmoFrame, 'moveAxes' | 'rotationAxes' | 'scaleAxes'>

/** Each ring turns about its axis after the rotations that come before it. */
function ownAxes({ toView: parentToView }: ViewFrame, toView: Mat4, turns: ReturnType<typeof turnsOf>): GizmoAxes {
  const moveAxes = mapAxes((axis) => transformVector3(parentToView, axis))
  const oriented = multiplyMat4(parentToView, eulerXYZToMat4(turns.orientation))
  const turnedX = multiplyMat4(oriented, rotationXMat4(turns.xRotation))
  const turnedY = multiplyMat4(turnedX, rotationYMat4(turns.yRotation))
  const before = [oriented, turnedX, turnedY] as const
  return {
    moveAxes,
    rotationAxes: mapAxes((axis, i) => unitVector(transformVector3(before[i], axis), axis)),
    scaleAxes: mapAxes((axis, i) => unitVector(transformVector3(toView, axis), unitVector(moveAxes[i], axis))),
  }
}

export function mapAxes<T>(make: (axis: Readonly<Vec3>, index: 0 | 1 | 2) => T): AxisTriple<T> {
  return [make(X, 0), make(Y, 1), make(Z, 2)]
}

/** All handles along the same three directions, with the second up and the third towards the viewer. */
function sharedAxes({ scaleAxes }: GizmoAxes, view: Mat4, orientation: GizmoOrientation): GizmoAxes {
  const base = mapAxes((axis, i) => {
    if (orientation === 'view') return axis
    return orientation === 'global' ? unitVector(transformVector3(view, axis), axis) : scaleAxes[i]
  })
  const axes = mapAxes((_, i) => (i === 0 ? base[0] : { x: -base[i].x, y: -base[i].y, z: -base[i].z }))
  return { moveAxes: axes, rotationAxes: axes, scaleAxes: axes }
}

/**
 * The frames of several layers stand together, in the middle of their anchors. Cameras that differ from layer to layer
 * must only stand elsewhere.
 */
export function gizmoFrames(
  comp: Composition,
  layers: readonly Layer[],
  t: number,
  cameraOf?: (layer: Layer) => CameraView,
  orientation?: GizmoOrientation,
): { layer: Layer; frame: GizmoFrame }[] {
  const found = layers.flatMap((layer) => {
    const frame = gizmoFrame3D(comp, layer, t, cameraOf?.(layer), orientation)
    return frame ? [{ layer, frame }] : []
  })
  if (found.length < 2) return found
  const sum = { x: 0, y: 0, z: 0 }
  for (const { frame } of found) {
    sum.x += frame.originView.x
    sum.y += frame.originView.y
    sum.z += frame.originView.z
  }
  const originView = { x: sum.x / found.length, y: sum.y / found.length, z: sum.z / found.length }
  return found.map(({ layer, frame }) => ({ layer, frame: { ...frame, originView } }))
}

/** The one gizmo that several layers share. */
export function sharedGizmoFrame(...selection: Parameters<typeof gizmoFrames>): GizmoFrame | null {
  return gizmoFrames(...selection).at(-1)?.frame ?? null
}

export function gizmoOriginPoint({ camera, originView }: GizmoFrame): Vec2 {
  return projectViewPointClamped(camera, originView)
}

/** -1 when the layer shows its back to the camera, so that a drag turns it the other way. */
export function cameraFacingSign(comp: Composition, layer: Layer, t: number): 1 | -1 {
  const frame = gizmoFrame3D(comp, layer, t)
  return frame && dot(frame.rotationAxes[2], frame.originView) < 0 ? -1 : 1
}

/** The layer's turns and scale, without its place. */
export function layerRotationScaleMat4(comp: Composition, layer: Layer, t: number): Mat4 {
  const { scale, rotation } = layer.transform
  return transformToMat4({
    position: ORIGIN,
    anchor: ORIGIN,
    scale: withZ(readTransform(comp, layer, scale, 'scale', t, true), 100),
    ...turnsOf(comp, layer, t),
    zRotation: readTransform(comp, layer, rotation, 'rotation', t, true),
  })
}
