import { isLayerActiveAt } from '../../../document/geometry/draw-rules.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import type { EffectInstance, Layer } from '../../../document/records/layer-types.ts'
import { isLayerLockedInComp } from '../../../document/records/solo-and-lock.ts'

export interface LayerEffect {
  layer: Layer
  effect: EffectInstance
}

/** Whether what belongs to the layer can be edited in the picture. */
export function isLayerEditable(comp: Composition, layer: Layer, time: number): boolean {
  return layer.visible && isLayerActiveAt(layer, time) && !isLayerLockedInComp(layer, comp)
}

export function selectedEffectsOf({ effects }: Layer, selectedIds: readonly string[]): EffectInstance[] {
  return effects.filter(({ id, enabled, locked }) => enabled && !locked && selectedIds.includes(id))
}

/** The selected effects that can be edited in the picture, those of upper layers first. */
export function editableEffects(comp: Composition, selectedIds: readonly string[], time: number): LayerEffect[] {
  if (selectedIds.length === 0) return []
  return comp.layers.flatMap((layer) => {
    const effects = selectedEffectsOf(layer, selectedIds)
    return effects.length > 0 && isLayerEditable(comp, layer, time) ? effects.map((effect) => ({ layer, effect })) : []
  })
}
