import { channelOf, channelsOf } from '../../../document/evaluation/keyframe-interpolation.ts'
import type { ChannelName, EaseHandle, Keyframe } from '../../../document/records/property-types.ts'
import type { PropertyValue } from '../../../document/records/value-types.ts'

// Where keyframes are removed, those on both sides of the gap become neighbours. A handle is a fraction of the change to
// the next keyframe: one that reaches far beyond a small change would reach as many times beyond a large one.

function numbersOf(value: PropertyValue, channel?: ChannelName): number[] {
  if (channel) return [channelOf(value, channel)]
  return typeof value === 'number' ? [value] : channelsOf(value).map((name) => channelOf(value, name))
}

/** How much of the change from `key` to `other` there is in the change to `former`; 1 for what has no numbers. */
function shareOfChange(key: Keyframe, former: Keyframe, other: Keyframe, channel?: ChannelName): number {
  const start = numbersOf(key.value, channel)
  if (start.length === 0) return 1
  const changeTo = (end: Keyframe) => numbersOf(end.value, channel).map((number, at) => number - (start[at] ?? 0))
  const change = changeTo(other)
  const product = changeTo(former).reduce((sum, number, at) => sum + number * (change[at] ?? 0), 0)
  const square = change.reduce((sum, number) => sum + number * number, 0)
  return square > 1e-12 ? product / square : 0
}

/** `key` with a handle that reaches as far in time and value towards `other` as it did towards `former`. */
function keepReach(key: Keyframe, former: Keyframe, other: Keyframe, side: 'inHandle' | 'outHandle'): Keyframe {
  const origin = side === 'outHandle' ? 0 : 1
  const share = (former.time - key.time) / (other.time - key.time)
  const placed = (handle: EaseHandle | undefined, channel?: ChannelName) => {
    if (!handle || (handle.y >= 0 && handle.y <= 1)) return handle
    const y = origin + (handle.y - origin) * shareOfChange(key, former, other, channel)
    return { x: origin + (handle.x - origin) * share, y }
  }
  const kept = { ...key, ...(key[side] && { [side]: placed(key[side]) }) }
  if (!key.channelHandles) return kept
  const channels = Object.entries(key.channelHandles).map(([name, handles]) => {
    const handle = placed(handles[side], name as ChannelName)
    return [name, { ...handles, ...(handle && { [side]: handle }) }]
  })
  return { ...kept, channelHandles: Object.fromEntries(channels) }
}

/** The keyframes without some of them. What reaches beyond the values around a gap does so no farther than before. */
export function withoutKeyframes(keyframes: readonly Keyframe[], ids: ReadonlySet<string>): Keyframe[] {
  const kept: Keyframe[] = []
  let last = -1
  for (const [index, key] of keyframes.entries()) {
    if (ids.has(key.id)) continue
    const isBesideGap = last >= 0 && index > last + 1
    if (isBesideGap) kept.push(keepReach(kept.pop()!, keyframes[last + 1]!, key, 'outHandle'))
    kept.push(isBesideGap ? keepReach(key, keyframes[index - 1]!, keyframes[last]!, 'inHandle') : key)
    last = index
  }
  return kept
}
