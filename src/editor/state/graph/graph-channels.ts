/*
 * Decides which curves a property has and how a curve reads and writes its part of a value. The
 * channel objects are built once and shared, and `graphChannelsOf` picks a fixed list by the kind
 * of value, so it can be compared and passed around cheaply. `hasGraph` puts the checks on layer
 * and path in front of that, and `matchChannel` pairs channels across properties of different
 * kinds.
 */
import { channelOf } from '../../../document/evaluation/keyframe-interpolation.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import type { AnimatedProperty } from '../../../document/records/property-types.ts'
import { isColor, isVec2, isVec3 } from '../../../document/records/value-predicates.ts'
import type { PropertyValue } from '../../../document/records/value-types.ts'
import type { HandleChannel } from '../properties/handle-anchors.ts'
import { isHoldOnlyProperty } from '../properties/property-access.ts'

/** A component of a value that is drawn as a curve. */
export interface GraphChannel {
  key: HandleChannel
  label: string
  /** Where the curve has no colour of its own. */
  color: string
  get: (value: PropertyValue) => number
  /** A copy of the value with the component replaced. */
  set: (value: PropertyValue, component: number) => PropertyValue
}

/**
 * Leaves out 'v', since a plain number has no component to look up by key.
 */
function componentChannel(key: Exclude<HandleChannel, 'v'>, color: string): GraphChannel {
  return {
    key,
    label: key.toUpperCase(),
    color,
    get: (value) => channelOf(value, key),
    // The spread keeps the other components and leaves the given value unchanged: with key 'y', {
    // x: 1, y: 2 } and 5 give { x: 1, y: 5 }.
    set: (value, component) => ({ ...(value as object), [key]: component }) as PropertyValue,
  }
}

const [X, Y, Z] = (['x', 'y', 'z'] as const).map((key) => componentChannel(key, `var(--color-graph-${key})`)) as [
  GraphChannel,
  GraphChannel,
  GraphChannel,
]
const VEC2_CHANNELS: readonly GraphChannel[] = [X, Y]
const VEC3_CHANNELS: readonly GraphChannel[] = [X, Y, Z]
const COLOR_CHANNELS: readonly GraphChannel[] = [
  componentChannel('r', 'var(--color-graph-x)'),
  componentChannel('g', 'var(--color-graph-y)'),
  componentChannel('b', 'var(--color-graph-z)'),
  componentChannel('a', 'var(--color-graph-a)'),
]
const NUMBER_CHANNELS: readonly GraphChannel[] = [
  {
    key: 'v',
    label: 'Value',
    color: 'var(--color-keyframe)',
    get: (value) => (typeof value === 'number' ? value : 0),
    // The number is the whole value, so nothing of the old one is kept.
    set: (_, component) => component,
  },
]

/** Null for what has no curves: text, paths, choices. */
export function graphChannelsOf({ keyframes, value, holdOnly }: AnimatedProperty): readonly GraphChannel[] | null {
  // The first keyframe stands for all of them; without keyframes the static value decides.
  const first = keyframes[0]?.value ?? value
  if (holdOnly) return null
  // Tested before two components, so that a value passing both tests keeps its z curve.
  if (isVec3(first)) return VEC3_CHANNELS
  if (isVec2(first)) return VEC2_CHANNELS
  if (isColor(first)) return COLOR_CHANNELS
  return typeof first === 'number' ? NUMBER_CHANNELS : null
}

export function hasGraph(
  layer: Layer | null | undefined,
  path: string,
  property: AnimatedProperty | null | undefined,
): boolean {
  return !!layer && !!property && !isHoldOnlyProperty(layer, path) && graphChannelsOf(property) !== null
}

/** The channel that joins in when that of another property is pressed. */
export function matchChannel<Channel extends { key: HandleChannel }>(
  channels: readonly Channel[],
  key: HandleChannel,
): Channel | null {
  const same = channels.find((channel) => channel.key === key)
  // A y or z pairs only with itself: 'y' against a plain number gives null.
  if (same || key === 'y' || key === 'z') return same ?? null
  // Other keys fall back to the leading channel: 'r' against a position gives 'x', 'x' against a
  // colour gives 'r'.
  return (
    channels.find((channel) => channel.key === 'x' || channel.key === 'v') ??
    channels.find((channel) => channel.key !== 'y' && channel.key !== 'z') ??
    null
  )
}
