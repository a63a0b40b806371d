import { checkArrayLength, checkTextLength, spendWalk } from './formula-budget.ts'
import type { FormulaRunner } from './formula-runner.ts'
import {
  checkFormulaValue,
  type FormulaArray,
  formulaEquals,
  type FormulaValue,
  isFormulaArray,
  isFormulaTruthy,
  toFormulaInteger,
  toFormulaNumber,
  toFormulaText,
  unwrapHostValue,
} from './formula-values.ts'
import { FormulaError } from './formula-vocabulary.ts'

type ArrayMethod = (array: FormulaArray, args: readonly FormulaValue[], run: FormulaRunner) => FormulaValue

export function optionalInteger(value: FormulaValue): number | undefined {
  return value === undefined ? undefined : toFormulaInteger(value)
}

export function checkedText(value: FormulaValue): string {
  checkFormulaValue(value)
  return toFormulaText(value)
}

function ownArray(array: FormulaArray, run: FormulaRunner): FormulaValue[] {
  const own = run.localArray(array)
  if (!own) throw new FormulaError('Host values are read-only; use slice() to make a local copy')
  return own
}

/** The first index for which the callback is truthy, or, with `expected` false, falsy; -1 without one. */
function findIndex(array: FormulaArray, callback: FormulaValue, run: FormulaRunner, expected = true): number {
  const { length } = array
  for (let i = 0; i < length; i++) {
    if (isFormulaTruthy(run.call(callback, [array[i], i, array])) === expected) return i
  }
  return -1
}

function indexOf(array: FormulaArray, value: FormulaValue): number {
  spendWalk(array.length)
  return array.findIndex((item) => formulaEquals(item, value))
}

function concat(array: FormulaArray, values: readonly FormulaValue[], run: FormulaRunner): FormulaValue {
  const added = values.map(unwrapHostValue)
  let length = array.length
  for (const value of added) length += isFormulaArray(value) ? value.length : 1
  checkArrayLength(length)
  const result = [...array]
  for (const value of added) {
    if (isFormulaArray(value)) result.push(...value)
    else result.push(value)
  }
  return run.makeLocal(result)
}

function join(array: FormulaArray, separator: FormulaValue): string {
  const between = separator === undefined ? ',' : checkedText(separator)
  let length = 0
  const texts = array.map((item, index) => {
    const text = checkedText(item)
    length += text.length + (index > 0 ? between.length : 0)
    checkTextLength(length)
    return text
  })
  return texts.join(between)
}

function forEach(array: FormulaArray, [callback]: readonly FormulaValue[], run: FormulaRunner): undefined {
  for (const [index, item] of array.slice().entries()) run.call(callback, [item, index, array])
}

function reduce(array: FormulaArray, args: readonly FormulaValue[], run: FormulaRunner): FormulaValue {
  const hasInitial = args.length > 1
  if (!hasInitial && array.length === 0) throw new FormulaError('Reduce needs an initial value on an empty array')
  let result = hasInitial ? args[1] : array[0]
  const { length } = array
  for (let i = hasInitial ? 0 : 1; i < length; i++) result = run.call(args[0], [result, array[i], i, array])
  return result
}

let collator: Intl.Collator | undefined

/** Undefined items go last by themselves. */
function sort(array: FormulaArray, compare: FormulaValue, run: FormulaRunner): FormulaValue {
  const own = ownArray(array, run)
  let sorted: FormulaValue[]
  if (compare === undefined) {
    const { compare: compareTexts } = (collator ??= new Intl.Collator())
    const keyed = own.map((item) => (item === undefined ? undefined : { item, text: checkedText(item) }))
    sorted = keyed.sort((a, b) => compareTexts(a!.text, b!.text)).map((each) => each?.item)
  } else {
    sorted = own.toSorted((a, b) => toFormulaNumber(run.call(compare, [a, b])))
  }
  own.splice(0, own.length, ...sorted)
  return own
}

function push(array: FormulaArray, items: readonly FormulaValue[], run: FormulaRunner): number {
  const own = ownArray(array, run)
  checkArrayLength(own.length + items.length)
  own.push(...items)
  checkFormulaValue(own)
  return own.length
}

export const ARRAY_METHODS: ReadonlyMap<string, ArrayMethod> = new Map<string, ArrayMethod>([
  ['at', (array, [index]) => array.at(optionalInteger(index) ?? 0)],
  ['slice', (array, [start, end], run) => run.makeLocal(array.slice(optionalInteger(start), optionalInteger(end)))],
  ['concat', concat],
  ['join', (array, [separator]) => join(array, separator)],
  ['includes', (array, [value]) => indexOf(array, value) >= 0],
  ['indexOf', (array, [value]) => indexOf(array, value)],
  ['map', (array, [fn], run) => run.makeLocal(array.map((item, index) => run.call(fn, [item, index, array])))],
  [
    'filter',
    (array, [fn], run) =>
      run.makeLocal(array.filter((item, index) => isFormulaTruthy(run.call(fn, [item, index, array])))),
  ],
  [
    'find',
    (array, [fn], run) => {
      const index = findIndex(array, fn, run)
      return index < 0 ? undefined : array[index]
    },
  ],
  ['findIndex', (array, [fn], run) => findIndex(array, fn, run)],
  ['some', (array, [fn], run) => findIndex(array, fn, run) >= 0],
  ['every', (array, [fn], run) => findIndex(array, fn, run, false) < 0],
  ['forEach', forEach],
  ['reduce', reduce],
  ['push', push],
  ['pop', (array, _, run) => ownArray(array, run).pop()],
  ['reverse', (array, _, run) => ownArray(array, run).reverse()],
  ['sort', (array, [compare], run) => sort(array, compare, run)],
])
