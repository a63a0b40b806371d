import { lineOfFormula } from './formula-vocabulary.ts'
import { type FormulaToken, tokenizeFormula } from './tokenize-formula.ts'

const WORDS_BEFORE_BRACKETS: ReadonlySet<unknown> = new Set([
  'if',
  'else',
  'for',
  'of',
  'while',
  'do',
  'return',
  'typeof',
])

function endsValue({ k, v }: FormulaToken): boolean {
  return k === 'op' ? v === ')' || v === ']' : !WORDS_BEFORE_BRACKETS.has(v)
}

/**
 * For a formula that fails: a line that begins with a bracket goes on with the one before it, which people rarely mean.
 * Empty where none does.
 */
export function semicolonAdvice(source: string): string {
  if (!/\n\s*[([]/.test(source)) return ''
  try {
    const tokens = tokenizeFormula(source)
    for (const [index, { v, pos }] of tokens.entries()) {
      const before = tokens[index - 1]
      if (!before || (v !== '(' && v !== '[') || !endsValue(before)) continue
      const line = lineOfFormula(source, before.pos)
      if (line < lineOfFormula(source, pos)) return `; end line ${line} with a semicolon`
    }
  } catch {
    // What can't even be read needs another advice.
  }
  return ''
}
