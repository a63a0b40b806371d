import type { CameraView, Mat3, Mat4 } from '../records/geometry-types.ts'
import type { Vec2, Vec3 } from '../records/value-types.ts'
import { clipPolygon } from './clip-polygon.ts'
import {
  dot,
  IDENTITY_MAT4,
  invertMat4,
  multiplyMat4,
  rigidBasisOf,
  transformPoint3,
  transformVector3,
  translationMat4,
} from './matrix-math.ts'

/** The near-plane depth of perspective cameras. */
export const CAMERA_NEAR = 1

/** How far an orthographic camera is pushed back, so that its perspective vanishes. */
const ORTHOGRAPHIC_DISTANCE = 1e8

export interface ProjectedPoint extends Vec2 {
  depth: number
}

/** The camera's axes without scale and shear; where they are flat, those of the first usable fallback. */
export function viewMatrixFromWorld(world: Mat4, fallbacks: readonly Mat4[] = []): Mat4 {
  let basis = rigidBasisOf(world)
  for (let i = 0; !basis && i < fallbacks.length; i++) basis = rigidBasisOf(fallbacks[i]!)
  basis ??= rigidBasisOf(IDENTITY_MAT4)!
  const { x, y, z } = basis
  const location = { x: world[12], y: world[13], z: world[14] }
  // prettier-ignore
  return [
    x.x, y.x, z.x, 0,
    x.y, y.y, z.y, 0,
    x.z, y.z, z.z, 0,
    -dot(x, location), -dot(y, location), -dot(z, location), 1,
  ]
}

/** A 50 mm lens on film 36 mm wide. */
export function defaultCameraZoom(compWidth: number): number {
  return (50 * compWidth) / 36
}

/** Shows points of the composition plane where they lie. */
export function defaultCompCamera(width: number, height: number, zoom = defaultCameraZoom(width)): CameraView {
  return {
    view: translationMat4(-width / 2, -height / 2, zoom),
    zoom,
    centerX: width / 2,
    centerY: height / 2,
    near: CAMERA_NEAR,
  }
}

/** `scale` is the width, in composition units, that the picture shows. */
export function orthographicCamera(view: Mat4, scale: number, width: number, height: number): CameraView {
  return {
    view: multiplyMat4(translationMat4(0, 0, ORTHOGRAPHIC_DISTANCE), view),
    zoom: (ORTHOGRAPHIC_DISTANCE * width) / scale,
    centerX: width / 2,
    centerY: height / 2,
    near: ORTHOGRAPHIC_DISTANCE + 1,
    orthographic: { distance: ORTHOGRAPHIC_DISTANCE, scale },
  }
}

/** The view from where the camera stands, without the push-back of an orthographic one. */
export function cameraViewMatrix(camera: CameraView): Mat4 {
  if (!camera.orthographic) return camera.view
  return multiplyMat4(translationMat4(0, 0, -camera.orthographic.distance), camera.view)
}

/** Null at or behind the near plane. */
export function projectViewPoint(camera: CameraView, point: Vec3): ProjectedPoint | null {
  if (!(point.z > camera.near)) return null
  const factor = camera.zoom / point.z
  return { x: camera.centerX + factor * point.x, y: camera.centerY + factor * point.y, depth: point.z }
}

/** Points before the near plane, or clipped exactly to it, are seen as if they lay on it. */
export function projectViewPointClamped(camera: CameraView, point: Vec3): Vec2 {
  const factor = camera.zoom / Math.max(point.z, camera.near)
  return { x: camera.centerX + factor * point.x, y: camera.centerY + factor * point.y }
}

/** The view point behind a screen point, at the depth where one unit covers one pixel. */
export function unprojectAtZoom(camera: CameraView, screen: Vec2): Vec3 {
  const z = Math.max(camera.zoom, camera.near)
  const factor = z / camera.zoom
  return { x: (screen.x - camera.centerX) * factor, y: (screen.y - camera.centerY) * factor, z }
}

export function projectLayerPoint(world: Mat4, camera: CameraView, point: Vec2 | Vec3): ProjectedPoint | null {
  const inComp = transformPoint3(world, { x: point.x, y: point.y, z: 'z' in point ? point.z : 0 })
  return projectViewPoint(camera, transformPoint3(camera.view, inComp))
}

/** Where the line of sight through a screen point meets the layer's plane, in the layer's own coordinates. */
export function unprojectToLayerPlane(world: Mat4, camera: CameraView, screen: Vec2): Vec2 | null {
  return layerPlaneUnprojector(world, camera)(screen)
}

/** The same for many points of one layer. */
export function layerPlaneUnprojector(world: Mat4, camera: CameraView): (screen: Vec2) => Vec2 | null {
  const toLayer = invertMat4(multiplyMat4(camera.view, world))
  if (!toLayer) return () => null
  const { centerX, centerY, zoom, near } = camera
  return (screen) => {
    const sight = { x: (screen.x - centerX) / zoom, y: (screen.y - centerY) / zoom, z: 1 }
    const direction = transformVector3(toLayer, sight)
    if (Math.abs(direction.z) < 1e-12) return null
    const depth = -toLayer[14] / direction.z
    if (!(depth > near)) return null
    return { x: toLayer[12] + depth * direction.x, y: toLayer[13] + depth * direction.y }
  }
}

/** The size in the scene of one screen pixel at the near plane. */
export function nearPlanePixelSize(camera: CameraView): number {
  return camera.near / camera.zoom
}

/** Cuts away what lies before the near plane. A closed line stays one polygon, an open one may fall into several. */
export function clipToNearPlane(points: readonly Vec3[], near: number, closed = true): Vec3[][] {
  if (!closed) return clipOpenLine(points, near)
  // Rounding must leave no crossing before the plane.
  const polygon = clipPolygon(points, ({ z }) => z - near).map((point) => ({ ...point, z: Math.max(near, point.z) }))
  return polygon.length > 0 ? [polygon] : []
}

function clipOpenLine(points: readonly Vec3[], near: number): Vec3[][] {
  const runs: Vec3[][] = []
  let run: Vec3[] = []
  let previous: Vec3 | undefined
  for (const point of points) {
    const isInside = point.z >= near
    if (previous && isInside !== previous.z >= near) run.push(nearPlaneCrossing(previous, point, near))
    if (isInside) run.push(point)
    else if (run.length > 0) {
      runs.push(run)
      run = []
    }
    previous = point
  }
  runs.push(run)
  return runs.filter((each) => each.length >= 2)
}

export function nearPlaneCrossing(from: Vec3, to: Vec3, near: number): Vec3 {
  const fraction = (near - from.z) / (to.z - from.z)
  return { x: from.x + (to.x - from.x) * fraction, y: from.y + (to.y - from.y) * fraction, z: near }
}

/** From the layer's plane to the screen; its w is the depth divided by the camera's zoom. */
export function layerPlaneHomography(world: Mat4, camera: CameraView): Mat3 {
  const m = multiplyMat4(camera.view, world)
  const { zoom, centerX, centerY } = camera
  return [
    m[0] + (centerX * m[2]) / zoom,
    m[1] + (centerY * m[2]) / zoom,
    m[2] / zoom,
    m[4] + (centerX * m[6]) / zoom,
    m[5] + (centerY * m[6]) / zoom,
    m[6] / zoom,
    m[12] + (centerX * m[14]) / zoom,
    m[13] + (centerY * m[14]) / zoom,
    m[14] / zoom,
  ]
}
