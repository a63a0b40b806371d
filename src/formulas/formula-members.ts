import { ARRAY_METHODS } from './array-methods.ts'
import type { FormulaRunner } from './formula-runner.ts'
import {
  COMPONENT_INDEX,
  type FormulaFunction,
  type FormulaValue,
  isFormulaArray,
  isFormulaRecord,
  isHostObject,
  makeHostFunction,
  toFormulaInteger,
  unwrapHostValue,
} from './formula-values.ts'
import { checkMemberName, FormulaError } from './formula-vocabulary.ts'
import { numberToFixed, TEXT_METHODS } from './text-methods.ts'

const DIGITS = /^\d+$/

/** A member that is no method. */
function readMember(value: FormulaValue, name: string): FormulaValue {
  checkMemberName(name)
  if (isFormulaRecord(value)) return value.entries.get(name)
  const component = COMPONENT_INDEX.get(name)
  if (isHostObject(value) && (component === undefined || !value.toValue)) return value.get(name)
  const plain = unwrapHostValue(value)
  if (isFormulaArray(plain) && component !== undefined) {
    if (component >= plain.length) throw new FormulaError(`This value has no ${name} component`)
    return plain[component]
  }
  if (name === 'length' && (typeof plain === 'string' || isFormulaArray(plain))) return plain.length
  if (plain === null || plain === undefined) throw new FormulaError(`Cannot read "${name}" of ${plain}`)
  throw new FormulaError(`"${name}" is not a property of this value`)
}

function readMethod(value: FormulaValue, name: string, run: FormulaRunner): FormulaFunction | null {
  if (isFormulaArray(value)) {
    const method = ARRAY_METHODS.get(name)
    return method ? makeHostFunction((args) => method(value, args, run)) : null
  }
  if (typeof value === 'string') {
    const method = TEXT_METHODS.get(name)
    return method ? makeHostFunction((args) => method(value, args, run)) : null
  }
  const isToFixed = typeof value === 'number' && name === 'toFixed'
  return isToFixed ? makeHostFunction(([digits]) => numberToFixed(value, digits)) : null
}

/** What stands behind a dot: of a host object first its own members, then those of the value it stands for. */
export function formulaMember(value: FormulaValue, name: string, run: FormulaRunner): FormulaValue {
  let plain = value
  if (isHostObject(value)) {
    if (!value.toValue) return readMember(value, name)
    try {
      return readMember(value, name)
    } catch (error) {
      if (!(error instanceof FormulaError)) throw error
      plain = unwrapHostValue(value)
    }
  }
  return readMethod(plain, name, run) ?? readMember(plain, name)
}

/** What stands in square brackets. */
export function formulaIndex(value: FormulaValue, index: FormulaValue, run: FormulaRunner): FormulaValue {
  const key = unwrapHostValue(index)
  if (typeof key === 'string') {
    if (!DIGITS.test(key)) {
      checkMemberName(key)
      return formulaMember(value, key, run)
    }
    if (isFormulaRecord(value)) return value.entries.get(key)
    if (isHostObject(value)) return value.get(key)
  }
  const list = isHostObject(value) && !value.toValue ? null : unwrapHostValue(value)
  if (typeof list !== 'string' && !isFormulaArray(list)) throw new FormulaError('Only arrays can be indexed')
  return list[toFormulaInteger(key, 'an index')]
}
