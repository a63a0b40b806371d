/*
 * Connects copying and cutting to the editor clipboard and to the removal of layers and keyframes.
 * Modifiers go a way of their own, into `modifierClipboard` in the store.
 */
import { findActiveLayer } from '../document-lookups.ts'
import { copyEffects, copyKeyframes, copyLayers } from '../editor-clipboard.ts'
import type { KeyframeRef } from '../editor-store-types.ts'
import { getPropertyAtPath } from '../properties/property-access.ts'
import { getState, setState } from '../store-state.ts'
import { removeKeyframes } from './keyframes.ts'
import { removeLayers } from './layer-stack.ts'

interface ClipboardActions {
  copyLayers: (layerIds: readonly string[]) => void
  copyKeyframes: (refs: readonly KeyframeRef[]) => void
  /** Ids of effects and of pinned groups. */
  copyEffects: (layerId: string, ids: readonly string[]) => void
  copyModifier: (layerId: string, path: string, modifierId: string) => void
  cutLayers: (layerIds: readonly string[]) => void
  cutKeyframes: (refs: readonly KeyframeRef[]) => void
}

function copyModifier(layerId: string, path: string, modifierId: string) {
  const layer = findActiveLayer(getState().project, layerId)
  const modifiers = layer && getPropertyAtPath(layer, path)?.modifiers
  const modifier = modifiers?.find(({ id }) => id === modifierId)
  // An unknown layer or modifier leaves the modifier copied before in place.
  if (modifier) setState({ modifierClipboard: modifier })
}

export const clipboardActions: ClipboardActions = {
  // `void` drops the answer whether anything was copied, which the cuts below depend on.
  copyLayers: (layerIds) => void copyLayers(layerIds),
  copyKeyframes: (refs) => void copyKeyframes(refs),
  copyEffects: (layerId, ids) => void copyEffects(layerId, ids),
  copyModifier,
  cutLayers(layerIds) {
    // Removal waits for a successful copy, so a cut can't lose layers that the clipboard didn't
    // take.
    if (copyLayers(layerIds)) removeLayers(layerIds)
  },
  cutKeyframes(refs) {
    if (copyKeyframes(refs)) removeKeyframes(refs)
  },
}
