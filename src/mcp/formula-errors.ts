import { validateFormula } from '../document/evaluation/evaluate-property.ts'
import type { Composition } from '../document/records/document-types.ts'
import type { Layer } from '../document/records/layer-types.ts'
import type { AnimatedProperty } from '../document/records/property-types.ts'
import { editorStore } from '../editor/state/editor-store.ts'
import { compileFormula } from '../formulas/compile-formula.ts'
import { formulaOf } from './summaries.ts'

interface PlacedProperty {
  comp: Composition
  layer: Layer
  path: string
  property: AnimatedProperty
}

/** A formula that fails is passed over without a word when frames are drawn, so the client is told here. */
export function formulaErrorOf({ comp, layer, path, property }: PlacedProperty): string | undefined {
  const formula = formulaOf(property)
  if (!formula) return undefined
  const compiled = compileFormula(formula.expression)
  if (!compiled.ok) return compiled.error
  const { project, currentTime } = editorStore.getState()
  const { compositions, assets } = project
  const context = { comp, compositions, assets, targetLayer: layer, targetPath: path }
  return validateFormula(property, formula, currentTime, context) ?? undefined
}
