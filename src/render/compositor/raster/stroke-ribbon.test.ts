/*
 * Checks that sample spacing grows with the line: here 1e6 / 50,000 is 20 pixels, giving 50,001
 * samples, the last exactly at the end.
 */
import { expect, it } from 'vitest'
import { measurePolyline } from '../../../document/paths/stroke-geometry.ts'
import { ribbonSamples } from './stroke-ribbon.ts'

it('reaches the end of a line of any length with a bounded number of samples', () => {
  const ends = [0, 1e6].map((x) => ({ x, y: 0 }))
  const samples = ribbonSamples(measurePolyline(ends, false)!, false, () => 1, false)
  expect(samples.length).toBeLessThan(100_000)
  expect(samples.at(-1)?.x).toBe(1e6)
})
