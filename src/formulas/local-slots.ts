import {
  checkFormulaValue,
  COMPONENT_INDEX,
  type FormulaArray,
  type FormulaRecord,
  type FormulaValue,
  isFormulaArray,
  toFormulaText,
} from './formula-values.ts'
import { checkMemberName, FORMULA_LIMITS, FormulaError } from './formula-vocabulary.ts'

/** A place in an array or object that a formula made itself. */
export type LocalSlot =
  | { readonly array: FormulaValue[]; readonly index: number }
  | { readonly record: FormulaRecord; readonly name: string }

function arrayIndex(key: string): number {
  const index = COMPONENT_INDEX.get(key) ?? (key.trim() === '' ? Number.NaN : Number(key))
  const isIndex = Number.isInteger(index) && index >= 0 && index < FORMULA_LIMITS.items
  if (!isIndex) throw new FormulaError('Invalid local array index')
  return index
}

/** `owner` is null when it belongs to the system. */
export function localSlot(owner: FormulaArray | FormulaRecord | null, key: FormulaValue): LocalSlot {
  const name = toFormulaText(key)
  checkMemberName(name)
  if (!owner) throw new FormulaError('Host properties are read-only')
  // Only arrays that a formula made get here, and those may change.
  return isFormulaArray(owner) ? { array: owner as FormulaValue[], index: arrayIndex(name) } : { record: owner, name }
}

export function readSlot(slot: LocalSlot): FormulaValue {
  return 'array' in slot ? slot.array[slot.index] : slot.record.entries.get(slot.name)
}

export function writeSlot(slot: LocalSlot, value: FormulaValue): void {
  if ('record' in slot) {
    slot.record.entries.set(slot.name, value)
    checkFormulaValue(slot.record)
    return
  }
  const { array, index } = slot
  while (array.length < index) array.push(undefined)
  array[index] = value
  checkFormulaValue(array)
}
