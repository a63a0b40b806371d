import { generateId } from '../../../base/ids.ts'
import { effectDisplayName, getEffectDefinition } from '../../../document/effects/effect-definitions.ts'
import { EffectRegistry } from '../../../document/effects/effect-registry.ts'
import type { EffectDefinition } from '../../../document/effects/effect-types.ts'
import { PSEUDO_EFFECT_ID } from '../../../document/effects/pseudo-effects.ts'
import type { Project } from '../../../document/records/document-types.ts'
import type { EffectInstance, Layer } from '../../../document/records/layer-types.ts'
import { uniqueName } from '../names.ts'
import { copyRecord } from '../working-copy.ts'
import { isEffectApplicable } from './effect-order.ts'

/** Undefined, as the definition's name, for the first effect of its kind; then "Glow 2" and so on. */
function numberedEffectName(effects: readonly EffectInstance[], effectId: string): string | undefined {
  const name = EffectRegistry.get(effectId)?.name
  const taken = new Set(effects.map(effectDisplayName))
  if (name === undefined || !taken.has(name)) return undefined
  let number = 2
  while (taken.has(`${name} ${number}`)) number++
  return `${name} ${number}`
}

/** A copy for a list of effects: with an id and a name of its own, and unlocked. */
export function copyEffectFor(effects: readonly EffectInstance[], source: EffectInstance): EffectInstance {
  const copy = { ...copyRecord(source), id: generateId('fx') }
  delete copy.locked
  const name = numberedEffectName(effects, source.effectId)
  if (name === undefined) delete copy.name
  else copy.name = name
  return copy
}

/** Formulas find a pseudo effect by its name, which its copy therefore keeps. `newIds` leads from sources to copies. */
export function restorePseudoNames(
  layer: Layer,
  sources: readonly EffectInstance[],
  newIds: ReadonlyMap<string, string>,
): void {
  for (const { id, effectId, name } of sources) {
    const copy = layer.effects.find((effect) => effect.id === newIds.get(id))
    if (!copy || !name || effectId !== PSEUDO_EFFECT_ID) continue
    const others = layer.effects.filter((effect) => effect.id !== copy.id)
    copy.name = uniqueName(name, others.map(effectDisplayName))
  }
}

/** The definition of an effect that the layer may take; null for effects that are unknown or don't fit. */
export function applicableDefinition(
  effect: Pick<EffectInstance, 'effectId' | 'pseudoParams'>,
  layer: Layer,
  { compositions, assets }: Project,
): EffectDefinition | null {
  const definition = getEffectDefinition(effect)
  return definition && isEffectApplicable(definition, layer, compositions, assets) ? definition : null
}
