import { compileFormula } from './compile-formula.ts'
import { type FormulaToken, tokenizeFormula } from './tokenize-formula.ts'

/** What an earlier call has made of a result. */
const MULTIPLIED = /^\(([^]*)\) \* ([\d.]+)$/

function statementsOf(source: string) {
  const compiled = compileFormula(source)
  return compiled.ok ? compiled.body : null
}

function isExpression(source: string): boolean {
  const statements = statementsOf(source)
  return statements?.length === 1 && statements[0]!.t === 'expr'
}

/** Where the last statement may begin, from behind. */
function possibleStarts(source: string): number[] {
  const follows = (token: FormulaToken, before: FormulaToken | undefined) =>
    !before || before.v === ';' || source.slice(before.pos, token.pos).includes('\n')
  const tokens = tokenizeFormula(source)
  return tokens.flatMap((token, index) => (follows(token, tokens[index - 1]) ? token.pos : [])).toReversed()
}

/** The formula that gives so many times as much; null for one that doesn't end with a plain expression. */
export function multiplyFormula(source: string, factor: number): string | null {
  const count = statementsOf(source)?.length
  if (!count) return null
  for (const start of possibleStarts(source)) {
    const head = source.slice(0, start)
    const result = source.slice(start).trimEnd().replace(/;$/, '')
    if (!isExpression(result) || statementsOf(head)?.length !== count - 1) continue
    const [, inner = '', earlier] = MULTIPLIED.exec(result) ?? []
    const [base, before] = isExpression(inner) ? [inner, Number(earlier)] : [result, 1]
    const total = Number((before * factor).toPrecision(9))
    const multiplied = head + (total === 1 ? base : `(${base}) * ${total}`)
    return isExpression(multiplied.slice(start)) ? multiplied : null
  }
  return null
}
