import { isSameValue } from '../../../base/same-value.ts'
import { piecesOf } from '../../../document/evaluation/cut-pieces.ts'
import { type LayerUse, servingAmong } from '../../../document/evaluation/named-layers.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import type { AnimatedProperty } from '../../../document/records/property-types.ts'
import type { EditorStoreState } from '../editor-store-types.ts'
import { matchingEffect } from '../properties/matching-properties.ts'
import { keepOnly, leaveLostPath } from '../selection-cleanup.ts'
import { copyRecord, plainRecord } from '../working-copy.ts'
import {
  forgetRemovedLayers,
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

interface LostPiece {
  layer: Layer
  /** The pieces that stay. */
  others: readonly Layer[]
  /** The first of them that moves as it did; null if none does. */
  alike?: Layer | null
}

/** Sought only where something follows the piece: it takes a while among hundreds of them. */
function alikePiece(lost: LostPiece, layers: readonly Layer[]): Layer | null {
  if (lost.alike === undefined) lost.alike = lost.others.find((other) => movesAs(other, lost.layer, layers)) ?? null
  return lost.alike
}

/** Children need a piece that moves as theirs did, and links prefer one. All else goes on with those that it follows. */
function heirOf(lost: LostPiece, use: LayerUse, before: Composition): Layer | null | undefined {
  const { layer, others } = lost
  if (use === 'parent') return alikePiece(lost, before.layers)
  if (use === 'link') return alikePiece(lost, before.layers) ?? others[0]
  return servingAmong(others, before, undefined, layer.id, use)
}

/** Who follows a layer of which only a piece goes follows one that stays. */
function passOnFollowers(comp: Composition, removedIds: ReadonlySet<string>) {
  const before = plainRecord(comp)
  const { layers } = before
  const lostPieces = new Map<string, LostPiece>()
  const effectOwners = new Map<string, LostPiece>()
  for (const layer of layers) {
    if (!layer.cutGroup || !removedIds.has(layer.id)) continue
    const others = piecesOf(layer, layers).filter(({ id }) => !removedIds.has(id))
    if (others.length === 0) continue
    const lost = { layer, others }
    lostPieces.set(layer.id, lost)
    for (const { id } of layer.effects) effectOwners.set(id, lost)
  }
  if (lostPieces.size === 0) return
  for (const layer of comp.layers) {
    if (removedIds.has(layer.id)) continue
    const { cutGroup } = plainRecord(layer)
    const passOn: MapId = (id, target, use) => {
      if (target === 'effect') {
        const owner = effectOwners.get(id)
        const heir = owner && heirOf(owner, 'link', before)
        return heir ? (matchingEffect(owner.layer, id, heir)?.id ?? null) : id
      }
      const lost = use && lostPieces.get(id)
      // A piece that names another one of the same layer means just that.
      return lost && lost.layer.cutGroup !== cutGroup ? (heirOf(lost, use, before)?.id ?? id) : id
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
