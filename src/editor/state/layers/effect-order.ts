import { getEffectDefinition } from '../../../document/effects/effect-definitions.ts'
import type { EffectDefinition } from '../../../document/effects/effect-types.ts'
import { layerHasAudio } from '../../../document/evaluation/holding-compositions.ts'
import type { Asset, Composition } from '../../../document/records/document-types.ts'
import type { EffectInstance, Layer } from '../../../document/records/layer-types.ts'
import { hasPicture, isCameraLayer } from '../../../document/records/three-d-switch.ts'
import { isShapeLike } from '../../../document/records/value-predicates.ts'

export const EFFECT_CATEGORY_COUNT = 4

/** The place of an effect's kind in a layer's list: paths first, then text, pictures and sound. */
export function effectCategory(effect: Pick<EffectInstance, 'effectId' | 'pseudoParams'>): 0 | 1 | 2 | 3 {
  const definition = getEffectDefinition(effect)
  if (definition?.pathOnly) return 0
  if (definition?.textOnly) return 1
  return definition?.audioOnly ? 3 : 2
}

/** Masks count among them. */
export function changesPicture(effect: EffectInstance): boolean {
  return effect.enabled && !effect.pseudoParams && effectCategory(effect) === 2
}

/** Groups effects by category; a list that is in order stays the same list. */
export function sortEffectsByCategory(effects: EffectInstance[]): EffectInstance[] {
  const categories = effects.map(effectCategory)
  if (categories.every((category, index) => index === 0 || categories[index - 1]! <= category)) return effects
  const order = effects.map((_, index) => index).sort((a, b) => categories[a]! - categories[b]!)
  return order.map((index) => effects[index]!)
}

/** Puts new effects into the list of a working copy, behind those of their category. */
export function appendEffects(layer: Layer, added: readonly EffectInstance[]): void {
  layer.effects.push(...added)
  layer.effects = sortEffectsByCategory(layer.effects)
}

/** The nearest index to the wanted one at which an effect of the category may stand. */
export function effectInsertIndex(effects: readonly EffectInstance[], category: number, wanted: number): number {
  const categories = effects.map(effectCategory)
  const first = categories.filter((other) => other < category).length
  const last = categories.filter((other) => other <= category).length
  return Math.min(last, Math.max(first, wanted))
}

export function isPathLayer(layer: Layer): boolean {
  return isShapeLike(layer) && !layer.adjustment
}

/** The effects of which a layer has one at most. */
export const ONCE_PER_LAYER: ReadonlySet<string> = new Set(['puppet', 'particle-emitter'])

/** What the effect needs, as the end of a sentence, if the layer can't take a new instance of it; otherwise null. */
export function effectNeed(
  definition: EffectDefinition,
  layer: Layer,
  compositions: readonly Composition[],
  assets: readonly Asset[],
): string | null {
  const { id, audioOnly, pathOnly, textOnly } = definition
  const isSilent = () => !layerHasAudio(layer, compositions, assets)
  if (audioOnly) return layer.isNull || isCameraLayer(layer) || isSilent() ? 'a layer with audio' : null
  if (pathOnly && !isPathLayer(layer)) return 'a shape layer'
  if (textOnly && layer.type !== 'text') return 'a text layer'
  if (!hasPicture(layer)) return 'a layer with a picture'
  const isTaken = ONCE_PER_LAYER.has(id) && layer.effects.some(({ effectId }) => effectId === id)
  return isTaken ? 'a layer that doesn’t have it yet' : null
}

export const isEffectApplicable = (...facts: Parameters<typeof effectNeed>): boolean => effectNeed(...facts) === null
