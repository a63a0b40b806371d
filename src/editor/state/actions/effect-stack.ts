import { createMaskEffect } from '../../../document/layers/layer-factory.ts'
import type { PropertySource } from '../../../document/records/property-types.ts'
import { isLayerLockedInComp } from '../../../document/records/solo-and-lock.ts'
import { hasPicture } from '../../../document/records/three-d-switch.ts'
import { changeDocument } from '../document-commit.ts'
import { findActiveLayer, findLayer, getActiveComp } from '../document-lookups.ts'
import { changeEffect, changeLayer, changeNames } from '../layer-change.ts'
import { effectCategory, effectInsertIndex } from '../layers/effect-order.ts'
import { redirectLinks } from '../layers/property-links.ts'
import { clampName } from '../names.ts'
import { keepOnly, leaveLostPath } from '../selection-cleanup.ts'
import { getState } from '../store-state.ts'
import { plainRecord } from '../working-copy.ts'

interface EffectStackActions {
  /** Adds an empty mask and selects it; answers its id, or "" for layers that take none. */
  addMaskEffect: (layerId: string) => string
  removeEffect: (layerId: string, effectId: string) => void
  toggleEffect: (layerId: string, effectId: string) => void
  toggleEffectLock: (layerId: string, effectId: string) => void
  /** Moves an effect within its category. */
  reorderEffect: (layerId: string, effectId: string, index: number) => void
  setEffectLabelColor: (layerId: string, effectId: string, color: string) => void
  renameEffect: (layerId: string, effectId: string, name: string) => void
}

function addMaskEffect(layerId: string): string {
  const layer = findActiveLayer(getState().project, layerId)
  if (!layer || !hasPicture(layer)) return ''
  const mask = createMaskEffect()
  changeDocument((draft) => {
    const effects = findActiveLayer(draft.project, layerId)?.effects
    effects?.splice(effectInsertIndex(plainRecord(effects), effectCategory(mask), effects.length), 0, mask)
    draft.selectedEffectIds = [mask.id]
  })
  return mask.id
}

function removeEffect(layerId: string, effectId: string) {
  changeLayer(layerId, (layer, comp, draft) => {
    const index = layer.effects.findIndex(({ id }) => id === effectId)
    if (index < 0) return
    layer.effects.splice(index, 1)
    const isGone = (ref: PropertySource) => ref.layerId === layerId && ref.path.startsWith(`effects.${effectId}.`)
    for (const other of comp.layers) redirectLinks(other, (source) => (isGone(source) ? null : source))
    draft.selectedEffectIds = keepOnly(draft.selectedEffectIds, (id) => id !== effectId)
    draft.selectedKeyframes = keepOnly(draft.selectedKeyframes, (ref) => !isGone(ref))
    draft.selectedPropertyRows = keepOnly(draft.selectedPropertyRows, (ref) => !isGone(ref))
    leaveLostPath(draft)
  })
}

function reorderEffect(layerId: string, effectId: string, index: number) {
  changeLayer(layerId, (layer) => {
    const effects = plainRecord(layer.effects)
    const effect = effects.find(({ id }) => id === effectId)
    if (!effect) return
    const rest = effects.filter((other) => other !== effect)
    const place = effectInsertIndex(rest, effectCategory(effect), index)
    if (place !== effects.indexOf(effect)) layer.effects = rest.toSpliced(place, 0, effect)
  })
}

function setEffectLabelColor(layerId: string, effectId: string, color: string) {
  const comp = getActiveComp(getState().project)
  const layer = findLayer(comp, layerId)
  if (!layer || isLayerLockedInComp(layer, comp)) return
  changeEffect(layerId, effectId, (effect) => {
    if (!effect.locked) effect.labelColor = color
  })
}

export const effectStackActions: EffectStackActions = {
  addMaskEffect,
  removeEffect,
  toggleEffect: (layerId, effectId) =>
    changeEffect(layerId, effectId, (effect) => {
      effect.enabled = !effect.enabled
    }),
  toggleEffectLock: (layerId, effectId) =>
    changeEffect(layerId, effectId, (effect) => {
      effect.locked = !effect.locked
    }),
  reorderEffect,
  setEffectLabelColor,
  renameEffect: (layerId, effectId, name) =>
    changeNames((comp) => {
      const effect = findLayer(comp, layerId)?.effects.find(({ id }) => id === effectId)
      if (effect) effect.name = clampName(name)
    }),
}
