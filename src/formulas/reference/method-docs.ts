/*
 * Holds the reference texts for methods called on arrays, strings and numbers, and turns them into
 * a Map of entries. The table has no separate names: each key is cut from its signature, up to the
 * first parenthesis, so "array.at(index: number)" is filed under "array.at". Descriptions that
 * hold for a group of methods are constants, and changing one changes the entry of each method
 * that uses it.
 */
import { type FormulaRefEntry, formulaRefEntry } from './formula-ref-entry.ts'

/**
 * A host array such as value rejects these methods: value.sort() fails, while
 * value.slice().reverse() works on the copy and turns [1, 2] into [2, 1].
 */
const MUTATING = 'Mutates local arrays only; copy a host array with slice() first.'
/**
 * Stands in place of the general array text, not beside it, so it has to repeat the remark on the
 * budget. [1, 2, 3] sums to 6 without an initial value, but [] fails.
 */
const REDUCING = 'Empty arrays require an initial value; callbacks consume the shared instruction budget.'
/**
 * Also used for methods without a callback, such as at and join. Those aren't free either: 200
 * calls of indexOf on 2,000 items run out of the budget.
 */
const OF_ARRAY =
  'Allowlisted array method; callbacks consume the shared instruction budget, and no further native overloads exist.'
/**
 * A replacement string may still hold the $ patterns of JavaScript: "aaa".replace("a", "$&$&$$")
 * changes the first match and gives "aa$aa".
 */
const OF_TEXT =
  'Allowlisted string method; regular-expression patterns, callback replacements and further native overloads are not supported.'

/**
 * Each row holds the arguments of formulaRefEntry in order. The signature must contain a
 * parenthesis, or the search for it gives -1 and the key loses its last character. The prefix
 * keeps array.slice and string.slice apart; two rows for the same method would share a key, and
 * the later would win.
 */
const METHODS: readonly Parameters<typeof formulaRefEntry>[] = [
  ['array.at(index: number)', 'item | undefined', OF_ARRAY, '[1, 2].at(-1)'],
  ['array.slice(start?: number = 0, end?: number = length)', 'array', OF_ARRAY, '[1, 2].slice(0, 1)'],
  ['array.concat(...values: any[])', 'array', OF_ARRAY, '[1, 2].concat([3])'],
  ['array.join(separator?: string = ",")', 'string', OF_ARRAY, '[1, 2].join(",")'],
  ['array.includes(value: any)', 'boolean', OF_ARRAY, '[1, 2].includes(2)'],
  ['array.indexOf(value: any)', 'number (-1 if missing)', OF_ARRAY, '[1, 2].indexOf(2)'],
  ['array.map(callback: (item, index, array) => any)', 'array', OF_ARRAY, '[1, 2].map(x => x * 2)'],
  ['array.filter(callback: (item, index, array) => boolean)', 'array', OF_ARRAY, '[1, 2].filter(x => x > 1)'],
  ['array.find(callback: (item, index, array) => boolean)', 'item | undefined', OF_ARRAY, '[1, 2].find(x => x > 1)'],
  [
    'array.findIndex(callback: (item, index, array) => boolean)',
    'number (-1 if missing)',
    OF_ARRAY,
    '[1, 2].findIndex(x => x > 1)',
  ],
  ['array.some(callback: (item, index, array) => boolean)', 'boolean', OF_ARRAY, '[1, 2].some(x => x > 1)'],
  ['array.every(callback: (item, index, array) => boolean)', 'boolean', OF_ARRAY, '[1, 2].every(x => x > 0)'],
  ['array.forEach(callback: (item, index, array) => any)', 'undefined', OF_ARRAY, '[1, 2].forEach(x => x * 2)'],
  [
    'array.reduce(callback: (accumulator, item, index, array) => any, initial?: any)',
    'any',
    REDUCING,
    '[1, 2].reduce((sum, x) => sum + x, 0)',
  ],
  ['array.push(...values: any[])', 'number (new length)', MUTATING, '[1, 2].push(3)'],
  ['array.pop()', 'item | undefined', MUTATING, '[1, 2].pop()'],
  ['array.reverse()', 'array', MUTATING, '[1, 2].reverse()'],
  ['array.sort(compare?: (a, b) => number)', 'array', MUTATING, '[1, 2].sort((a, b) => a - b)'],
  ['string.toUpperCase()', 'string', OF_TEXT, '"ab".toUpperCase()'],
  ['string.toLowerCase()', 'string', OF_TEXT, '"ab".toLowerCase()'],
  ['string.trim()', 'string', OF_TEXT, '"ab".trim()'],
  ['string.charAt(index: number)', 'string', OF_TEXT, '"ab".charAt(0)'],
  ['string.charCodeAt(index: number)', 'number', OF_TEXT, '"ab".charCodeAt(0)'],
  ['string.slice(start: number, end?: number)', 'string', OF_TEXT, '"ab".slice(0, 2)'],
  ['string.substring(start: number, end?: number)', 'string', OF_TEXT, '"ab".substring(0, 2)'],
  ['string.includes(text: string)', 'boolean', OF_TEXT, '"ab".includes("a")'],
  ['string.startsWith(text: string)', 'boolean', OF_TEXT, '"ab".startsWith("a")'],
  ['string.endsWith(text: string)', 'boolean', OF_TEXT, '"ab".endsWith("b")'],
  ['string.indexOf(text: string)', 'number', OF_TEXT, '"ab".indexOf("a")'],
  ['string.split(separator?: string)', 'string[]', OF_TEXT, '"ab".split(",")'],
  ['string.replace(search: string, replacement: string)', 'string', OF_TEXT, '"ab".replace("a", "c")'],
  ['string.repeat(count: nonnegative integer)', 'string', OF_TEXT, '"ab".repeat(2)'],
  ['number.toFixed(digits?: integer = 0)', 'string', 'Format with 0..20 decimal places.', '(2.345).toFixed(2)'],
]

/** By names such as "array.at", in the order of the guide. */
export const FORMULA_METHOD_DOCS: ReadonlyMap<string, FormulaRefEntry> = new Map(
  METHODS.map((texts) => [texts[0].slice(0, texts[0].indexOf('(')), formulaRefEntry(...texts)]),
)
