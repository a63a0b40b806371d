/** The fixed words and bounds of the formula language, in the order in which its guide lists them. */

export const FORMULA_LIMITS = {
  /** Characters of a formula's text. */
  source: 20000,
  tokens: 2048,
  /** What one formula may do. Those that it sets off count by themselves. */
  steps: 10000,
  calls: 32,
  /** Of one array or object. */
  items: 2048,
  string: 16384,
} as const

/** Longer ones stand first, so that the first match is the longest. */
export const FORMULA_OPERATORS = [
  ...['**=', '&&=', '||=', '??=', '===', '!=='],
  ...['=>', '**', '++', '--', '??', '%=', '==', '!=', '<=', '>=', '&&', '||', '+=', '-=', '*=', '/='],
  ...['+', '-', '*', '/', '%', '<', '>', '!', '=', '?', ':', '(', ')', '[', ']', '{', '}', ',', '.', ';'],
] as const

/** Of operators between two values; higher binds tighter. */
export const FORMULA_PRECEDENCE: ReadonlyMap<string, number> = new Map([
  ['??', 1],
  ['||', 1],
  ['&&', 2],
  ['==', 3],
  ['!=', 3],
  ['===', 3],
  ['!==', 3],
  ['<', 4],
  ['>', 4],
  ['<=', 4],
  ['>=', 4],
  ['+', 5],
  ['-', 5],
  ['*', 6],
  ['/', 6],
  ['%', 6],
  ['**', 7],
])

export const FORMULA_ASSIGNMENT_OPERATORS: ReadonlySet<string> = new Set([
  ...['=', '+=', '-=', '*=', '/=', '%=', '**=', '&&=', '||=', '??='],
])

/** Neither names nor expressions, but allowed as keys of objects. */
export const FORMULA_RESERVED_WORDS: ReadonlySet<string> = new Set([
  ...['new', 'this', 'class', 'import', 'export', 'async', 'await', 'yield', 'delete', 'with', 'try', 'catch'],
  ...['throw', 'switch', 'case', 'default'],
])

/** Names through which scripts usually leave a sandbox. */
export const FORMULA_FORBIDDEN_MEMBERS: ReadonlySet<string> = new Set([
  ...['constructor', 'prototype', '__proto__', 'caller', 'callee', 'arguments'],
])

/** Its message is a sentence for the user. */
export class FormulaError extends Error {
  override readonly name = 'FormulaError'
}

export function checkMemberName(name: string): void {
  if (FORMULA_FORBIDDEN_MEMBERS.has(name)) throw new FormulaError(`"${name}" is not available in formulas`)
}

/** From 1. */
export function lineOfFormula(source: string, position: number): number {
  let line = 1
  for (let i = source.indexOf('\n'); i >= 0 && i < position; i = source.indexOf('\n', i + 1)) line++
  return line
}

export function formulaSyntaxError(source: string, position: number, message: string): FormulaError {
  return new FormulaError(`Line ${lineOfFormula(source, position)}: ${message}`)
}
