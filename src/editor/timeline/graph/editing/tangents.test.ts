import { describe, expect, it } from 'vitest'
import type { Keyframe } from '../../../../document/records/property-types.ts'
import { graphChannelsOf } from '../../../state/graph/graph-channels.ts'
import { keyframeHandlePoints } from '../graph-handles.ts'
import { clampHandleDelta, keyframeKindHandles, nextKind, retracted, setHandlePoint } from './tangents.ts'

const [channel] = graphChannelsOf({ value: 0, keyframes: [] }) as [NonNullable<ReturnType<typeof graphChannelsOf>>[0]]
const SCALE = { x: 100, y: 1 }

function key(time: number, value: number, members: Partial<Keyframe> = {}): Keyframe {
  return { id: `k${time}`, time, value, easing: 'linear', ...members }
}

const placeIn = (kfs: Keyframe[]) => ({ kfs, index: 1, channel })
/** The ends of the middle keyframe's handles once it has been given the new ones. */
function endsOf(kfs: Keyframe[], handles: object | null) {
  const changed = kfs.with(1, { ...kfs[1]!, easing: 'bezier', ...handles })
  const { in: into, out } = keyframeHandlePoints(changed, 1, channel)
  return [into!.point, out!.point] as const
}

describe('an aligned handle', () => {
  const line = [key(0, 0), key(1, 100), key(2, 200)]

  it('turns the other one with it, which keeps its length on the screen', () => {
    const handles = setHandlePoint(placeIn(line), 'out', { t: 1.4, v: 100 }, true, SCALE)
    const [into] = endsOf(line, handles)
    expect(handles?.handleMode).toBe('aligned')
    expect(into.v).toBeCloseTo(100)
    expect((1 - into.t) * SCALE.x).toBeCloseTo(Math.hypot(33.3, 33.3))
  })

  it('never pushes the other one beyond its segment', () => {
    const near = [key(0.9, 90), key(1, 100, { easing: 'bezier', inHandle: { x: 0, y: -9 } }), key(2, 200)]
    const [into, out] = endsOf(near, setHandlePoint(placeIn(near), 'out', { t: 1.5, v: 150 }, true, SCALE))
    expect(into.t).toBeGreaterThanOrEqual(0.9)
    expect((100 - into.v) / (1 - into.t)).toBeCloseTo((out.v - 100) / (out.t - 1))
  })

  it('breaks beside equal values, which have no slope', () => {
    const flat = [key(0, 100), key(1, 100), key(2, 200)]
    const handles = setHandlePoint(placeIn(flat), 'out', { t: 1.3, v: 180 }, true, SCALE)
    expect(handles).toMatchObject({ handleMode: 'broken', inHandle: { y: 0.667 } })
  })

  it('is never dropped onto its keyframe', () => {
    const before = endsOf(line, null)[1]
    const [, out] = endsOf(line, setHandlePoint(placeIn(line), 'out', { t: 1, v: 100 }, false, SCALE))
    expect(out.t).toBeCloseTo(before.t, 2)
  })
})

it('keeps the handles of several keyframes within their segments', () => {
  const kfs = [key(0, 0), key(1, 10), key(2, 20)]
  expect(clampHandleDelta([placeIn(kfs)], 'out', { t: 5, v: 1 }).t).toBeCloseTo(0.667)
  // All the way back, it would lie on its keyframe.
  expect(clampHandleDelta([placeIn(kfs)], 'out', { t: -5, v: -3.33 })).toEqual({ t: 0, v: 0 })
})

it('leads from a corner to a smooth keyframe, and completes one that has lost a handle', () => {
  const corner = { easing: 'bezier', inHandle: { x: 1, y: 1 }, outHandle: { x: 0, y: 0 } } as const
  const peak = [key(0, 0), key(1, 100, corner), key(2, 0)]
  expect(nextKind(placeIn(peak))).toBe('smooth')
  const smooth = keyframeKindHandles(placeIn(peak), 'smooth')
  expect(endsOf(peak, smooth).map(({ v }) => v)).toEqual([100, 100])

  const rising = [key(0, 0), key(1, 50), key(2, 100)]
  const halved = rising.with(1, key(1, 50, { easing: 'bezier', ...retracted(placeIn(rising), 'in') }))
  expect(nextKind(placeIn(halved))).toBe('complete')
  const [into, out] = endsOf(halved, keyframeKindHandles(placeIn(halved), 'complete'))
  expect([into.t + out.t, into.v + out.v]).toEqual([expect.closeTo(2), expect.closeTo(100)])
})
