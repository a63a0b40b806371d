import { isSameValue } from '../../../base/same-value.ts'
import { isVector } from '../../geometry/vectors.ts'
import type { AnimatedProperty, LoopModifier, Modifier } from '../../records/property-types.ts'
import { hasReached } from '../../records/time-reached.ts'
import { isModifierEnabled } from '../../records/value-predicates.ts'
import type { PropertyValue } from '../../records/value-types.ts'
import { interpolateKeyframesForPath, leavesHold } from '../keyframe-interpolation.ts'
import { timeOfSteps } from '../open-shutter.ts'
import { addScaledValue, scaleValue } from '../value-arithmetic.ts'
import { settingAt, stepAt } from './drift.ts'

/** The time that a property is read at once its frame drop has had its say. */
export function framedropTime(property: AnimatedProperty, t: number): number {
  const { modifiers } = property
  if (!modifiers) return t
  for (const modifier of modifiers) {
    if (modifier.type !== 'framedrop' || !isModifierEnabled(modifier)) continue
    return settingAt(modifier.frameRate, t) > 1e-9 ? stepAt(modifier.frameRate, timeOfSteps(t)) : t
  }
  return t
}

/** Whether the loop repeats the keyed span at this time, rather than leaving it as it is. */
function isLooped(property: AnimatedProperty, t: number, loop: LoopModifier): boolean {
  const { keyframes } = property
  if (keyframes.length < 2) return false
  const first = keyframes[0]!.time
  const last = keyframes.at(-1)!.time
  if (last - first < 1e-9) return false
  if (t < first) return loop.direction !== 'out'
  // A cycle's last key stands where the next round begins.
  const isBeyond = loop.loopType === 'cycle' ? hasReached(t, last) : t > last
  return isBeyond && loop.direction !== 'in'
}

/** How often the keyed span was repeated by `t`; negative before it. */
function roundAt({ keyframes }: AnimatedProperty, t: number): number {
  const first = keyframes[0]!.time
  // The nudge keeps a round that begins on a frame from counting as the one before.
  return Math.floor((t - first) / (keyframes.at(-1)!.time - first) + 1e-9)
}

/** The time within the keyed span that a loop shows at `t`. */
function loopTime(property: AnimatedProperty, t: number, loop: LoopModifier): number {
  if (loop.loopType === 'continue' || !isLooped(property, t, loop)) return t
  const first = property.keyframes[0]!.time
  const span = property.keyframes.at(-1)!.time - first
  const round = roundAt(property, t)
  const local = Math.max(0, t - first - round * span)
  return first + (loop.loopType === 'pingpong' && round % 2 !== 0 ? span - local : local)
}

/** As `leavesHold`, for a looped value; `jumpsBack` if its first and last key are seen as different ones. */
export function loopJumps(
  property: AnimatedProperty,
  loop: LoopModifier,
  from: number,
  to: number,
  jumpsBack: boolean,
) {
  const [start, end] = [loopTime(property, from, loop), loopTime(property, to, loop)]
  if (start <= end) return leavesHold(property, start, end)
  if (loop.loopType === 'pingpong') return leavesHold(property, end, start)
  // Another round has begun.
  const [first, last] = [property.keyframes[0]!, property.keyframes.at(-1)!]
  if (jumpsBack && loop.loopType === 'cycle' && !isSameValue(first.value, last.value)) return true
  return leavesHold(property, start, last.time) || leavesHold(property, first.time, end)
}

/** Whether a value is only ever held, from one pose to the next. */
export function isPosed({ keyframes, modifiers }: AnimatedProperty): boolean {
  const last = keyframes.at(-1)
  return (
    keyframes.every((key) => key.easing === 'hold' || key === last) &&
    (modifiers ?? []).every((modifier) => modifier.type === 'loop' || !isModifierEnabled(modifier))
  )
}

/** The time at which motion blur sees a looped value: beyond a jump, it is seen as at the frame. */
export function loopViewTime(property: AnimatedProperty, loop: LoopModifier, t: number): number {
  const frameTime = timeOfSteps(t)
  if (frameTime === t) return t
  const [from, to] = t < frameTime ? [t, frameTime] : [frameTime, t]
  return loopJumps(property, loop, from, to, isVector(property.value)) ? frameTime : t
}

/** The time of the key that a value without in-betweens shows, after frame drop and loops. */
export function propertyKeyTime(property: AnimatedProperty, t: number): number {
  const steppedTime = framedropTime(property, t)
  let time = steppedTime
  for (const modifier of property.modifiers ?? []) {
    if (modifier.type === 'loop' && isModifierEnabled(modifier)) time = loopTime(property, steppedTime, modifier)
  }
  return time
}

/** Goes on from the first or last key with the speed that the value has there. */
function continueValue(property: AnimatedProperty, t: number, path: string | undefined): PropertyValue {
  const first = property.keyframes[0]!.time
  const last = property.keyframes.at(-1)!.time
  const step = Math.min(1 / 240, (last - first) / 8)
  const [from, inside] = t > last ? [last, last - step] : [first, first + step]
  const value = interpolateKeyframesForPath(property, from, path)
  const change = addScaledValue(value, interpolateKeyframesForPath(property, inside, path), -1)
  return addScaledValue(value, scaleValue(change, 1 / (from - inside)), t - from)
}

/**
 * The keyed value as a loop repeats it; null for a loop of an unknown type. With the path given, an orientation
 * repeats the same turns that its keys make.
 */
export function applyLoopModifier(
  property: AnimatedProperty,
  t: number,
  loop: LoopModifier,
  path?: string,
): PropertyValue | null {
  if (!isLooped(property, t, loop)) return interpolateKeyframesForPath(property, t, path)
  switch (loop.loopType) {
    case 'cycle':
    case 'pingpong':
      return interpolateKeyframesForPath(property, loopTime(property, t, loop), path)
    case 'offset': {
      const first = property.keyframes[0]!
      const last = property.keyframes.at(-1)!
      const value = interpolateKeyframesForPath(property, loopTime(property, t, loop), path)
      return addScaledValue(value, addScaledValue(last.value, first.value, -1), roundAt(property, t))
    }
    case 'continue':
      return continueValue(property, t, path)
    default:
      return null
  }
}

/** What the keys give before any other modifier: as the last loop shows them, or as they are. */
export function baseValue(
  property: AnimatedProperty,
  modifiers: readonly Modifier[],
  t: number,
  path: string | undefined,
): PropertyValue {
  for (let i = modifiers.length - 1; i >= 0; i--) {
    const modifier = modifiers[i]!
    if (modifier.type !== 'loop') continue
    const value = applyLoopModifier(property, t, modifier, path)
    if (value !== null) return value
    break
  }
  return interpolateKeyframesForPath(property, t, path)
}
