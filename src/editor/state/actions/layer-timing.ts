import type { Composition, Project } from '../../../document/records/document-types.ts'
import { changeDocument } from '../document-commit.ts'
import { getActiveComp } from '../document-lookups.ts'
import { movableLayers, type StackEntry, type StaggerOrder, staggerOrder } from '../layers/layer-selection.ts'
import { type LayerEdge, trimLayerEdge } from '../layers/layer-trimming.ts'
import { clampLayerToSource } from '../layers/source-range.ts'
import { shiftLayerTime } from '../properties/property-access.ts'
import { plainRecord } from '../working-copy.ts'

interface LayerTimingActions {
  trimLayers: (entries: readonly { id: string; target: number }[], edge: LayerEdge) => void
  trimLayersToTime: (layerIds: readonly string[], edge: LayerEdge, time: number) => void
  /** Offsets each layer, or one of its ends, by some frames more than the one before. */
  staggerLayers: (layerIds: readonly string[], mode: 'layers' | LayerEdge, order: StaggerOrder, frames: number) => void
}

function changeMovable(
  layerIds: readonly string[],
  change: (entries: StackEntry[], comp: Composition, project: Project) => void,
) {
  changeDocument((draft) => {
    const comp = getActiveComp(draft.project)
    if (comp) change(movableLayers(comp, layerIds), comp, plainRecord(draft.project))
  })
}

function trimLayers(entries: readonly { id: string; target: number }[], edge: LayerEdge): void {
  const targets = new Map(entries.map(({ id, target }) => [id, target]))
  changeMovable([...targets.keys()], (movable, { fps }, project) => {
    for (const { layer } of movable) trimLayerEdge(layer, project, edge, targets.get(layer.id)!, 1 / fps)
  })
}

function staggerLayers(layerIds: readonly string[], mode: 'layers' | LayerEdge, order: StaggerOrder, frames: number) {
  if (frames === 0) return
  changeMovable(layerIds, (movable, { fps }, project) => {
    const frame = 1 / fps
    staggerOrder(movable, order).forEach(({ layer }, position) => {
      const offset = position * frames * frame
      const { inPoint, outPoint } = layer
      if (mode === 'layers') return shiftLayerTime(layer, offset, fps)
      if (mode === 'in') layer.inPoint = Math.max(Math.min(0, inPoint), Math.min(outPoint - frame, inPoint + offset))
      else layer.outPoint = Math.max(inPoint + frame, outPoint + offset)
      clampLayerToSource(layer, project, frame)
    })
  })
}

export const layerTimingActions: LayerTimingActions = {
  trimLayers,
  trimLayersToTime: (layerIds, edge, time) =>
    trimLayers(
      layerIds.map((id) => ({ id, target: time })),
      edge,
    ),
  staggerLayers,
}
