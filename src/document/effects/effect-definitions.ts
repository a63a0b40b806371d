import type { EffectInstance, PseudoControl } from '../records/layer-types.ts'
import type { AnimatedProperty } from '../records/property-types.ts'
import { EffectRegistry } from './effect-registry.ts'
import type { EffectDefinition } from './effect-types.ts'
import {
  initialParamState,
  PSEUDO_EFFECT_DEFINITION,
  PSEUDO_EFFECT_ID,
  pseudoControlsToParams,
} from './pseudo-effects.ts'

const NO_CONTROLS: PseudoControl[] = []

/** By the identity of the list: the store replaces a list instead of changing it. */
const pseudoDefinitions = new WeakMap<readonly PseudoControl[], EffectDefinition>()

function pseudoDefinitionOf(controls: readonly PseudoControl[]): EffectDefinition {
  const known = pseudoDefinitions.get(controls)
  if (known) return known
  const params = pseudoControlsToParams(controls)
  const groups = new Set(params.flatMap(({ group }) => group || []))
  const definition: EffectDefinition = {
    ...PSEUDO_EFFECT_DEFINITION,
    params,
    paramGroups: [...groups].map((title) => ({ title })),
  }
  pseudoDefinitions.set(controls, definition)
  return definition
}

/** The definition that holds for one instance; whoever reads an instance's parameters asks here. */
export function getEffectDefinition(
  instance: Pick<EffectInstance, 'effectId' | 'pseudoParams'>,
): EffectDefinition | undefined {
  return instance.effectId === PSEUDO_EFFECT_ID
    ? pseudoDefinitionOf(instance.pseudoParams ?? NO_CONTROLS)
    : EffectRegistry.get(instance.effectId)
}

/** What the effect is called wherever it is shown, and by which formulas find it. */
export function effectDisplayName(effect: EffectInstance): string {
  return effect.name || getEffectDefinition(effect)?.name || effect.effectId
}

export function defaultEffectParams(definition: EffectDefinition): Record<string, AnimatedProperty> {
  return Object.fromEntries(definition.params.map((param) => [param.id, initialParamState(param)]))
}

export function isAudioOnlyEffect(effectId: string): boolean {
  return EffectRegistry.get(effectId)?.audioOnly === true
}
