import { EffectRegistry } from '../../../document/effects/effect-registry.ts'
import type { EffectDefinition } from '../../../document/effects/effect-types.ts'
import { layerSlotIds } from '../../../document/effects/layer-slots.ts'
import type { EvaluatedEffect } from '../../../document/records/evaluated-types.ts'

/** Whether an effect is given another layer. */
export function readsLayers({ effectId, params }: EvaluatedEffect): boolean {
  const slots = EffectRegistry.get(effectId)?.params.filter(({ type }) => type === 'layer') ?? []
  return slots.some(({ id }) => Boolean(params[id])) || layerSlotIds(params).length > 0
}

export type EffectList = readonly EvaluatedEffect[]

export function hasEffect(effects: EffectList, id: string): boolean {
  return effects.some(({ effectId }) => effectId === id)
}

export function hasEffectWith(effects: EffectList, flag: keyof EffectDefinition): boolean {
  return effects.some(({ effectId }) => Boolean(EffectRegistry.get(effectId)?.[flag]))
}

/** Path effects and text animators, which are part of drawing the layer's content. */
export function shapesContent({ effectId }: EvaluatedEffect): boolean {
  const definition = EffectRegistry.get(effectId)
  return Boolean(definition?.pathOnly || definition?.textOnly)
}

/** Such as film grain, which comes over the finished motion blur. */
export function isAfterBlur({ effectId }: EvaluatedEffect): boolean {
  return EffectRegistry.get(effectId)?.postMotionBlur === true
}
