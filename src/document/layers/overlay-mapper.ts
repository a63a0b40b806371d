import { applyAffine2D, invertAffine2D } from '../geometry/affine-2d.ts'
import { layerPlaneUnprojector, projectLayerPoint } from '../geometry/camera-projection.ts'
import { multiplyMat4, transformPoint3 } from '../geometry/matrix-math.ts'
import { projectPolyline3D } from '../paths/projected-paths.ts'
import type { Composition } from '../records/document-types.ts'
import type { Affine2D, CameraView, Mat4 } from '../records/geometry-types.ts'
import type { Layer } from '../records/layer-types.ts'
import { isLayer3D } from '../records/three-d-switch.ts'
import { actsAsAdjustmentLayer, isConnectorOrHull } from '../records/value-predicates.ts'
import type { Vec2 } from '../records/value-types.ts'
import { compCameraView } from './layer-matrices.ts'
import { layerDisplayMatrix } from './layer-placement.ts'
import { type CenteredRect, isAffineProjection } from './layer-planes.ts'
import { placeLayer } from './layer-render-state.ts'

/** Takes points between a layer and the picture of its composition, where a camera may see the layer at an angle. */
export interface OverlayMapper {
  /** A camera sees the layer in perspective. */
  readonly projected: boolean
  /** Null behind the camera. */
  toComp(point: Vec2): Vec2 | null
  /** Null where the layer isn't seen, or is flattened to nothing. */
  toLocal(point: Vec2): Vec2 | null
  /** The visible parts of a line through the given points. */
  polyline(points: readonly Vec2[]): Vec2[][]
}

export function planarOverlayMapper(matrix: Affine2D): OverlayMapper {
  const inverse = invertAffine2D(matrix)
  return {
    projected: false,
    toComp: (point) => applyAffine2D(matrix, point),
    toLocal: (point) => inverse && applyAffine2D(inverse, point),
    polyline: (points) => (points.length > 0 ? [points.map((point) => applyAffine2D(matrix, point))] : []),
  }
}

export function projectedOverlayMapper(world: Mat4, camera: CameraView): OverlayMapper {
  const toView = multiplyMat4(camera.view, world)
  return {
    projected: true,
    toComp(point) {
      const projected = projectLayerPoint(world, camera, point)
      return projected && { x: projected.x, y: projected.y }
    },
    toLocal: layerPlaneUnprojector(world, camera),
    polyline(points) {
      const inView = points.map(({ x, y }) => transformPoint3(toView, { x, y, z: 0 }))
      return projectPolyline3D(camera, inView, false)
    },
  }
}

/** `matrix` is the layer's 2D matrix, `box` what of the layer has to be mapped exactly. */
export function layerOverlayMapper(
  comp: Composition,
  layer: Layer,
  t: number,
  matrix: Affine2D,
  box: CenteredRect = { center: { x: 0, y: 0 }, size: { x: Math.max(1, comp.width), y: Math.max(1, comp.height) } },
): OverlayMapper {
  if (!isLayer3D(layer)) return planarOverlayMapper(matrix)
  const placed = placeLayer(comp, layer, t)
  if (!placed.world) return planarOverlayMapper(matrix)
  const camera = compCameraView(comp, t)
  if (isAffineProjection(placed.world, camera, placed.matrix, box)) return planarOverlayMapper(matrix)
  return projectedOverlayMapper(placed.world, camera)
}

/** For what lies in the space in which the layer's effects have their points. */
export function overlayMapperForLayer(comp: Composition, layer: Layer, t: number): OverlayMapper {
  const matrix = layerDisplayMatrix(comp, layer, t)
  if (actsAsAdjustmentLayer(layer) || isConnectorOrHull(layer)) return planarOverlayMapper(matrix)
  return layerOverlayMapper(comp, layer, t, matrix)
}

/** How a point of the layer moves when it is dragged over the picture. */
export function localPointDelta(mapper: OverlayMapper, localPoint: Vec2, compDelta: Vec2): Vec2 | null {
  const start = mapper.toComp(localPoint)
  const end = start && mapper.toLocal({ x: start.x + compDelta.x, y: start.y + compDelta.y })
  return end && { x: end.x - localPoint.x, y: end.y - localPoint.y }
}
