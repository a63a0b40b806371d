import { type ProjectedPoint, projectViewPoint } from '../geometry/camera-projection.ts'
import { invertMat4, multiplyMat4, transformPoint3 } from '../geometry/matrix-math.ts'
import { vectorZ } from '../geometry/vectors.ts'
import type { Composition } from '../records/document-types.ts'
import type { CameraView, Mat4 } from '../records/geometry-types.ts'
import type { Layer } from '../records/layer-types.ts'
import { isLayer3D } from '../records/three-d-switch.ts'
import type { Vec2, Vec3, Vector } from '../records/value-types.ts'
import { activeCameraLayer } from './camera-settings.ts'
import { compCameraView } from './layer-matrices.ts'
import { parentWorldMatrixOf } from './layer-placement.ts'

/** The space that a layer's position lives in, as a camera sees it. */
export interface ViewFrame {
  toView: Mat4
  fromView: Mat4 | null
  camera: CameraView
  /** The layer is 2D: its points stay at z = 0. */
  planar: boolean
}

/**
 * Without a camera given, the composition's own shows the layer; then 2D layers and the camera that looks have no
 * frame.
 */
export function layerViewFrame(comp: Composition, layer: Layer, t: number, camera?: CameraView): ViewFrame | null {
  const planar = !isLayer3D(layer)
  if (!camera && (planar || activeCameraLayer(comp)?.id === layer.id)) return null
  const view = camera ?? compCameraView(comp, t)
  const toView = multiplyMat4(view.view, parentWorldMatrixOf(comp, layer, t))
  return { toView, fromView: invertMat4(toView), camera: view, planar }
}

export function planarPoint<Point extends Vector>(frame: ViewFrame, point: Point): Point | Vec2 {
  return frame.planar ? { x: point.x, y: point.y } : point
}

/** Where a position of the layer appears; null behind the camera. */
export function projectValuePoint(frame: ViewFrame, value: Vector): ProjectedPoint | null {
  return projectViewPoint(frame.camera, valueInView(frame, value))
}

export function valueInView(frame: ViewFrame, value: Vector): Vec3 {
  return transformPoint3(frame.toView, { x: value.x, y: value.y, z: vectorZ(value) })
}

/** The position that appears at a screen point: at the given depth, or for a 2D layer in its plane. */
export function unprojectToLayer(frame: ViewFrame, screen: Vec2, depth: number): Vec3 | null {
  const { fromView, camera, planar } = frame
  if (!fromView) return null
  const sight = { x: (screen.x - camera.centerX) / camera.zoom, y: (screen.y - camera.centerY) / camera.zoom }
  if (planar) return meetPlane(fromView, sight, camera.near)
  if (!(depth > camera.near) || !Number.isFinite(depth)) return null
  const point = transformPoint3(fromView, { x: sight.x * depth, y: sight.y * depth, z: depth })
  return Number.isFinite(point.x) && Number.isFinite(point.y) && Number.isFinite(point.z) ? point : null
}

function meetPlane(fromView: Mat4, sight: Vec2, near: number): Vec3 | null {
  const origin = transformPoint3(fromView, { x: 0, y: 0, z: 0 })
  const ahead = transformPoint3(fromView, { ...sight, z: 1 })
  const direction = { x: ahead.x - origin.x, y: ahead.y - origin.y, z: ahead.z - origin.z }
  if (!(Math.abs(direction.z) > 1e-12)) return null
  const depth = -origin.z / direction.z
  if (!(depth > near) || !Number.isFinite(depth)) return null
  return { x: origin.x + direction.x * depth, y: origin.y + direction.y * depth, z: 0 }
}

/** The position after it was dragged over the screen, at the depth that it had. */
export function offsetProjectedPoint(frame: ViewFrame, value: Vector, screenDelta: Vec2): Vec3 | null {
  const start = projectValuePoint(frame, value)
  if (!start) return null
  return unprojectToLayer(frame, { x: start.x + screenDelta.x, y: start.y + screenDelta.y }, start.depth)
}
