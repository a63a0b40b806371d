import { isLayerActiveAt, isLayerDrawn } from '../../../document/geometry/draw-rules.ts'
import { drawnMatrix2D } from '../../../document/layers/layer-placement.ts'
import { layerOverlayMapper } from '../../../document/layers/overlay-mapper.ts'
import { countPathVertices } from '../../../document/paths/path-model.ts'
import { appendVertex } from '../../../document/paths/vertex-edits.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import { isLayerLockedInComp } from '../../../document/records/solo-and-lock.ts'
import { hasPicture } from '../../../document/records/three-d-switch.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import { findLayer, getActiveComp } from '../../state/document-lookups.ts'
import type { PropertyRowRef } from '../../state/editor-store-types.ts'
import { editorStore } from '../../state/editor-store.ts'
import { runInUndoBatch } from '../../state/undo-history.ts'
import { compPointToPath, type ResolvedPenTarget, resolvePenTarget } from '../drawing/pen-target.ts'
import { changePoints, presentTarget, SHAPE_PATH } from './path-writing.ts'
import type { VertexSelection } from './vertex-selection.ts'

function onlySelectedLayer(comp: Composition, selectedIds: readonly string[]): Layer | null {
  return selectedIds.length === 1 ? findLayer(comp, selectedIds[0]!) : null
}

/** The one selected layer, if a path that is begun now becomes a mask of it. */
export function layerToMask(comp: Composition, selectedIds: readonly string[], time: number): Layer | null {
  const layer = onlySelectedLayer(comp, selectedIds)
  if (!layer || !hasPicture(layer) || isLayerLockedInComp(layer, comp)) return null
  return isLayerDrawn(layer, comp) && isLayerActiveAt(layer, time) ? layer : null
}

function isOnLayer(comp: Composition, layer: Layer, time: number, point: Vec2): boolean {
  const mapper = layerOverlayMapper(comp, layer, time, drawnMatrix2D(comp, layer, time))
  return !mapper.projected || mapper.toLocal(point) !== null
}

/** An empty path: a mask of the selected layer, or a layer of its own. Null when that layer can't be masked now. */
function createPath(comp: Composition, point: Vec2): PropertyRowRef | null {
  const { selectedLayerIds, currentTime, addLayer, addMaskEffect } = editorStore.getState()
  const selected = onlySelectedLayer(comp, selectedLayerIds)
  if (!selected || !hasPicture(selected)) {
    const layerId = addLayer('shape', { shapeKind: 'path' })
    return layerId ? { layerId, path: SHAPE_PATH } : null
  }
  const layer = layerToMask(comp, selectedLayerIds, currentTime)
  const maskId = layer && isOnLayer(comp, layer, currentTime, point) && addMaskEffect(layer.id)
  return maskId ? { layerId: selected.id, path: `effects.${maskId}.path` } : null
}

/** Adds a corner to the contour that is being drawn; answers the path with it. */
export function addVertex(
  selection: VertexSelection,
  target: ResolvedPenTarget,
  local: Vec2,
): ResolvedPenTarget | null {
  changePoints(target, (path) => appendVertex(path, local))
  const extended = presentTarget(target)
  if (extended) selection.select(extended, [countPathVertices(extended.value) - 1])
  return extended
}

/** Begins a path at a point of the composition, and goes on drawing it. */
export function startPath(selection: VertexSelection, point: Vec2): ResolvedPenTarget | null {
  return runInUndoBatch(() => {
    const { project, setPenTarget, setPenDrawing } = editorStore.getState()
    const comp = getActiveComp(project)
    const place = comp && createPath(comp, point)
    if (!place) return null
    setPenTarget(place)
    setPenDrawing(true)
    const target = resolvePenTarget()
    const local = target && compPointToPath(target, point)
    return local ? addVertex(selection, target, local) : null
  })
}

/** Ends the drawing. An abandoned path goes unless it has a segment by now. */
export function finishDrawing(isAbandoned: boolean): void {
  const { setPenDrawing, setPenTarget, removeLayers, removeEffect } = editorStore.getState()
  const drawn = resolvePenTarget()
  setPenDrawing(false)
  if (drawn && isAbandoned && countPathVertices(drawn.value) < 2) {
    if (drawn.path === SHAPE_PATH) removeLayers([drawn.layer.id])
    else removeEffect(drawn.layer.id, drawn.path.split('.')[1]!)
    setPenTarget(null)
  } else if (!resolvePenTarget()) {
    setPenTarget(null)
  }
}

/** Whether a path is being drawn that has a segment, so that there is something to finish. */
export function hasDrawnSegment(): boolean {
  const drawn = editorStore.getState().penDrawing ? resolvePenTarget() : null
  return drawn !== null && countPathVertices(drawn.value) >= 2
}
