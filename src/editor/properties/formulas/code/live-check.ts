/*
 * Compiles the formula after a pause in typing and underlines the line that the compiler's error
 * names.
 */
import { type Diagnostic, linter } from '@codemirror/lint'
import type { Text } from '@codemirror/state'
import { clamp } from '../../../../base/clamp.ts'
import { compileFormula } from '../../../../formulas/compile-formula.ts'

const DELAY_MS = 250

function diagnose(document: Text): Diagnostic[] {
  const compiled = compileFormula(document.toString())
  if (compiled.ok) return []
  const [, line = '1', message = compiled.error] = /^Line (\d+): (.*)$/s.exec(compiled.error) ?? []
  const { from, to } = document.line(clamp(Number(line), 1, document.lines))
  return [{ from, to, severity: 'error', message }]
}

/** Tells at its line what keeps the formula from compiling. */
export const formulaLinter = linter(({ state }) => diagnose(state.doc), { delay: DELAY_MS })
