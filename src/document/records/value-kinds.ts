import type { ModifierKind } from './property-types.ts'
import { isColor, isPathValue, isVec2, isVec3 } from './value-predicates.ts'

export type ValueKind =
  | 'number'
  | 'boolean'
  | 'string'
  | 'vec3'
  | 'vec2'
  | 'color'
  | 'path'
  | 'gradient'
  | 'unsupported'

/** In menu order. `textvar` is offered for text content alone and is no member. */
export const MODIFIER_KINDS: readonly ModifierKind[] = [
  'wiggle',
  'time',
  'parent',
  'formula',
  'loop',
  'bounce',
  'overshoot',
  'audio',
  'framedrop',
]

/** What values that step from key to key accept. */
export const HOLD_MODIFIER_KINDS: readonly ModifierKind[] = ['loop', 'formula']

const MODIFIER_KINDS_BY_VALUE: Readonly<Record<ValueKind, readonly ModifierKind[]>> = {
  number: MODIFIER_KINDS,
  vec2: MODIFIER_KINDS,
  vec3: MODIFIER_KINDS,
  color: ['parent', 'formula', 'framedrop'],
  boolean: HOLD_MODIFIER_KINDS,
  path: ['loop', 'bounce', 'overshoot', 'framedrop'],
  gradient: ['loop', 'framedrop'],
  string: ['loop', 'framedrop'],
  unsupported: [],
}

function isGradientStop(value: unknown): boolean {
  const stop = value as { pos?: unknown; color?: unknown } | null
  return typeof stop?.pos === 'number' && isColor(stop.color)
}

export function valueTypeOf(value: unknown): ValueKind {
  if (typeof value === 'number' || typeof value === 'boolean' || typeof value === 'string') {
    return typeof value as 'number' | 'boolean' | 'string'
  }
  if (isVec3(value)) return 'vec3'
  if (isVec2(value)) return 'vec2'
  if (isColor(value)) return 'color'
  if (isPathValue(value)) return 'path'
  return Array.isArray(value) && value.every(isGradientStop) ? 'gradient' : 'unsupported'
}

export function isNumericType(kind: ValueKind): boolean {
  return kind === 'number' || isVectorType(kind)
}

export function isVectorType(kind: ValueKind): boolean {
  return kind === 'vec2' || kind === 'vec3'
}

export function modifierKindsForType(kind: ValueKind): readonly ModifierKind[] {
  return MODIFIER_KINDS_BY_VALUE[kind]
}
