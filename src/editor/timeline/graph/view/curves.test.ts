/*
 * Checks the numbers behind the graph without drawing anything: the fitted value range, normalized
 * curves, the sampled points and the labels of the ruler. The helpers build a series with one
 * numeric channel straight from keyframes, so no project or layer is needed. Selections refer to
 * keyframes by ids that come from their times, which ties the helpers together.
 */
import { describe, expect, it } from 'vitest'
import type { Keyframe } from '../../../../document/records/property-types.ts'
import { graphChannelsOf } from '../../../state/graph/graph-channels.ts'
import type { GraphSeries, GraphSeriesChannel } from '../graph-series.ts'
import { normalizedSeries, normalScalesOf } from './normalized-series.ts'
import { sampleCurveRuns } from './sample-curve.ts'
import { fitValueRange, graphFitBounds } from './value-range.ts'
import { formatValueTick, valueTicks, valueTickStep } from './value-ticks.ts'

/**
 * The id follows from the time: `key(2, 5)` is 'k2', which is what `refs` expects. Keyframes of
 * one series therefore need different times.
 */
function key(time: number, value: number, members: Partial<Keyframe> = {}): Keyframe {
  return { id: `k${time}`, time, value, easing: 'linear', ...members }
}

function seriesOf(keyframes: Keyframe[], { value = 0, integer = false } = {}): GraphSeries {
  const prop = { value, keyframes }
  const [base] = graphChannelsOf(prop)!
  // Stands in for the clamping of a real channel: values pass unchanged, or rounded for a channel
  // of whole numbers.
  const sample = (of: unknown) => (integer ? Math.round(of as number) : (of as number))
  const channel: GraphSeriesChannel = { ...base!, integer, linked: false, sample }
  const target = { layerId: 'a', path: 'p' }
  return {
    key: 'a\0p',
    target,
    label: 'P',
    prop,
    kfs: keyframes,
    channels: [channel],
    colors: {},
    inPoint: 0,
    outPoint: 9,
  }
}

/**
 * The handle's y is a share of the change in value, so 2 puts it at 20 on the way from 0 to 10.
 * The curve rises above 10 but stays well below its handle.
 */
const OVERSHOOT = [key(0, 0, { easing: 'bezier', outHandle: { x: 0.3, y: 2 } }), key(1, 10, { easing: 'bezier' })]
const refs = (...ids: string[]) => ids.map((kfId) => ({ layerId: 'a', path: 'p', kfId }))

/**
 * A run is a flat list of time, value, time, value; this pairs them up. Only the first run is
 * looked at, and without one the result is empty.
 */
function sampled(series: GraphSeries, start: number, end: number, pxPerSec: number) {
  const [run = []] = sampleCurveRuns(series, series.channels[0]!, { start, end }, pxPerSec)
  return Array.from({ length: run.length / 2 }, (_, index) => [run[2 * index]!, run[2 * index + 1]!] as const)
}

describe('the range of values', () => {
  it.each([
    ['nothing', [], [-1, 1]],
    ['a constant 0', [seriesOf([])], [-0.5, 0.5]],
    ['a constant 100', [seriesOf([], { value: 100 })], [87.5, 112.5]],
    ['0 to 10', [seriesOf([key(0, 0), key(1, 10)])], [-0.75, 10.75]],
  ])('leaves room around %s', (_, all, [min, max]) => {
    // The room depends on the case: a span of 10 gets 0.75 at each end, a constant 100 gets an
    // eighth of itself, and a constant 0 gets 0.5.
    expect(fitValueRange(all, [])).toEqual({ min, max })
  })

  it('covers a curve that overshoots, and the handles of selected keyframes', () => {
    const curve = fitValueRange([seriesOf(OVERSHOOT)], [])
    expect(curve.max).toBeGreaterThan(12)
    // Staying below 18 shows that the handle at 20 doesn't count until its keyframe is selected.
    expect(curve.max).toBeLessThan(18)
    expect(fitValueRange([seriesOf(OVERSHOOT)], refs('k0')).max).toBeGreaterThan(20)
  })

  it('is that of the selected keyframes alone when only these are to be seen', () => {
    const series = seriesOf([key(0, 0), key(2, 5), key(3, 7)])
    // These bounds are exact, without the room that the fitted range adds. The 0 of the first
    // keyframe is left out, as it isn't selected.
    expect(graphFitBounds([series], refs('k2', 'k3'))).toEqual({ start: 2, end: 3, min: 5, max: 7 })
    expect(graphFitBounds([series], null)).toEqual({ start: 0, end: 3, min: 0, max: 7 })
  })
})

