import { errorMessage } from '../base/error-message.ts'
import type { CompiledFormula as Compiled } from '../document/evaluation/evaluation-context.ts'
import type { FormulaStatement } from './formula-nodes.ts'
import { FORMULA_LIMITS } from './formula-vocabulary.ts'
import { parseFormula } from './parse-formula.ts'
import { semicolonAdvice } from './semicolon-advice.ts'

export type CompiledFormula = Compiled<readonly FormulaStatement[]>

const MAX_COMPILED = 256
/** By text, the oldest first. */
const compiled = new Map<string, CompiledFormula>()

function compile(source: string): CompiledFormula {
  try {
    return { ok: true, body: parseFormula(source) }
  } catch (error) {
    return { ok: false, error: errorMessage(error) + semicolonAdvice(source) }
  }
}

/** Never throws. The same text gives the same result object as long as it is remembered. */
export function compileFormula(source: string): CompiledFormula {
  if (source.length > FORMULA_LIMITS.source) return { ok: false, error: 'Formula source size limit exceeded' }
  const known = compiled.get(source)
  if (known) return known
  const result = compile(source)
  if (compiled.size >= MAX_COMPILED) compiled.delete(compiled.keys().next().value!)
  compiled.set(source, result)
  return result
}
