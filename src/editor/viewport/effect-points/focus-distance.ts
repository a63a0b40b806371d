import { CAMERA_NEAR, unprojectToLayerPlane } from '../../../document/geometry/camera-projection.ts'
import { isLayerActiveAt, isLayerDrawn } from '../../../document/geometry/draw-rules.ts'
import { IDENTITY_MAT4, transformPoint3 } from '../../../document/geometry/matrix-math.ts'
import { layerContentBox } from '../../../document/layers/content-box.ts'
import { viewDepth } from '../../../document/layers/depth-of-field.ts'
import { layersInDrawOrder3D } from '../../../document/layers/hit-test.ts'
import { cameraLayerView, compCameraView, layerWorldMatrix } from '../../../document/layers/layer-matrices.ts'
import type { Composition, Project } from '../../../document/records/document-types.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import { isCameraLayer, isLayer3D, isPictureLayer } from '../../../document/records/three-d-switch.ts'
import { isConnectorOrHull } from '../../../document/records/value-predicates.ts'
import type { Vec2, Vec3 } from '../../../document/records/value-types.ts'

/** How far before the camera lies what is seen at a point of the composition; null when it can't be focused on. */
export function focusDistanceAt(
  comp: Composition,
  project: Project,
  camera: Layer,
  time: number,
  point: Vec2,
): number | null {
  const seen = isCameraLayer(camera) ? pointInSpace(comp, project, time, point) : null
  const distance = seen ? viewDepth(cameraLayerView(comp, camera, time), seen) : Number.NaN
  return Number.isFinite(distance) && distance >= CAMERA_NEAR ? distance : null
}

/** On the foremost 3D layer there, else on the plane of the composition. */
function pointInSpace(comp: Composition, project: Project, time: number, point: Vec2): Vec3 | null {
  const view = compCameraView(comp, time)
  for (const layer of layersInDrawOrder3D(comp, time)) {
    if (!canBeFocused(comp, layer, time)) continue
    const world = layerWorldMatrix(comp, layer, time, null, true)
    const place = unprojectToLayerPlane(world, view, point)
    const { center, size } = layerContentBox(layer, comp, project, time)
    const isHit = place && Math.abs(place.x - center.x) <= size.x / 2 && Math.abs(place.y - center.y) <= size.y / 2
    if (isHit) return transformPoint3(world, { ...place, z: 0 })
  }
  const onGround = unprojectToLayerPlane(IDENTITY_MAT4, view, point)
  return onGround && { ...onGround, z: 0 }
}

function canBeFocused(comp: Composition, layer: Layer, time: number): boolean {
  if (!isLayer3D(layer) || isConnectorOrHull(layer) || !isPictureLayer(layer)) return false
  return isLayerDrawn(layer, comp) && isLayerActiveAt(layer, time)
}
