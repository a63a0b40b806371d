import { expect, it } from 'vitest'
import { nearestSnapDelta } from './snap-times.ts'

it.each([
  { times: [5], targets: [9, 5.5, 4], threshold: 1, delta: 0.5 },
  { times: [5], targets: [6], threshold: 1, delta: null },
  { times: [5], targets: [6, 4], threshold: 2, delta: 1 },
  { times: [5], targets: [4, 6], threshold: 2, delta: -1 },
  { times: [5, 8], targets: [4.5, 8.25], threshold: 2, delta: 0.25 },
  { times: [5], targets: [], threshold: 2, delta: null },
])('moves $times by $delta to one of $targets', ({ times, targets, threshold, delta }) => {
  expect(nearestSnapDelta(times, targets, threshold)).toBe(delta)
})
