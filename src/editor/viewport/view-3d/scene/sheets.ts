import type { Object3D } from 'three'
import { layerPlaneDepth, sortLayers3D } from '../../../../document/layers/draw-order-3d.ts'
import type { CameraView } from '../../../../document/records/geometry-types.ts'
import type { PlacedPolygon, Polygon } from '../../../../render/compositor/space-3d/space-partition.ts'
import type { LayerSurface } from './layer-surface.ts'
import { cutWhereCrossing } from './painting-order.ts'

/** As much of a layer as is drawn at once. */
interface SheetPart extends PlacedPolygon {
  drawing: Object3D
}

/** Layers that are drawn together, the lowest first. A sheet covers those before it, wherever its layers are in space. */
export interface Sheet {
  isFlat: boolean
  /** Whether depth has the layers cover each other, instead of their order. */
  isByDepth: boolean
  surfaces: readonly LayerSurface[]
  parts: readonly SheetPart[]
}

const isFlat = ({ seen }: LayerSurface) => seen.isFlat
const isDrawn = ({ mode }: LayerSurface) => mode !== null

function partsOf(surface: LayerSurface, cut: readonly Polygon[]): SheetPart[] {
  const { plane } = surface.polygon
  return surface.drawingsOf(cut).map((drawing, index) => ({ drawing, points: cut[index]!, plane }))
}

function stackedSheet(surfaces: readonly LayerSurface[]): Sheet {
  const parts = surfaces.filter(isDrawn).flatMap((surface) => partsOf(surface, [surface.polygon.points]))
  return { isFlat: surfaces.every(isFlat), isByDepth: false, surfaces, parts }
}

/** For a view from any side: the 2D layers are a picture on the composition's plane, and all others stand before it. */
export function sheetsInSpace(surfaces: readonly LayerSurface[]): Sheet[] {
  const inSpace = surfaces.filter((surface) => !isFlat(surface))
  return [stackedSheet(surfaces.filter(isFlat)), sheetByDepth(inSpace, cutsOf(inSpace))]
}

function cutsOf(surfaces: readonly LayerSurface[]): Polygon[][] {
  return cutWhereCrossing(surfaces.filter(isDrawn).map(({ polygon }) => polygon))
}

function sheetByDepth(surfaces: readonly LayerSurface[], cuts: readonly Polygon[][]): Sheet {
  const parts = surfaces.filter(isDrawn).flatMap((surface, index) => partsOf(surface, cuts[index]!))
  return { isFlat: false, isByDepth: true, surfaces, parts }
}

/** As the composition draws them: what isn't in space keeps its place in the stack. */
export function sheetsOfStack(surfaces: readonly LayerSurface[], camera: CameraView): Sheet[] {
  const runs: { kind: 'flat' | 'space' | 'pinned' | 'adjustment'; members: LayerSurface[] }[] = []
  for (const surface of surfaces) {
    const { layer, isPinned } = surface.seen
    const kind = layer.adjustment ? 'adjustment' : isFlat(surface) ? 'flat' : isPinned ? 'pinned' : 'space'
    if (runs.at(-1)?.kind === kind) runs.at(-1)!.members.push(surface)
    else runs.push({ kind, members: [surface] })
  }
  return runs.map(({ kind, members }) => {
    if (kind !== 'space') return stackedSheet(members)
    const cuts = cutsOf(members)
    if (cuts.some((parts) => parts.length > 1)) return sheetByDepth(members, cuts)
    const planeOf = ({ frame }: LayerSurface) => layerPlaneDepth(frame.world, camera, frame.center)
    return stackedSheet(sortLayers3D(members, () => false, planeOf))
  })
}
