import type { FormulaModifier, PropertySource } from '../document/records/property-types.ts'
import type { FormulaSite } from './formula-site.ts'
import type { FormulaValue } from './formula-values.ts'

let watched: { modifier: FormulaModifier; sources: Map<string, PropertySource> } | null = null

/**
 * To be called for whatever a formula reads of a layer. What isn't a property has the name of the member as its path; a
 * member of the composition has no layer, and its value in its path.
 */
export function noteSource({ modifier }: FormulaSite, layerId: string, member: string, value?: FormulaValue): void {
  if (watched?.modifier !== modifier) return
  const path = value === undefined ? member : `${member} ${JSON.stringify(value)}`
  watched.sources.set(`${layerId}.${path}`, { layerId, path })
}

/** What a formula reads itself, without what the formulas read that it sets off. A failing one reads until it fails. */
export function sourcesReadBy(modifier: FormulaModifier, run: () => void): PropertySource[] {
  const outer = watched
  const sources = new Map<string, PropertySource>()
  watched = { modifier, sources }
  try {
    run()
  } finally {
    watched = outer
  }
  return [...sources.values()]
}