it('shows each curve between 0 and 1 and edits it in its own units', () => {
  // The second series gets a key of its own, since the helper gives all the same one.
  const all = [seriesOf([key(0, 20), key(1, 80)]), { ...seriesOf([], { value: 3 }), key: 'b' }]
  const scales = normalScalesOf(all)
  const [curve, constant] = all.map((series) => normalizedSeries(series, scales).channels[0]!)
  expect([20, 80].map((value) => curve!.get(value))).toEqual([0, 1])
  // Halfway between 20 and 80 is 20 + 0.5 * 60 = 50. The constant has no span to divide by and
  // lies in the middle.
  expect(curve!.set(0, 0.5)).toBe(50)
  expect(constant!.sample(3)).toBe(0.5)
})

describe('the drawn curve', () => {
  it('is as fine as the zoom needs', () => {
    const curve = seriesOf([key(0, 0, { easing: 'bezier' }), key(1, 10, { easing: 'bezier' })])
    // One second is 300 pixels wide here, so 96 segments are about 3 pixels each. At 6 pixels, two
    // segments are enough.
    expect(sampled(curve, 0, 1, 300)).toHaveLength(97)
    expect(sampled(curve, 0, 1, 6)).toHaveLength(3)
  })

  it('goes on flat before and after the keyframes, and steps where these hold', () => {
    const curve = seriesOf([key(1, 5, { easing: 'hold' }), key(2, 9)])
    const points = sampled(curve, 0, 3, 100)
    expect(points.at(0)).toEqual([0, 5])
    // A step is two points at the same time, the held value first, which draws a vertical line.
    expect(points.filter(([time]) => time === 2)).toEqual([
      [2, 5],
      [2, 9],
    ])
    expect(points.at(-1)).toEqual([3, 9])
    expect(sampled(curve, 5, 6, 100)).toEqual([
      [5, 9],
      [6, 9],
    ])
  })

  it('has exact steps between whole numbers', () => {
    const points = sampled(seriesOf([key(0, 3), key(4, 7)], { integer: true }), 0, 4, 10)
    // Collects the times at which the value differs from that of the point before; the first point
    // has none before it.
    const steps = points.flatMap(([time, value], index) => (value === points[index - 1]?.[1] || !index ? [] : [time]))
    expect(steps).toHaveLength(4)
    // The value rises by 1 per second, so rounding changes it at 0.5, 1.5, 2.5 and 3.5. A pixel is
    // 0.1 seconds wide, and the steps must be more exact than that.
    steps.forEach((time, index) => expect(time).toBeCloseTo(index + 0.5))
  })

  it('stays small where thousands of keyframes share a few pixels, and keeps their peaks', () => {
    // Five seconds at 20 pixels each put 50 keyframes on every pixel. The single 99 among zeros
    // and ones is lost if points are merely skipped.
    const keys = Array.from({ length: 5000 }, (_, index) => key(index / 1000, index === 2345 ? 99 : index % 2))
    const points = sampled(seriesOf(keys), 0, 5, 20)
    expect(points.length).toBeLessThan(250)
    expect(Math.max(...points.map(([, value]) => value))).toBe(99)
  })
})

it('labels round values at a readable distance', () => {
  const step = valueTickStep(115, 1.5)
  // Steps of 20 at 1.5 pixels per unit put the labels 30 pixels apart.
  expect(step).toBe(20)
  // One tick beyond each end is included.
  expect(valueTicks({ min: 0, max: 40 }, step, 10)).toEqual([-20, 0, 20, 40, 60])
  expect(formatValueTick(0.25, 0.05)).toEqual({ label: '0.25', full: null })
  expect(formatValueTick(1500, 500)).toEqual({ label: '1.5K', full: '1500' })
  // The step is the distance of the first two values. It decides whether shortening would make
  // neighbours look alike.
  const labels = (values: number[]) => values.map((value) => formatValueTick(value, values[1]! - values[0]!).label)
  expect(labels([2015, 2020])).toEqual(['2015', '2020'])
  expect(labels([12300, 12400])).toEqual(['12.3K', '12.4K'])
})
