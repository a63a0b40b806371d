import { isLayerActiveAt } from '../../../document/geometry/draw-rules.ts'
import { IDENTITY_MAT4 } from '../../../document/geometry/matrix-math.ts'
import { layerContentBox, type MediaSources } from '../../../document/layers/content-box.ts'
import { layerWorldMatrix } from '../../../document/layers/layer-matrices.ts'
import type { CenteredRect } from '../../../document/layers/layer-planes.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import type { Mat4 } from '../../../document/records/geometry-types.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import { isLayerLockedInComp, isSoloMuted } from '../../../document/records/solo-and-lock.ts'
import { isCameraLayer, isLayer3D, isPictureLayer } from '../../../document/records/three-d-switch.ts'
import { isConnectorOrHull } from '../../../document/records/value-predicates.ts'
import { findLayer } from '../../state/document-lookups.ts'

export type SurfaceMode = 'textured' | 'solid' | 'wireframe'

export interface View3DDisplay {
  /** The grid, and cameras that aren't selected. */
  overlays: boolean
  mode: SurfaceMode
  showCompAnd2DLayers: boolean
}

export function isKindShown(layer: Layer, { showCompAnd2DLayers }: View3DDisplay): boolean {
  return (showCompAnd2DLayers && isPictureLayer(layer)) || isLayer3D(layer)
}

export function isShownIn3DView(comp: Composition, layer: Layer, time: number, display: View3DDisplay): boolean {
  if (!isKindShown(layer, display) || !layer.visible || !isLayerActiveAt(layer, time)) return false
  return isCameraLayer(layer) || !isSoloMuted(layer, comp.layers)
}

/** The layers that drags and keys may change, in the order of the ids. */
export function transformableLayers3D(comp: Composition, layerIds: readonly string[], display: View3DDisplay): Layer[] {
  return layerIds
    .flatMap((id) => findLayer(comp, id) ?? [])
    .filter((layer) => isKindShown(layer, display) && !isConnectorOrHull(layer) && !isLayerLockedInComp(layer, comp))
}

/** A layer's content rectangle in its own pixels, and the matrix from there into the composition. */
export interface SurfaceFrame extends CenteredRect {
  world: Mat4
}

/** Null for a layer without extent or place. */
export function layerSurfaceFrame(
  project: MediaSources,
  comp: Composition,
  layer: Layer,
  time: number,
): SurfaceFrame | null {
  const { center, size } = layerContentBox(layer, comp, project, time)
  if (!(size.x > 0 && size.y > 0 && Number.isFinite(size.x + size.y))) return null
  const world = isConnectorOrHull(layer) ? IDENTITY_MAT4 : layerWorldMatrix(comp, layer, time, null, true)
  return world.every(Number.isFinite) ? { world, center, size } : null
}
