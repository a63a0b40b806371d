import type { Discrete } from './layer-types.ts'
import type { AnimatedProperty } from './property-types.ts'
import type { PropertyValue } from './value-types.ts'

/** The layer paths whose values step from key to key and are stored plain until they are keyed. */
export const DISCRETE_PROPERTY_PATHS: readonly string[] = [
  'blendMode',
  'props.shape.strokeCap',
  'props.shape.strokeJoin',
  'props.shape.closed',
  'props.shape.respectArrays',
  'props.shape.strokePosition',
  'props.shape.fillOverStroke',
]

export function isAnimatedProperty(value: unknown): value is AnimatedProperty {
  return typeof value === 'object' && value !== null && 'keyframes' in value
}

/** The value without interpolation or modifiers: that of the last key at or before the time. */
export function heldValueAt<T extends PropertyValue>(value: Discrete<T>, time: number): T {
  if (!isAnimatedProperty(value)) return value
  const { keyframes } = value as AnimatedProperty<T>
  const held = keyframes.findLast((key) => key.time <= time) ?? keyframes[0]
  return held ? held.value : (value.value as T)
}
