/*
 * Checks that the rate and the frame times come back from whole milliseconds, for steady films and
 * for one with gaps.
 */
import { expect, it } from 'vitest'
import { sampleIndexAt } from './frame-grid.ts'
import { frameIndexOf } from './frame-index.ts'

const inMilliseconds = (time: number) => Math.round(time * 1000) / 1000

it.each([24_000 / 1001, 24, 30_000 / 1001, 30, 60_000 / 1001])('finds %d fps in whole milliseconds', (fps) => {
  const stored = Array.from({ length: 240 }, (_, frame) => inMilliseconds(0.0213 + frame / fps))
  const index = frameIndexOf(stored, stored[0]!, 0.001)
  expect([index.fps, index.times[200]]).toEqual([expect.closeTo(fps, 9), expect.closeTo(200 / fps, 9)])
})

it('finds every frame of a film with gaps, whichever way its times were rounded', () => {
  const frames = [0, 1, 2, 5, 8, 9]
  const { times, rounding } = frameIndexOf(
    frames.map((frame) => inMilliseconds(frame / 30)),
    0,
    0.001,
  )
  // Frame 2 begins at 0.0667 s but is stored as 0.067, after the time asked for; `rounding` makes
  // up for the difference.
  expect(frames.map((frame) => sampleIndexAt(times, frame / 30, rounding))).toEqual([0, 1, 2, 3, 4, 5])
})
