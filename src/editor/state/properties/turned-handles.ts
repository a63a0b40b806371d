import { arrivingHandle, leavingHandle } from '../../../document/evaluation/ease-curve.ts'
import { channelOf, channelsOf } from '../../../document/evaluation/keyframe-interpolation.ts'
import { isSpatialSegment } from '../../../document/evaluation/spatial-curve.ts'
import { arrayToVector, subtractVectors, vectorLength } from '../../../document/geometry/vectors.ts'
import type { ChannelHandles, ChannelName, EaseHandle, Keyframe } from '../../../document/records/property-types.ts'
import type { Vector } from '../../../document/records/value-types.ts'

type Turn = (vector: Vector) => Vector
type NamedHandle = readonly [ChannelName, EaseHandle]

/** Below this share of the whole way, a component counts as one that doesn't change. */
const FLAT = 1e-9

/**
 * The handles at one end of a straight way, seen in turned axes: their ends turn with the way. `base` is the end that
 * they belong to. Null where no handles lead along the same way.
 */
function turnedHandles(
  way: Vector,
  turn: Turn,
  base: 0 | 1,
  handleOf: (channel: ChannelName) => Readonly<EaseHandle>,
  isEven: (channel: ChannelName) => boolean,
): NamedHandle[] | null {
  const channels = channelsOf(way)
  const eased = channels.filter((channel) => !isEven(channel))
  const { x } = handleOf(eased[0] ?? 'x')
  if (eased.some((channel) => Math.abs(handleOf(channel).x - x) > FLAT)) return null
  // What moves evenly does so with handles of any length.
  const heightOf = (channel: ChannelName) => (isEven(channel) ? x : handleOf(channel).y)
  const ends = channels.map((channel) => (heightOf(channel) - base) * channelOf(way, channel))
  const [end, turnedWay] = [turn(arrayToVector(ends, way)), turn(way)]
  const least = FLAT * (vectorLength(turnedWay) + vectorLength(end))
  const isLost = (channel: ChannelName) =>
    Math.abs(channelOf(turnedWay, channel)) <= least && Math.abs(channelOf(end, channel)) > least
  if (channels.some(isLost)) return null
  return channels.map((channel) => {
    const change = channelOf(turnedWay, channel)
    return [channel, { x, y: base + (Math.abs(change) <= least ? 0 : channelOf(end, channel) / change) }]
  })
}

function withHandles(key: Keyframe<Vector>, side: keyof ChannelHandles, handles: readonly NamedHandle[]) {
  const channelHandles = { ...key.channelHandles }
  for (const [channel, handle] of handles) channelHandles[channel] = { ...channelHandles[channel], [side]: handle }
  return { ...key, channelHandles }
}

/**
 * Where the components of a position are timed one by one, they get the handles that lead along the same way in turned
 * axes. The values stay as they are, and so do the handles of curved ways, of which there are no such.
 */
export function turnChannelHandles(keyframes: readonly Keyframe<Vector>[], turn: Turn): Keyframe<Vector>[] {
  const turned = [...keyframes]
  keyframes.slice(1).forEach((to, index) => {
    const from = keyframes[index]!
    const isTimedApart = from.easing !== 'hold' && (from.channelHandles ?? to.channelHandles) !== undefined
    if (!isTimedApart || isSpatialSegment(from, to)) return
    const way = subtractVectors(to.value, from.value)
    const isEven = (channel: ChannelName) =>
      channelOf(way, channel) === 0 ||
      [leavingHandle(from, channel), arrivingHandle(to, channel)].every(({ x, y }) => Math.abs(x - y) <= FLAT)
    const leaving = turnedHandles(way, turn, 0, (channel) => leavingHandle(from, channel), isEven)
    const arriving = turnedHandles(way, turn, 1, (channel) => arrivingHandle(to, channel), isEven)
    if (!leaving || !arriving) return
    turned[index] = withHandles(turned[index]!, 'outHandle', leaving)
    turned[index + 1] = withHandles(turned[index + 1]!, 'inHandle', arriving)
  })
  return turned
}
