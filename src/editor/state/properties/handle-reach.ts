import { channelOf, channelsOf } from '../../../document/evaluation/keyframe-interpolation.ts'
import type { AnimatedProperty, ChannelName, EaseHandle, Keyframe } from '../../../document/records/property-types.ts'
import type { PropertyValue } from '../../../document/records/value-types.ts'
import { plainRecord } from '../working-copy.ts'
import { writeValue } from './value-edits.ts'

// A handle is a fraction of the change to the next keyframe, and so grows with it. One that reaches far beyond a small
// change, as where an overshoot was cut in two, would then reach as many times beyond a large one: it keeps its reach.

type HandleSide = 'inHandle' | 'outHandle'
type KeyPlace = Pick<Keyframe, 'time' | 'value'>

/** Up to here, handles are fractions; beyond, they are meant in seconds and in units of the value. */
const isFraction = ({ y }: EaseHandle) => y >= -1 && y <= 2

function numbersOf(value: PropertyValue, channel?: ChannelName): number[] {
  if (channel) return [channelOf(value, channel)]
  return typeof value === 'number' ? [value] : channelsOf(value).map((name) => channelOf(value, name))
}

interface Segment {
  from: KeyPlace
  to: KeyPlace
}

/** How much of the new change there is in the former one; 1 for what has no numbers. */
function shareOfChange(former: Segment, present: Segment, channel?: ChannelName): number {
  const changeOf = ({ from, to }: Segment) => {
    const start = numbersOf(from.value, channel)
    return numbersOf(to.value, channel).map((number, at) => number - (start[at] ?? 0))
  }
  const change = changeOf(present)
  if (change.length === 0) return 1
  const product = changeOf(former).reduce((sum, number, at) => sum + number * (change[at] ?? 0), 0)
  const square = change.reduce((sum, number) => sum + number * number, 0)
  return square > 1e-12 ? product / square : 0
}

/** What changes in a keyframe so that its far-reaching handles keep their ends, though their segment is another one. */
export function keptReach(key: Keyframe, side: HandleSide, former: Segment, present: Segment): Partial<Keyframe> {
  const origin = side === 'outHandle' ? 0 : 1
  const share = (former.to.time - former.from.time) / (present.to.time - present.from.time)
  const placed = (handle: EaseHandle, channel?: ChannelName): EaseHandle => ({
    x: origin + (handle.x - origin) * share,
    y: origin + (handle.y - origin) * shareOfChange(former, present, channel),
  })
  const changes: Partial<Keyframe> = {}
  const own = key[side]
  if (own && !isFraction(own)) changes[side] = placed(own)
  for (const [name, handles] of Object.entries(key.channelHandles ?? {})) {
    const handle = handles[side]
    if (!handle || isFraction(handle)) continue
    const moved = { ...handles, [side]: placed(handle, name as ChannelName) }
    changes.channelHandles = { ...(changes.channelHandles ?? key.channelHandles), [name]: moved }
  }
  return changes
}

/** Gives a keyframe of a working copy another value. */
export function changeKeyValue({ keyframes }: AnimatedProperty, index: number, value: PropertyValue): void {
  const key = keyframes[index]!
  // A copy: a keyframe that was only just added is changed in place.
  const former = { ...plainRecord(key) }
  writeValue(key, value)
  const present = plainRecord(key)
  if (present.value === former.value) return
  const [previous, next] = [keyframes[index - 1], keyframes[index + 1]]
  if (previous) {
    const from = plainRecord(previous)
    const segments = [
      { from, to: former },
      { from, to: present },
    ] as const
    Object.assign(previous, keptReach(from, 'outHandle', ...segments))
    Object.assign(key, keptReach(former, 'inHandle', ...segments))
  }
  if (next) {
    const to = plainRecord(next)
    const segments = [
      { from: former, to },
      { from: present, to },
    ] as const
    Object.assign(key, keptReach(plainRecord(key), 'outHandle', ...segments))
    Object.assign(next, keptReach(to, 'inHandle', ...segments))
  }
}
