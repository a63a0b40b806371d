import type { EffectDefinition } from '../../../document/effects/effect-types.ts'

interface EffectGroup {
  name: string
  effects: readonly EffectDefinition[]
}

/** Listed together, whatever they are made of. */
const PARTICLE_EFFECTS = new Set(['particle-emitter', 'sand'])

/** The effects that a search finds by their names and other names, by category. */
export function groupEffects(catalogue: Iterable<EffectDefinition>, search = ''): EffectGroup[] {
  const query = search.trim().toLowerCase()
  const groups = new Map<string, EffectDefinition[]>()
  for (const effect of catalogue) {
    const { id, name, category, aliases = [], hidden } = effect
    if (hidden || ![name, ...aliases].some((each) => each.toLowerCase().includes(query))) continue
    const group = PARTICLE_EFFECTS.has(id) ? 'Particles' : category
    groups.set(group, [...(groups.get(group) ?? []), effect])
  }
  return [...groups]
    .map(([name, effects]) => ({ name, effects: effects.toSorted((a, b) => a.name.localeCompare(b.name)) }))
    .toSorted((a, b) => a.name.localeCompare(b.name))
}
