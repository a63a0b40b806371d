import { checkedText, optionalInteger } from './array-methods.ts'
import { checkTextLength, spendWalk } from './formula-budget.ts'
import type { FormulaRunner } from './formula-runner.ts'
import { type FormulaValue, toFormulaInteger, toFormulaNumber } from './formula-values.ts'
import { FORMULA_LIMITS, FormulaError } from './formula-vocabulary.ts'

type TextMethod = (text: string, args: readonly FormulaValue[], run: FormulaRunner) => FormulaValue

/** `$$`, `$&`, `` $` `` and `$'` of a replacement. Checked while it grows: a short text can ask for a huge one. */
function expandReplacement(replacement: string, text: string, start: number, end: number): string {
  const inserts = new Map([
    ['$$', '$'],
    ['$&', text.slice(start, end)],
    ['$`', text.slice(0, start)],
    ["$'", text.slice(end)],
  ])
  let length = 0
  return replacement.replaceAll(/\$[$&`']/g, (code) => {
    const insert = inserts.get(code)!
    length += insert.length
    checkTextLength(length)
    return insert
  })
}

/** A search through a long text takes far longer than a step. */
function searched(text: string): string {
  spendWalk(text.length)
  return text
}

function replaceFirst(text: string, search: string, replacement: string): string {
  const start = searched(text).indexOf(search)
  if (start < 0) return text
  const end = start + search.length
  return text.slice(0, start) + expandReplacement(replacement, text, start, end) + text.slice(end)
}

function repeat(text: string, count: number): string {
  const isCount = Number.isInteger(count) && count >= 0 && count <= FORMULA_LIMITS.string
  checkTextLength(isCount ? count * text.length : Infinity)
  return text.repeat(count)
}

export const TEXT_METHODS: ReadonlyMap<string, TextMethod> = new Map<string, TextMethod>([
  ['toUpperCase', (text) => text.toUpperCase()],
  ['toLowerCase', (text) => text.toLowerCase()],
  ['trim', (text) => text.trim()],
  ['charAt', (text, [index]) => text.charAt(toFormulaInteger(index))],
  ['charCodeAt', (text, [index]) => text.charCodeAt(toFormulaInteger(index))],
  ['slice', (text, [start, end]) => text.slice(toFormulaInteger(start), optionalInteger(end))],
  ['substring', (text, [start, end]) => text.substring(toFormulaInteger(start), optionalInteger(end))],
  ['includes', (text, [part]) => searched(text).includes(checkedText(part))],
  ['startsWith', (text, [part]) => text.startsWith(checkedText(part))],
  ['endsWith', (text, [part]) => text.endsWith(checkedText(part))],
  ['indexOf', (text, [part]) => searched(text).indexOf(checkedText(part))],
  [
    'split',
    (text, [separator], run) =>
      run.makeLocal(
        separator === undefined ? [text] : searched(text).split(checkedText(separator), FORMULA_LIMITS.items),
      ),
  ],
  [
    'replace',
    (text, [search, replacement]) => {
      const result = replaceFirst(text, checkedText(search), checkedText(replacement))
      checkTextLength(result.length)
      return result
    },
  ],
  ['repeat', (text, [count]) => repeat(text, toFormulaNumber(count))],
])

export function numberToFixed(number: number, digits: FormulaValue): string {
  const places = digits === undefined ? 0 : toFormulaNumber(digits)
  if (!Number.isInteger(places) || places < 0 || places > 20) throw new FormulaError('Use 0–20 decimal places')
  return number.toFixed(places)
}
