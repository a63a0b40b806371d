import { applyAffine2D, invertAffine2D } from '../../../document/geometry/affine-2d.ts'
import { layerPlaneUnprojector } from '../../../document/geometry/camera-projection.ts'
import { compCameraView } from '../../../document/layers/layer-matrices.ts'
import { isAffineProjection } from '../../../document/layers/layer-planes.ts'
import { evaluateLayerRenderState } from '../../../document/layers/layer-render-state.ts'
import { traceAlphaContours } from '../../../document/paths/alpha-contours.ts'
import { contourArea } from '../../../document/paths/hole-contours.ts'
import { rebuildPath } from '../../../document/paths/path-model.ts'
import { splitPathIntoObjects } from '../../../document/paths/path-objects.ts'
import { fitBezierToPolyline } from '../../../document/paths/polyline-fitting.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import type { Affine2D } from '../../../document/records/geometry-types.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import type { Contour, PathValue, Vec2 } from '../../../document/records/value-types.ts'
import type { AlphaSnapshot } from '../../../preview/preview-protocol.ts'
import { layerPathMatrix } from '../../state/layers/layer-paths.ts'
import type { ProgressReporter } from './progress-task.ts'

const CLOSED: PathValue = { closed: true, vertices: [] }
/** Smaller objects are specks, as a share of the largest one's area. */
const SPECK = 0.002

/** The objects that a layer shows, as closed paths in the pixels that its masks have. */
export async function traceAlphaToPaths(
  { alpha, width, height, scale }: AlphaSnapshot,
  comp: Composition,
  layer: Layer,
  time: number,
  reporter: ProgressReporter,
): Promise<PathValue[]> {
  const traced = traceAlphaContours({ data: alpha, width, height }, { threshold: 0.5, minPoints: 12 })
  const toLayer = invertAffine2D(layerPathMatrix(comp, layer, time))
  if (traced.length === 0 || !toLayer) return []
  const inComp = traced.map((points) => points.map(({ x, y }) => ({ x: (x + 0.5) / scale, y: (y + 0.5) / scale })))
  const toPlane = planeMapper(comp, layer, time)
  const place = toPlane ?? ((point: Vec2) => applyAffine2D(toLayer, point))
  const unit = (toPlane && unitOnPlane(toPlane, inComp.flat())) ?? meanScale(toLayer)
  const pixel = unit / scale
  const options = { tolerance: 1.1 * pixel, cornerWindow: 4 * pixel, cornerAngle: 55 }
  const contours: Contour[] = []
  for (const [index, points] of inComp.entries()) {
    const placed = points.map(place).filter((point) => point !== null)
    const vertices = fitBezierToPolyline(placed, true, options)
    if (vertices.length >= 2) contours.push({ closed: true, vertices })
    await reporter.step((index + 1) / inComp.length)
  }
  return contours.length > 0 ? withoutSpecks(splitPathIntoObjects(rebuildPath(CLOSED, contours))) : []
}

/** For layers in space: from what the camera shows onto their plane. */
function planeMapper(comp: Composition, layer: Layer, time: number): ((point: Vec2) => Vec2 | null) | null {
  const { world, matrix } = evaluateLayerRenderState(comp, layer, time)
  if (!world) return null
  const camera = compCameraView(comp, time)
  const size = { x: Math.max(1, comp.width), y: Math.max(1, comp.height) }
  const isFlat = isAffineProjection(world, camera, matrix, { center: { x: 0, y: 0 }, size })
  return isFlat ? null : layerPlaneUnprojector(world, camera)
}

function meanScale([a, b, c, d]: Affine2D): number {
  return (Math.hypot(a, b) + Math.hypot(c, d)) / 2
}

/** How long a pixel of the composition is on the plane, in the middle of what was traced. */
function unitOnPlane(toPlane: (point: Vec2) => Vec2 | null, points: readonly Vec2[]): number | null {
  const x = points.reduce((sum, point) => sum + point.x, 0) / points.length
  const y = points.reduce((sum, point) => sum + point.y, 0) / points.length
  const [at, right, below] = [toPlane({ x, y }), toPlane({ x: x + 1, y }), toPlane({ x, y: y + 1 })]
  if (!at || !right || !below) return null
  const unit = (Math.hypot(right.x - at.x, right.y - at.y) + Math.hypot(below.x - at.x, below.y - at.y)) / 2
  return unit > 0 && Number.isFinite(unit) ? unit : null
}

function withoutSpecks(objects: readonly PathValue[]): PathValue[] {
  const areas = objects.map((object) => Math.abs(contourArea(object)))
  const least = SPECK * areas.reduce((largest, area) => Math.max(largest, area), 0)
  return objects.filter((_object, index) => objects.length === 1 || areas[index]! >= least)
}
