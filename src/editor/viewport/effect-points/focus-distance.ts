import { CAMERA_NEAR, unprojectToLayerPlane } from '../../../document/geometry/camera-projection.ts'
import { IDENTITY_MAT4, transformPoint3 } from '../../../document/geometry/matrix-math.ts'
import { viewDepth } from '../../../document/layers/depth-of-field.ts'
import { topmostLayerAt } from '../../../document/layers/hit-test.ts'
import { cameraLayerView, compCameraView, layerWorldMatrix } from '../../../document/layers/layer-matrices.ts'
import type { Composition, Project } from '../../../document/records/document-types.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import { isCameraLayer, isLayer3D } from '../../../document/records/three-d-switch.ts'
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
  const layer = topmostLayerAt(comp, project, point, time, isLayer3D)
  const world = layer ? layerWorldMatrix(comp, layer, time, null, true) : IDENTITY_MAT4
  const place = unprojectToLayerPlane(world, compCameraView(comp, time), point)
  return place && transformPoint3(world, { ...place, z: 0 })
}
