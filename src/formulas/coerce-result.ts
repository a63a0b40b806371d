import type { EnumDescriptor } from '../document/effects/discrete-options.ts'
import { arrayToVector, isVector, vectorZ } from '../document/geometry/vectors.ts'
import { isColor } from '../document/records/value-predicates.ts'
import type { Color, PropertyValue } from '../document/records/value-types.ts'
import {
  type FormulaValue,
  isFormulaArray,
  toFormulaNumber,
  toFormulaNumbers,
  type UnwrappedValue,
  unwrapHostValue,
} from './formula-values.ts'
import { FormulaError } from './formula-vocabulary.ts'

function unwrapResult(result: FormulaValue): UnwrappedValue {
  const value = unwrapHostValue(result)
  if (value === undefined || value === null) throw new FormulaError('The formula has no result')
  return value
}

/** Of several numbers, the sum: one that isn't finite spoils it. */
function checkFinite(sum: number): void {
  if (!Number.isFinite(sum)) throw new FormulaError('The result is not a finite number')
}

function toColor(numbers: readonly number[], template: Color): Color {
  const [r, g, b, a = template.a] = numbers
  if (r === undefined || g === undefined || b === undefined) {
    throw new FormulaError('A color needs an [r, g, b, a] array (0 to 1)')
  }
  checkFinite(r + g + b + a)
  const hold = (channel: number) => Math.max(0, Math.min(1, channel))
  return { r: hold(r), g: hold(g), b: hold(b), a: hold(a) }
}

/** The result as a value of the same kind as `template`, which also fills what is missing. */
export function coerceFormulaResult(result: FormulaValue, template: PropertyValue): PropertyValue {
  const value = unwrapResult(result)
  if (typeof template === 'number') {
    const number = toFormulaNumber(value, 'the result')
    checkFinite(number)
    return number
  }
  if (typeof template === 'boolean') {
    if (typeof value !== 'boolean') throw new FormulaError('A checkbox needs true or false')
    return value
  }
  if (isVector(template)) {
    const numbers = toFormulaNumbers(value)
    if (numbers.length === 0) throw new FormulaError('Expected a number for the result')
    const vector = arrayToVector(numbers, template)
    checkFinite(vector.x + vector.y + vectorZ(vector))
    return vector
  }
  if (!isColor(template)) return template
  return toColor(typeof value === 'string' ? [] : toFormulaNumbers(value), template)
}

function toCheckbox(value: UnwrappedValue, isNumeric: boolean): PropertyValue {
  let isChecked: boolean
  if (typeof value === 'boolean') isChecked = value
  else if (typeof value === 'number' && Number.isFinite(value)) isChecked = value !== 0
  else if (value === 'true' || value === 'false') isChecked = value === 'true'
  else throw new FormulaError('A checkbox needs true or false')
  if (!isNumeric) return isChecked
  return isChecked ? 1 : 0
}

function indexOfText(text: string, { values = [], labels = [], aliases = {} }: EnumDescriptor): number {
  const meant = Object.hasOwn(aliases, text) ? aliases[text]! : text
  const exact = values.indexOf(meant)
  if (exact >= 0) return exact
  const lowerCase = text.trim().toLowerCase()
  const byLabel = labels.findIndex((label) => label.toLowerCase() === lowerCase)
  const found = byLabel >= 0 ? byLabel : values.findIndex((option) => option.toLowerCase() === lowerCase)
  if (found >= 0) return found
  throw new FormulaError(`"${text}" is not an option of this dropdown (options: ${labels.join(', ')})`)
}

function optionIndex(value: UnwrappedValue, descriptor: EnumDescriptor, count: number): number {
  const isName = typeof value === 'string' && (value.trim() === '' || Number.isNaN(Number(value)))
  if (isName) return indexOfText(value, descriptor)
  if (isFormulaArray(value)) throw new FormulaError('A dropdown needs a single option index')
  const number = toFormulaNumber(value, 'the dropdown index')
  if (!Number.isFinite(number)) throw new FormulaError('The dropdown index is not a finite number')
  return Math.max(0, Math.min(count - 1, Math.round(number)))
}

/** The option that the result means, as it is stored. */
export function coerceEnumResult(descriptor: EnumDescriptor, result: FormulaValue): PropertyValue {
  const value = unwrapResult(result)
  if (descriptor.kind === 'checkbox') return toCheckbox(value, descriptor.numeric)
  const { values = [] } = descriptor
  if (values.length === 0) throw new FormulaError('This dropdown has no options')
  const option = values[optionIndex(value, descriptor, values.length)]!
  if (descriptor.boolean) return option === 'true'
  return descriptor.numeric ? Number(option) : option
}
