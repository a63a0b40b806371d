import { isSameValue } from '../../base/same-value.ts'
import { slerpEulerXYZ } from '../geometry/orientation.ts'
import { isVector } from '../geometry/vectors.ts'
import type { AnimatedProperty, ChannelName, Keyframe } from '../records/property-types.ts'
import { hasReached } from '../records/time-reached.ts'
import { isColor, isPathValue, isVec2, isVec3 } from '../records/value-predicates.ts'
import type { PropertyValue } from '../records/value-types.ts'
import { easeSegment } from './ease-curve.ts'
import { spatialBezierValue } from './spatial-curve.ts'
import { blendValues } from './value-arithmetic.ts'

const VEC2_CHANNELS: readonly ChannelName[] = ['x', 'y']
const VEC3_CHANNELS: readonly ChannelName[] = ['x', 'y', 'z']
const COLOR_CHANNELS: readonly ChannelName[] = ['r', 'g', 'b', 'a']
const NO_CHANNELS: readonly ChannelName[] = []

/** The channels of a value that can be timed one by one. */
export function channelsOf(value: PropertyValue): readonly ChannelName[] {
  if (isVec3(value)) return VEC3_CHANNELS
  if (isVec2(value)) return VEC2_CHANNELS
  return isColor(value) ? COLOR_CHANNELS : NO_CHANNELS
}

/** One channel of a value that has it. */
export function channelOf(value: PropertyValue, channel: ChannelName): number {
  return (value as unknown as Record<ChannelName, number | undefined>)[channel] ?? 0
}

/** The last key at or before the time; -1 before the first. Long lists are searched by halving. */
export function keyIndexAt(keyframes: readonly Keyframe[], t: number): number {
  let low = -1
  let high = keyframes.length
  while (high - low > 1) {
    const middle = (low + high) >> 1
    if (hasReached(t, keyframes[middle]!.time)) low = middle
    else high = middle
  }
  return low
}

/** Whether the keys give up a held value for another one between two times, of which the first is the earlier one. */
export function leavesHold({ keyframes, holdOnly }: AnimatedProperty, from: number, to: number): boolean {
  const [first, last] = [keyIndexAt(keyframes, from), keyIndexAt(keyframes, to)]
  return keyframes.slice(first + 1, last + 1).some((key, index) => {
    const before = keyframes[first + index]
    return before && (holdOnly || before.easing === 'hold') && !isSameValue(before.value, key.value)
  })
}

/** The value that the keys alone give, without modifiers. */
export function interpolateKeyframes<T extends PropertyValue>(property: AnimatedProperty<T>, t: number): T {
  const { keyframes } = property
  const count = keyframes.length
  if (count === 0) return property.value
  const first = keyframes[0]!
  if (count === 1 || t <= first.time) return first.value
  const last = keyframes[count - 1]!
  if (hasReached(t, last.time)) return last.value
  const index = keyIndexAt(keyframes, t)
  const left = keyframes[index] ?? first
  if (property.holdOnly) return left.value
  const right = keyframes[index + 1]!
  return interpolateSegment(left, right, segmentProgress(left, right, t)) as T
}

/** The value between two neighbouring keys after the fraction `u` of their time, with their easing. */
export function interpolateSegment(left: Keyframe, right: Keyframe, u: number): PropertyValue {
  const value = interpolateKeyPair(left, right, easeSegment(left, right, u))
  if (!left.channelHandles && !right.channelHandles) return value
  return timeChannels(left, right, u, value)
}

/** As `interpolateKeyframes`, but an orientation turns the shortest way. */
export function interpolateKeyframesForPath<T extends PropertyValue>(
  property: AnimatedProperty<T>,
  t: number,
  path: string | undefined,
): T {
  if (path !== 'transform.orientation' || property.holdOnly) return interpolateKeyframes(property, t)
  const { keyframes } = property
  const index = keyIndexAt(keyframes, t)
  const left = keyframes[index]
  const right = keyframes[index + 1]
  if (!left || !right || t === keyframes[0]!.time) return interpolateKeyframes(property, t)
  const a = left.value
  const b = right.value
  if (left.channelHandles || right.channelHandles || !isVec3(a) || !isVec3(b)) return interpolateKeyframes(property, t)
  const e = easeSegment(left, right, segmentProgress(left, right, t))
  if (e === 0 || (a.x === b.x && a.y === b.y && a.z === b.z)) return a
  return e === 1 ? b : (slerpEulerXYZ(a, b, e) as PropertyValue as T)
}

function segmentProgress(left: Keyframe, right: Keyframe, t: number): number {
  const duration = right.time - left.time
  return duration > 1e-9 ? Math.max(0, t - left.time) / duration : 1
}

/** The blend of two neighbouring keys at an eased progress. What can't be blended steps at the end. */
export function interpolateKeyPair(left: Keyframe, right: Keyframe, e: number): PropertyValue {
  const a = left.value
  const b = right.value
  if (typeof a === 'number' && typeof b === 'number') return a + (b - a) * e
  // A held path stays the same record, by which the caches of its pixels know it.
  if (e === 0 && isPathValue(a)) return a
  if (isVector(a) && isVector(b)) return spatialBezierValue(left, right, e)
  return blendValues(a, b, e) ?? (e < 1 ? a : b)
}

/** Gives each channel that has handles of its own the value of its own timing. */
function timeChannels(left: Keyframe, right: Keyframe, u: number, value: PropertyValue): PropertyValue {
  const channels = channelsOf(value)
  if (channels.length === 0) return value
  const timed = { ...(value as object) } as Record<string, number>
  for (const channel of channels) {
    if (!left.channelHandles?.[channel] && !right.channelHandles?.[channel]) continue
    const own = interpolateKeyPair(left, right, easeSegment(left, right, u, channel))
    timed[channel] = channelOf(own, channel)
  }
  return timed as unknown as PropertyValue
}
