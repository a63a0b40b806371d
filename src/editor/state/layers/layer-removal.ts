import { hasTracker, piecesOf } from '../../../document/evaluation/cut-pieces.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import { videoTrackers } from '../../../document/records/property-paths.ts'
import type { EditorStoreState } from '../editor-store-types.ts'
import { keepOnly, leaveLostPath } from '../selection-cleanup.ts'
import { plainRecord } from '../working-copy.ts'
import { forgetRemovedLayers, type LayerUse, type MapId, mapLayerReferences } from './layer-references.ts'
import { unparentChildrenOf } from './parenting.ts'

/** Takes layers out of the list of a working copy and answers them. What names them stays as it is. */
export function takeOutLayers(comp: Composition, isMeant: (layer: Layer) => boolean): Layer[] {
  const layers = plainRecord(comp.layers)
  // One by one, because the others are working copies that may be changed afterwards.
  for (let index = layers.length - 1; index >= 0; index--) if (isMeant(layers[index]!)) comp.layers.splice(index, 1)
  return layers.filter(isMeant)
}

/** What is taken from whichever piece of a cut layer is there. */
const PASSED_ON: ReadonlySet<LayerUse> = new Set(['sound', 'matte', 'outline', 'effect'])

/** Who follows a layer of which only a piece goes follows one that stays. */
function passOnFollowers(comp: Composition, removedIds: ReadonlySet<string>) {
  const layers = plainRecord(comp.layers)
  const heirs = new Map<string, { id: string; hasTrackers: boolean }>()
  for (const layer of layers) {
    if (!layer.cutGroup || !removedIds.has(layer.id)) continue
    const heir = piecesOf(layer, layers).find(({ id }) => !removedIds.has(id))
    // A piece that was tracked anew has other trackers.
    if (heir)
      heirs.set(layer.id, { id: heir.id, hasTrackers: videoTrackers(layer).every(({ id }) => hasTracker(heir, id)) })
  }
  if (heirs.size === 0) return
  const passOn: MapId = (id, _, use) => {
    const heir = heirs.get(id)
    return heir && use && (PASSED_ON.has(use) || (use === 'tracker' && heir.hasTrackers)) ? heir.id : id
  }
  for (const layer of comp.layers) mapLayerReferences(layer, passOn)
}

/** Removes layers for good: their children stay in place, and nothing names them any more. */
export function removeLayersFrom(comp: Composition, isMeant: (layer: Layer) => boolean, time: number): Layer[] {
  const ids = new Set(plainRecord(comp.layers).flatMap((layer) => (isMeant(layer) ? layer.id : [])))
  if (ids.size === 0) return []
  passOnFollowers(comp, ids)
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
