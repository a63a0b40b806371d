import {
  checkArrayLength,
  checkTextLength,
  checkValueNesting,
  spendStep,
  spendStepsInRun,
  spendWalk,
} from './formula-budget.ts'
import { FORMULA_LIMITS, FormulaError } from './formula-vocabulary.ts'

/** Written in a formula, or offered by the system. */
export interface FormulaFunction {
  readonly kind: 'fn'
  readonly call: (args: readonly FormulaValue[]) => FormulaValue
}

/** Something of the document, or a group of functions. With `toValue` it stands for that value wherever one is needed. */
export interface HostObject {
  readonly kind: 'obj'
  readonly get: (name: string) => FormulaValue
  readonly toValue?: () => FormulaValue
  /** What to tell those who need a value where there is none. */
  readonly whyNoValue?: string
  readonly call?: (args: readonly FormulaValue[]) => FormulaValue
}

/** An object that a formula has made. */
export interface FormulaRecord {
  readonly kind: 'record'
  readonly entries: Map<string, FormulaValue>
}

export type FormulaArray = readonly FormulaValue[]
type PlainValue = number | string | boolean | null | undefined | FormulaRecord | FormulaFunction
export type FormulaValue = PlainValue | HostObject | FormulaArray
/** Any value but a host object. */
export type UnwrappedValue = PlainValue | FormulaArray

/** Which item of an array a component name means. */
export const COMPONENT_INDEX: ReadonlyMap<string, number> = new Map([
  ['x', 0],
  ['y', 1],
  ['z', 2],
  ['r', 0],
  ['g', 1],
  ['b', 2],
  ['a', 3],
])

export function makeHostFunction(call: FormulaFunction['call']): FormulaFunction {
  return { kind: 'fn', call }
}

export function makeHostObject(get: HostObject['get'], extras?: Omit<HostObject, 'kind' | 'get'>): HostObject {
  return { kind: 'obj', get, ...extras }
}

// Array.isArray alone doesn't narrow read-only arrays.
export function isFormulaArray(value: FormulaValue): value is FormulaArray {
  return Array.isArray(value)
}

export function isHostObject(value: FormulaValue): value is HostObject {
  return typeof value === 'object' && value !== null && !isFormulaArray(value) && value.kind === 'obj'
}

export function isFormulaRecord(value: FormulaValue): value is FormulaRecord {
  return typeof value === 'object' && value !== null && !isFormulaArray(value) && value.kind === 'record'
}

export function isFormulaFunction(value: FormulaValue): value is FormulaFunction {
  return typeof value === 'object' && value !== null && !isFormulaArray(value) && value.kind === 'fn'
}

export function unwrapHostValue(value: FormulaValue): UnwrappedValue {
  let result = value
  while (isHostObject(result)) {
    if (!result.toValue) throw new FormulaError(result.whyNoValue ?? 'This object has no value')
    spendStepsInRun(1)
    result = result.toValue()
  }
  return result
}

function textToNumber(text: string): number {
  // Number() reads exactly the numbers that formulas know, but takes a blank text for 0.
  return text.trim() === '' ? Number.NaN : Number(text)
}

/** `what` names the value in the error. */
export function toFormulaNumber(value: FormulaValue, what = 'value'): number {
  if (typeof value === 'number') return value
  const plain = unwrapHostValue(value)
  if (typeof plain === 'number') return plain
  if (typeof plain === 'boolean') return plain ? 1 : 0
  if (isFormulaArray(plain) && plain.length > 0) return toFormulaNumber(plain[0], what)
  const number = typeof plain === 'string' ? textToNumber(plain) : Number.NaN
  if (Number.isNaN(number)) throw new FormulaError(`Expected a number for ${what}`)
  return number
}

export function toFormulaNumbers(value: FormulaValue): number[] {
  const plain = unwrapHostValue(value)
  return isFormulaArray(plain) ? plain.map((item) => toFormulaNumber(item)) : [toFormulaNumber(plain)]
}

/** The whole part of a number, as positions are given. */
export function toFormulaInteger(value: FormulaValue, what?: string): number {
  return Math.trunc(toFormulaNumber(value, what))
}

function arrayToText(array: FormulaArray, depth: number): string {
  spendWalk(array.length)
  let text = ''
  for (const [index, item] of array.entries()) {
    const itemText = toFormulaText(item, depth + 1)
    checkTextLength(text.length + itemText.length + 1)
    text += index > 0 ? `,${itemText}` : itemText
  }
  return text
}

export function toFormulaText(value: FormulaValue, depth = 0): string {
  checkValueNesting(depth)
  const plain = unwrapHostValue(value)
  if (typeof plain === 'string') return plain
  if (isFormulaArray(plain)) return arrayToText(plain, depth)
  if (isFormulaRecord(plain) || isFormulaFunction(plain)) {
    throw new FormulaError('Only plain values can be converted to text')
  }
  return String(plain)
}

/** Arrays are truthy, also empty ones. */
export function isFormulaTruthy(value: FormulaValue): boolean {
  return Boolean(isHostObject(value) && value.toValue ? unwrapHostValue(value) : value)
}

export function formulaEquals(a: FormulaValue, b: FormulaValue): boolean {
  const left = unwrapHostValue(a)
  const right = unwrapHostValue(b)
  if (!isFormulaArray(left) || !isFormulaArray(right)) return left === right
  if (left.length !== right.length) return false
  spendWalk(left.length)
  return left.every((item, index) => formulaEquals(item, right[index]))
}

function checkRecordSize(size: number): void {
  if (size > FORMULA_LIMITS.items) throw new FormulaError('Formula object size limit exceeded')
}

/** Holds a value to the size limits. Each value that it finds inside costs a step. */
export function checkFormulaValue(value: FormulaValue, depth = 0): void {
  spendStep()
  checkValueNesting(depth)
  if (typeof value === 'string') checkTextLength(value.length)
  if (typeof value !== 'object' || value === null) return
  if (isFormulaArray(value)) {
    checkArrayLength(value.length)
    for (const item of value) checkFormulaValue(item, depth + 1)
  } else if (value.kind === 'record') {
    checkRecordSize(value.entries.size)
    for (const item of value.entries.values()) checkFormulaValue(item, depth + 1)
  }
}
