import { withFrameMemory } from '../evaluation/frame-memory.ts'
import { applyAffine2D, invertAffine2D } from '../geometry/affine-2d.ts'
import { isLayerActiveAt, isLayerDrawn } from '../geometry/draw-rules.ts'
import { distanceToSegment } from '../paths/flatten.ts'
import { listContours } from '../paths/path-model.ts'
import { toRegionRing } from '../paths/regions.ts'
import { pointInRing } from '../paths/rings.ts'
import type { Composition } from '../records/document-types.ts'
import type { Layer, ShapeProps } from '../records/layer-types.ts'
import { isLayerLockedInComp } from '../records/solo-and-lock.ts'
import { isCameraLayer, isLayer3D } from '../records/three-d-switch.ts'
import type { Vec2 } from '../records/value-types.ts'
import { layerContentBox, layerContentCenter, linkedStrokeWidth, type MediaSources } from './content-box.ts'
import { depthSortedStates, type PlacedLayer } from './draw-order-3d.ts'
import { layerPlaneProjection } from './layer-bounds.ts'
import { compCameraView, layerWorldMatrix } from './layer-matrices.ts'
import { linkedOutline } from './layer-outlines.ts'
import { layerMatrix2D } from './layer-placement.ts'

/** The layers from the top down, as depth has the drawn ones of them cover each other. */
export function layersInDrawOrder3D(comp: Composition, t: number): readonly Layer[] {
  if (!comp.layers.some(isLayer3D)) return comp.layers
  return withFrameMemory(() => {
    const drawn = comp.layers.filter(
      (layer) =>
        layer.type !== 'audio' &&
        !isCameraLayer(layer) &&
        layer.visible &&
        isLayerActiveAt(layer, t) &&
        isLayerDrawn(layer, comp),
    )
    const fromBottom = drawn.toReversed().map((layer): PlacedLayer => {
      const world = isLayer3D(layer) ? layerWorldMatrix(comp, layer, t, new Set([layer.id]), true) : undefined
      return { layer, isMatteSource: false, ...(world && { world }) }
    })
    const sorted = depthSortedStates(
      fromBottom,
      () => compCameraView(comp, t),
      ({ layer }) => layerContentCenter(layer, t, comp),
    )
    if (sorted === fromBottom) return comp.layers
    const places = new Set(drawn)
    let next = sorted.length
    return comp.layers.map((layer) => (places.has(layer) ? sorted[--next]!.layer : layer))
  })
}

/** The topmost layer at a point of the composition that can be picked, of the allowed ones when these are given. */
export function hitTestLayers(
  comp: Composition,
  project: MediaSources,
  point: Vec2,
  t: number,
  allowedIds?: ReadonlySet<string> | readonly string[],
): Layer | null {
  const allowed = allowedIds && new Set(allowedIds)
  return withFrameMemory(() => {
    const hit = layersInDrawOrder3D(comp, t).find(
      (layer) =>
        (!allowed || allowed.has(layer.id)) &&
        !isCameraLayer(layer) &&
        isLayerActiveAt(layer, t) &&
        isLayerDrawn(layer, comp) &&
        !isLayerLockedInComp(layer, comp) &&
        containsPoint(comp, project, layer, point, t),
    )
    return hit ?? null
  })
}

function containsPoint(comp: Composition, project: MediaSources, layer: Layer, point: Vec2, t: number): boolean {
  const { props } = layer
  if (props.type === 'connector' || props.type === 'convexHull') {
    return isOnLinkedOutline(comp, layer, props.shape, point, t)
  }
  const box = layerContentBox(layer, comp, project, t)
  const matrix = layerMatrix2D(comp, layer, t)
  const projection = layerPlaneProjection(comp, layer, t, matrix, box)
  const inverse = projection ? null : invertAffine2D(matrix)
  const local = projection ? projection.plane.toLocal(point) : inverse && applyAffine2D(inverse, point)
  if (!local) return false
  const { center, size } = box
  return Math.abs(local.x - center.x) <= size.x / 2 && Math.abs(local.y - center.y) <= size.y / 2
}

/** How far from a thin line a click still means it, in composition pixels. */
const LINE_MARGIN = 4

/** A hull is hit within its corners, too; a connector only along its lines. */
function isOnLinkedOutline(comp: Composition, layer: Layer, shape: ShapeProps, point: Vec2, t: number): boolean {
  const path = linkedOutline(comp, layer, t)
  if (!path) return false
  const lines = listContours(path)
  const reach = Math.max(1, linkedStrokeWidth(comp, layer, shape, t) / 2) + LINE_MARGIN
  return lines.some(({ closed, vertices }) => {
    const corners = vertices.map(({ p }) => p)
    if (layer.type === 'convexHull' && pointInRing(point, toRegionRing(corners))) return true
    return corners.some((from, i) => {
      const to = corners[i + 1] ?? (closed ? corners[0] : undefined)
      return to !== undefined && distanceToSegment(point.x, point.y, from.x, from.y, to.x, to.y) <= reach
    })
  })
}
