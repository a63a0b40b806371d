import type { EffectDefinition } from './effect-types.ts'

/**
 * The effect definitions by id. The effect catalogue, which also holds shaders, fills it once per thread;
 * until then every effect is unknown.
 */
export const EffectRegistry: ReadonlyMap<string, EffectDefinition> = new Map()

export function registerEffectDefinitions(definitions: readonly EffectDefinition[]): void {
  const registry = EffectRegistry as Map<string, EffectDefinition>
  for (const definition of definitions) registry.set(definition.id, definition)
}
