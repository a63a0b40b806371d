import type { AnimatedProperty, TimeModifier, WiggleModifier } from '../../records/property-types.ts'
import { isColor, isVec3 } from '../../records/value-predicates.ts'
import type { PropertyValue } from '../../records/value-types.ts'
import { interpolateKeyframes } from '../keyframe-interpolation.ts'
import { addAmounts, addToColor } from './axes.ts'
import { modifierSeed, smoothNoise } from './smooth-noise.ts'

/** A setting of a modifier at a time, without modifiers of its own. */
export function settingAt(setting: AnimatedProperty<number> | undefined, t: number, absent = 0): number {
  return setting ? interpolateKeyframes(setting, t) : absent
}

/** Moves the value about by smooth noise. */
export function applyWiggle(value: PropertyValue, t: number, modifier: WiggleModifier): PropertyValue {
  const frequency = Math.max(0, settingAt(modifier.frequency, t))
  const amplitude = settingAt(modifier.amplitude, t)
  if (frequency < 1e-9 || Math.abs(amplitude) < 1e-9) return value
  const { id, axis } = modifier
  const x = (t + settingAt(modifier.phase, t)) * frequency
  const first = amplitude * smoothNoise(x, modifierSeed(id, 1))
  if (typeof value === 'number') return value + first
  const isLinked = axis === 'linked' && !isColor(value)
  const second = isLinked ? first : amplitude * smoothNoise(x, modifierSeed(id, 2))
  const third = isLinked || !(isVec3(value) || isColor(value)) ? first : amplitude * smoothNoise(x, modifierSeed(id, 3))
  return isColor(value) ? addToColor(value, first, second, third) : addAmounts(value, axis, first, second, third)
}

/** Adds an amount that grows evenly with time. Its rates can't be animated. */
export function applyTimeDrift(value: PropertyValue, t: number, modifier: TimeModifier): PropertyValue {
  const rate = modifier.multiplier.value
  const isUnlinked = modifier.axis === 'unlinked'
  const rateY = isUnlinked ? (modifier.multiplierY?.value ?? rate) : rate
  const rateZ = isUnlinked ? (modifier.multiplierZ?.value ?? rate) : rate
  return addAmounts(value, modifier.axis, rate * t, rateY * t, rateZ * t)
}
