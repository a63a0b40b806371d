import { type EnumDescriptor, enumDescriptorForPath, enumValueIndex } from '../document/effects/discrete-options.ts'
import { isVector, vectorToArray } from '../document/geometry/vectors.ts'
import type { Layer } from '../document/records/layer-types.ts'
import { isColor, isPathValue } from '../document/records/value-predicates.ts'
import type { PropertyValue } from '../document/records/value-types.ts'
import type { FormulaValue } from './formula-values.ts'
import { FormulaError } from './formula-vocabulary.ts'

function toFormulaValue(value: PropertyValue): FormulaValue {
  if (typeof value !== 'object') return value
  if (isVector(value)) return vectorToArray(value)
  if (isColor(value)) return [value.r, value.g, value.b, value.a]
  if (isPathValue(value)) throw new FormulaError("Path values can't be used in a formula")
  return undefined
}

/** Checkboxes are booleans; an option is its position in the menu, from 0. */
function enumToFormulaValue(descriptor: EnumDescriptor, value: PropertyValue): FormulaValue {
  if (descriptor.kind === 'checkbox') return typeof value === 'boolean' ? value : Number(value) > 0.5
  const index = enumValueIndex(descriptor, value)
  if (index >= 0) return index
  const number = descriptor.numeric ? Number(value) : Number.NaN
  const last = Math.max(0, (descriptor.values?.length ?? 0) - 1)
  return Number.isFinite(number) ? Math.max(0, Math.min(last, Math.round(number))) : 0
}

/** The menu that a property steps through; undefined for all others. */
export function formulaDescriptor(layer: Layer | null, path: string | null): EnumDescriptor | undefined {
  const isDiscrete = layer !== null && path !== null && !path.startsWith('transform.')
  return isDiscrete ? enumDescriptorForPath(layer, path) : undefined
}

/** How formulas see a stored value. */
export function presentValue(layer: Layer | null, path: string | null, value: PropertyValue): FormulaValue {
  // Vectors and colours never are options.
  const descriptor = typeof value === 'object' ? undefined : formulaDescriptor(layer, path)
  return descriptor ? enumToFormulaValue(descriptor, value) : toFormulaValue(value)
}
