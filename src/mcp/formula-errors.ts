import { validateFormula } from '../document/evaluation/evaluate-property.ts'
import { editorStore } from '../editor/state/editor-store.ts'
import { compileFormula } from '../formulas/compile-formula.ts'
import { contextOf, formulaOf, type PlacedProperty } from './summaries.ts'

/** A formula that fails is passed over without a word when frames are drawn, so the client is told here. */
export function formulaErrorOf(placed: PlacedProperty): string | undefined {
  const { property } = placed
  const formula = formulaOf(property)
  if (!formula) return undefined
  const compiled = compileFormula(formula.expression)
  if (!compiled.ok) return compiled.error
  return validateFormula(property, formula, editorStore.getState().currentTime, contextOf(placed)) ?? undefined
}
