import { compileFormula } from './compile-formula.ts'
import type { FormulaStatement, TextSpan } from './formula-nodes.ts'

/** What an earlier call has made of a result. */
const MULTIPLIED = /^([\d.]+) \* \(([^]*)\)$/

function statementsOf(source: string) {
  const compiled = compileFormula(source)
  return compiled.ok ? compiled.body : null
}

function isExpression(source: string): boolean {
  const statements = statementsOf(source)
  return statements?.length === 1 && statements[0]!.t === 'expr'
}

/** Adds the expressions that may run last, and answers whether one of them always does. */
function addLastResults(body: readonly FormulaStatement[], results: Set<TextSpan>): boolean {
  return body.toReversed().some((statement) => {
    switch (statement.t) {
      case 'expr':
        results.add(statement.span)
        return true
      case 'block':
        return addLastResults(statement.body, results)
      case 'if': {
        const hasThen = addLastResults([statement.then], results)
        return addLastResults(statement.else ? [statement.else] : [], results) && hasThen
      }
      case 'for':
      case 'each':
      case 'while':
        addLastResults([statement.body], results)
        return false
      default:
        return statement.t === 'ret'
    }
  })
}

function addReturned(statement: FormulaStatement | undefined, results: Set<TextSpan>): void {
  if (!statement) return
  if (statement.t === 'ret' && statement.span) results.add(statement.span)
  else if (statement.t === 'block') for (const inner of statement.body) addReturned(inner, results)
  else if (statement.t === 'if') for (const inner of [statement.then, statement.else]) addReturned(inner, results)
  else if ('body' in statement) addReturned(statement.body, results)
}

function multiplyResult(result: string, factor: number): string {
  const [, earlier, inner = ''] = MULTIPLIED.exec(result) ?? []
  const [base, before] = isExpression(inner) ? [inner, Number(earlier)] : [result, 1]
  const total = Number((before * factor).toPrecision(9))
  // Begins with the number: a parenthesis would call what stands in the line above without a semicolon.
  return total === 1 ? base : `${total} * (${base})`
}

/** The formula that gives so many times as much; null for one that gives nothing. */
export function multiplyFormula(source: string, factor: number): string | null {
  const statements = statementsOf(source)
  if (!statements) return null
  const results = new Set<TextSpan>()
  addLastResults(statements, results)
  for (const statement of statements) addReturned(statement, results)
  let multiplied = source
  for (const { from, to } of [...results].toSorted((a, b) => b.from - a.from)) {
    multiplied = multiplied.slice(0, from) + multiplyResult(source.slice(from, to), factor) + multiplied.slice(to)
  }
  return results.size > 0 && statementsOf(multiplied) ? multiplied : null
}
