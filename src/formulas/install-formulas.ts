import { setFormulaLanguage } from '../document/evaluation/evaluation-context.ts'
import { compileFormula } from './compile-formula.ts'
import { runFormula } from './run-formula.ts'

/** Lets formula modifiers work. Each thread calls this once, before it evaluates a document. */
export function installFormulas(): void {
  setFormulaLanguage({ runFormula, compileFormula })
}
