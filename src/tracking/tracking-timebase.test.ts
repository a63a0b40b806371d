/*
 * Checks how samples and the reference frame move when tracking data changes to another frame
 * rate: filling in between, several samples landing on one frame, varying rates and invalid rates.
 * The helper passes a bare object with just the fields that these cases need.
 */
import { expect, it } from 'vitest'
import type { TrackSample, VideoTracking } from '../document/records/tracking-types.ts'
import { conformTrackingTimebase } from './tracking-timebase.ts'

function conformed(fps: number, sourceFps: number, samples: Record<string, TrackSample>) {
  const tracking = { fps, trackers: [{ samples }], stabilize: { referenceFrame: 7 } } as unknown as VideoTracking
  conformTrackingTimebase(tracking, { fps: sourceFps })
  return { samples: tracking.trackers[0]!.samples, tracking }
}

const at = (x: number, more: Partial<TrackSample> = {}): TrackSample => ({ x, y: 0, ok: true, ...more })

it('fills the new frames between tracked ones, and only those', () => {
  // The ratio is 2, so 10, 11 and 12 become 20, 22 and 24. Frame 21 gets the mean position and the
  // lower confidence; 23 stays empty because its right neighbour is lost.
  const { samples } = conformed(25, 50, { 10: at(0, { c: 0.5 }), 11: at(8, { c: 0.9 }), 12: at(9, { ok: false }) })
  expect(samples).toEqual({
    20: at(0, { c: 0.5 }),
    21: at(4, { c: 0.5 }),
    22: at(8, { c: 0.9 }),
    24: at(9, { ok: false }),
  })
})

// At ratio 0.4 the frames land on 10 and 10.4, so the first is nearer unless the second is marked.
// At 0.8 they land on 9.6 and 10.4, and the tie goes to the first.
it.each([
  [50, 20, 25, 26, {}, 'first'],
  [50, 20, 25, 26, { m: 1 as const }, 'second'],
  [30, 24, 12, 13, {}, 'first'],
])('from %i to %i fps, frames %i and %i that meet leave one', (fps, sourceFps, first, second, more, winner) => {
  const { samples } = conformed(fps, sourceFps, { [first]: at(1), [second]: at(2, more) })
  expect(samples[10]?.x).toBe(winner === 'first' ? 1 : 2)
})

it('stays on its pictures where the rate of the film varies, and where an even copy takes its place', () => {
  const frameTimes = [0, 0.1, 0.4, 0.5]
  const samples = { 0: at(0), 1: at(1), 2: at(2), 3: at(3) }
  const tracking = { fps: 6, frameTimes, trackers: [{ samples }] } as unknown as VideoTracking
  conformTrackingTimebase(tracking, { fps: 10 })
  // The second picture lasts from 0.1 to 0.4 seconds and so fills three frames of the even copy.
  expect(Object.values(tracking.trackers[0]!.samples).map(({ x }) => x)).toEqual([0, 1, 1, 1, 2, 3])
  conformTrackingTimebase(tracking, { fps: 6, frameTimes })
  expect(tracking).toMatchObject({ fps: 6, frameTimes, trackers: [{ samples }] })
})

it('scales the reference frame and refuses rates that are none', () => {
  expect(conformed(24, 30, {}).tracking).toMatchObject({
    fps: 30,
    timebase: 'source',
    stabilize: { referenceFrame: 8.75 },
  })
  expect(() => conformed(24, 0, {})).toThrow('Invalid source frame rate')
  expect(() => conformed(Number.NaN, 24, {})).toThrow('Invalid tracking frame rate')
})
