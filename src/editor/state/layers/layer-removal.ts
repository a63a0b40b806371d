import { isSameValue } from '../../../base/same-value.ts'
import { hasTracker, piecesOf } from '../../../document/evaluation/cut-pieces.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import type { AnimatedProperty } from '../../../document/records/property-types.ts'
import { videoTrackers } from '../../../document/records/property-paths.ts'
import type { EditorStoreState } from '../editor-store-types.ts'
import { matchingEffect } from '../properties/matching-properties.ts'
import { keepOnly, leaveLostPath } from '../selection-cleanup.ts'
import { copyRecord, plainRecord } from '../working-copy.ts'
import {
  forgetRemovedLayers,
  type LayerUse,
  type MapId,
  mapIdsBy,
  mapLayerReferences,
  mapModifierReferences,
} from './layer-references.ts'
import { unparentChildrenOf } from './parenting.ts'

/** Takes layers out of the list of a working copy and answers them. What names them stays as it is. */
export function takeOutLayers(comp: Composition, isMeant: (layer: Layer) => boolean): Layer[] {
  const layers = plainRecord(comp.layers)
  // One by one, because the others are working copies that may be changed afterwards.
  for (let index = layers.length - 1; index >= 0; index--) if (isMeant(layers[index]!)) comp.layers.splice(index, 1)
  return layers.filter(isMeant)
}

/** Who goes on with a piece that is there, whatever it looks like by now. */
const PASSED_ON: ReadonlySet<LayerUse> = new Set(['sound', 'matte', 'outline', 'effect', 'link', 'focus'])

/** What places a layer. Pieces of a cut that it names, and their effects, have the same name for all. */
function placingOf({ transform }: Layer, layers: readonly Layer[]) {
  const named = new Map(
    layers.flatMap(({ id, cutGroup, effects }) =>
      cutGroup
        ? [[id, cutGroup] as const, ...effects.map((effect, index) => [effect.id, `${cutGroup}-${index}`] as const)]
        : [],
    ),
  )
  const placing = copyRecord(transform)
  for (const { modifiers } of Object.values(placing) as AnimatedProperty[]) {
    for (const modifier of modifiers ?? []) mapModifierReferences(modifier, mapIdsBy(named))
  }
  return placing
}

/** Whether children find both in the same place at every time. */
function movesAs(piece: Layer, layer: Layer, layers: readonly Layer[]): boolean {
  const [parent, other] = [layer, piece].map(({ parentId }) => layers.find(({ id }) => id === parentId))
  const isSameParent = parent === other || (parent && other && movesAs(other, parent, layers))
  return isSameParent === true && isSameValue(placingOf(layer, layers), placingOf(piece, layers))
}

/** Who follows a layer of which only a piece goes follows one that stays. */
function passOnFollowers(comp: Composition, removedIds: ReadonlySet<string>) {
  const layers = plainRecord(comp.layers)
  const heirs = new Map<string, { heir: Layer; uses: ReadonlySet<LayerUse> }>()
  const effectHeirs = new Map<string, string | null>()
  for (const layer of layers) {
    if (!layer.cutGroup || !removedIds.has(layer.id)) continue
    const heir = piecesOf(layer, layers).find(({ id }) => !removedIds.has(id))
    if (!heir) continue
    const uses = new Set(PASSED_ON)
    // A piece that was tracked anew has other trackers.
    if (videoTrackers(layer).every(({ id }) => hasTracker(heir, id))) uses.add('tracker')
    if (movesAs(heir, layer, layers)) uses.add('parent')
    heirs.set(layer.id, { heir, uses })
    for (const { id } of layer.effects) effectHeirs.set(id, matchingEffect(layer, id, heir)?.id ?? null)
  }
  if (heirs.size === 0) return
  for (const layer of comp.layers) {
    if (removedIds.has(layer.id)) continue
    const { cutGroup } = plainRecord(layer)
    // A piece that names another one of the same layer means just that.
    const passOn: MapId = (id, target, use) => {
      if (target === 'effect') return effectHeirs.get(id) ?? (effectHeirs.has(id) ? null : id)
      const { heir, uses } = heirs.get(id) ?? {}
      return heir && heir.cutGroup !== cutGroup && use && uses?.has(use) ? heir.id : id
    }
    mapLayerReferences(layer, passOn)
  }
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
