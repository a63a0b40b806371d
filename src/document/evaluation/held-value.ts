import { heldValueAt, isAnimatedProperty } from '../records/discrete-properties.ts'
import type { Discrete } from '../records/layer-types.ts'
import type { AnimatedProperty } from '../records/property-types.ts'
import type { PropertyValue } from '../records/value-types.ts'
import { evaluateProperty } from './evaluate-property.ts'
import type { EvaluationContext } from './evaluation-context.ts'

/** A property's value with its modifiers, stepping from key to key whatever easing the keys have. */
export function evaluateHeldProperty<T extends PropertyValue>(
  property: AnimatedProperty<T>,
  t: number,
  context: EvaluationContext,
): T {
  if (!property.modifiers?.length) return heldValueAt<T>(property, t)
  return evaluateProperty(property.holdOnly ? property : { ...property, holdOnly: true }, t, context)
}

/** A setting that is either stored plain or keyed. */
export function heldDiscreteValue<T extends PropertyValue>(
  value: Discrete<T>,
  t: number,
  context: EvaluationContext,
): T {
  return isAnimatedProperty(value) ? evaluateHeldProperty(value as AnimatedProperty<T>, t, context) : value
}
