import type { AnimatedProperty, Keyframe, TimeModifier, WiggleModifier } from '../../records/property-types.ts'
import { isColor, isVec3 } from '../../records/value-predicates.ts'
import type { PropertyValue } from '../../records/value-types.ts'
import { interpolateKeyframes, keyIndexAt } from '../keyframe-interpolation.ts'
import { addAmounts, addToColor } from './axes.ts'
import { modifierSeed, smoothNoise } from './smooth-noise.ts'

/** A setting of a modifier at a time, without modifiers of its own. */
export function settingAt(setting: AnimatedProperty<number> | undefined, t: number, absent = 0): number {
  return setting ? interpolateKeyframes(setting, t) : absent
}

/** In each part between keyframes. */
const STEPS_OF_SUM = 16

function roundsBetween(rate: AnimatedProperty<number>, from: number, to: number): number {
  const step = (to - from) / STEPS_OF_SUM
  let rounds = 0
  for (let i = 0; i < STEPS_OF_SUM; i++) rounds += step * settingAt(rate, from + (i + 0.5) * step)
  return rounds
}

/** The rounds from the first keyframe to each. A baked rate has thousands, and is asked for in every frame. */
const roundsToKeys = new WeakMap<readonly Keyframe[], Float64Array>()

function roundsToKey(rate: AnimatedProperty<number>, index: number): number {
  const { keyframes } = rate
  let sums = roundsToKeys.get(keyframes)
  if (!sums) {
    sums = new Float64Array(keyframes.length)
    for (let i = 1; i < sums.length; i++) {
      sums[i] = sums[i - 1]! + roundsBetween(rate, keyframes[i - 1]!.time, keyframes[i]!.time)
    }
    roundsToKeys.set(keyframes, sums)
  }
  return sums[index]!
}

/**
 * How many rounds something has made by a time that makes `rate` of them each second. When the rate changes, only later
 * rounds do. `lead` is how long ago it began at time 0.
 */
export function roundsAt(rate: AnimatedProperty<number>, t: number, lead = 0): number {
  const { keyframes } = rate
  const first = keyframes[0]
  if (!first || t <= first.time) return (t + lead) * settingAt(rate, t)
  const index = keyIndexAt(keyframes, t)
  const sinceFirst = roundsToKey(rate, index) + roundsBetween(rate, keyframes[index]!.time, t)
  return (first.time + lead) * first.value + sinceFirst
}

/**
 * When the step began that is shown at `t`, with `rate` steps a second. A rate that changes does so only for later steps:
 * time never goes back.
 */
export function stepAt(rate: AnimatedProperty<number>, t: number): number {
  const now = settingAt(rate, t)
  if (now <= 1e-9) return t
  const first = rate.keyframes[0]
  // The nudge keeps a time that lies on a frame from falling into the one before.
  if (!first || t <= first.time) return Math.floor(t * now + 1e-6) / now
  const step = Math.floor(roundsAt(rate, t) + 1e-6)
  if (roundsAt(rate, first.time) >= step) return first.value > 1e-9 ? step / first.value : first.time
  let [before, begun] = [first.time, t]
  while (begun - before > 1e-9) {
    const middle = (before + begun) / 2
    if (roundsAt(rate, middle) >= step) begun = middle
    else before = middle
  }
  return begun
}

/** Moves the value about by smooth noise. */
export function applyWiggle(value: PropertyValue, t: number, modifier: WiggleModifier): PropertyValue {
  const { id, axis, frequency } = modifier
  const amplitude = settingAt(modifier.amplitude, t)
  const isStill = frequency.keyframes.length === 0 && frequency.value < 1e-9
  if (isStill || Math.abs(amplitude) < 1e-9) return value
  const x = roundsAt(frequency, t, settingAt(modifier.phase, t))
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
