import type { Composition } from '../../../document/records/document-types.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import type { EditorStoreState } from '../editor-store-types.ts'
import { keepOnly, leaveLostPath } from '../selection-cleanup.ts'
import { plainRecord } from '../working-copy.ts'
import { forgetRemovedLayers } from './layer-references.ts'
import { unparentChildrenOf } from './parenting.ts'

/** Takes layers out of the list of a working copy and answers them. What names them stays as it is. */
export function takeOutLayers(comp: Composition, isMeant: (layer: Layer) => boolean): Layer[] {
  const layers = plainRecord(comp.layers)
  // One by one, because the others are working copies that may be changed afterwards.
  for (let index = layers.length - 1; index >= 0; index--) if (isMeant(layers[index]!)) comp.layers.splice(index, 1)
  return layers.filter(isMeant)
}

/** Removes layers for good: their children stay in place, and nothing names them any more. */
export function removeLayersFrom(comp: Composition, isMeant: (layer: Layer) => boolean, time: number): Layer[] {
  const ids = new Set(plainRecord(comp.layers).flatMap((layer) => (isMeant(layer) ? layer.id : [])))
  if (ids.size === 0) return []
  unparentChildrenOf(comp, ids, time)
  const removed = takeOutLayers(comp, ({ id }) => ids.has(id))
  forgetRemovedLayers(comp, removed)
  return removed
}

/** Takes removed layers and all that is theirs out of the selection. */
export function deselectLayers(draft: EditorStoreState, removed: readonly Layer[]): void {
  const ids = new Set(removed.map(({ id }) => id))
  const effectIds = new Set(removed.flatMap(({ effects }) => effects.map(({ id }) => id)))
  const isKept = ({ layerId }: { layerId: string }) => !ids.has(layerId)
  draft.selectedLayerIds = keepOnly(draft.selectedLayerIds, (id) => !ids.has(id))
  draft.selectedKeyframes = keepOnly(draft.selectedKeyframes, isKept)
  draft.selectedPropertyRows = keepOnly(draft.selectedPropertyRows, isKept)
  draft.selectedEffectIds = keepOnly(draft.selectedEffectIds, (id) => !effectIds.has(id))
  leaveLostPath(draft)
}
