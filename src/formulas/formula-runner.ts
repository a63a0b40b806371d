import type { FormulaArray, FormulaValue } from './formula-values.ts'

/** What the methods of values need of the run that calls them. */
export interface FormulaRunner {
  /** Calls any callable value under the limits of the run. `label` names it in the error when it isn't one. */
  call: (callee: FormulaValue, args: readonly FormulaValue[], label?: string) => FormulaValue
  /** Makes the array one that this formula may change. It is new, and nobody else holds it. */
  makeLocal: (array: FormulaValue[]) => FormulaValue[]
  /** The same array to change in place; null when it isn't the formula's own. */
  localArray: (array: FormulaArray) => FormulaValue[] | null
}
