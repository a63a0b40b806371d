/*
 * Turns the part of a channel's curve inside a time window into a flat list of times and values,
 * dense enough for the zoom. Curves with an evaluate function are sampled evenly, with the
 * keyframe times added. Others are walked segment by segment, with only as many points as a step,
 * a straight line or a bend needs, and crowded keyframes are merged per pixel column. Points must
 * reach the builder in rising time, as it compares each with the one before.
 */
import { interpolateKeyframes, interpolateSegment } from '../../../../document/evaluation/keyframe-interpolation.ts'
import { isSpatialSegment } from '../../../../document/evaluation/spatial-curve.ts'
import type { Keyframe } from '../../../../document/records/property-types.ts'
import { firstKeyframeFrom } from '../../track-span.ts'
import type { GraphSeries, GraphSeriesChannel } from '../graph-series.ts'

const PX_PER_SAMPLE = 3
const MAX_SEGMENT_SAMPLES = 96
const MAX_EVALUATIONS = 4096
/** Of whole numbers between two samples. */
const MAX_STEPS = 256
const HALVINGS = 28
/** Seconds before the next keyframe at which a held value is still sure to hold. */
export const BEFORE_STEP = 1e-6

/** Points of a line: time, value, time, value and so on. */
export type CurveRun = number[]

export interface TimeWindow {
  start: number
  end: number
}

type Curve = Pick<GraphSeries, 'prop' | 'evaluate'>

/** Adds points to a run. Whole numbers get exact steps. */
class RunBuilder {
  readonly run: CurveRun = []
  readonly #valueAt: ((time: number) => number) | null

  constructor({ prop }: Curve, channel: GraphSeriesChannel) {
    this.#valueAt = channel.integer ? (time) => channel.sample(interpolateKeyframes(prop, time)) : null
  }

  add(time: number, value: number): void {
    const { run } = this
    // A value that is not finite is left out, so the line joins its neighbours directly.
    if (!Number.isFinite(value)) return
    const [lastTime, lastValue] = [run.at(-2), run.at(-1)]
    if (lastTime === time && lastValue === value) return
    if (this.#valueAt && lastTime !== undefined && time > lastTime) this.#addSteps(this.#valueAt, time, value)
    run.push(time, value)
  }

  #addSteps(valueAt: (time: number) => number, time: number, value: number) {
    const { run } = this
    // Each round finds a change after the run's last point and adds it as a vertical step, until
    // the wanted value is reached. Going from 2 to 4 in a straight rise takes two rounds, one for
    // 3 and one for 4.
    for (let step = 0; step < MAX_STEPS && run.at(-1) !== value; step++) {
      const before = run.at(-1)!
      // Low always reads the old value, and high is either a place that reads another or the
      // untouched end. After 28 halvings, a gap of 1 s is down to about 4 billionths of a second.
      let [low, high] = [run.at(-2)!, time]
      for (let halving = 0; halving < HALVINGS; halving++) {
        const middle = (low + high) / 2
        if (valueAt(middle) === before) low = middle
        else high = middle
      }
      // At the end the value passed in is taken as it is, which also ends the outer loop.
      const after = high === time ? value : valueAt(high)
      run.push(high, before, high, after)
    }
    // When the steps run out, the last level is drawn on to the end, and add then closes with one
    // jump.
    if (run.at(-1) !== value) run.push(time, run.at(-1)!)
  }
}

/** Where a channel's curve runs in the window, as lines that look smooth at the zoom. */
export function sampleCurveRuns(
  curve: Curve,
  channel: GraphSeriesChannel,
  window: TimeWindow,
  pxPerSec: number,
): CurveRun[] {
  if (!(window.end > window.start)) return []
  const { keyframes } = curve.prop
  const run = curve.evaluate
    ? evaluatedRun(curve.evaluate, keyframes, channel, window, pxPerSec)
    : keyedRun(curve, channel, window, pxPerSec)
  return run.length > 0 ? [run] : []
}

function evaluatedRun(
  evaluate: NonNullable<Curve['evaluate']>,
  keyframes: readonly Keyframe[],
  channel: GraphSeriesChannel,
  { start, end }: TimeWindow,
  pxPerSec: number,
): CurveRun {
  // A window of 2 s at 100 px per second is 200 px wide and gets 67 intervals, one for about every
  // 3 px.
  const count = Math.min(MAX_EVALUATIONS, Math.max(2, Math.ceil(((end - start) * pxPerSec) / PX_PER_SAMPLE)))
  const times = Array.from({ length: count + 1 }, (_, step) => start + ((end - start) * step) / count)
  const first = firstKeyframeFrom(keyframes, start)
  const inside = keyframes.slice(first, firstKeyframeFrom(keyframes, end))
  // For the first keyframe inside, this looks at the one before the window, or at nothing if there
  // is none.
  const isAfterHold = (index: number) => keyframes[first + index - 1]?.easing === 'hold'
  // More keyframes than samples add nothing that could be seen.
  if (inside.length <= count) {
    // After a hold, a second time just before the keyframe keeps the jump upright instead of
    // slanting from the previous sample.
    times.push(...inside.flatMap(({ time }, index) => (isAfterHold(index) ? [time - BEFORE_STEP, time] : time)))
  }
  // The keyframe times were appended after the even ones, so without sorting the line would run
  // backwards.
  return times
    .sort((a, b) => a - b)
    .flatMap((time) => {
      const value = channel.sample(evaluate(time))
      return Number.isFinite(value) ? [time, value] : []
    })
}

function keyedRun(curve: Curve, channel: GraphSeriesChannel, window: TimeWindow, pxPerSec: number): CurveRun {
  const { start, end } = window
  const { keyframes, value, holdOnly } = curve.prop
  const [first, last] = [keyframes[0], keyframes.at(-1)]
  const builder = new RunBuilder(curve, channel)
  const addFlat = (from: number, to: number, level: number) => {
    builder.add(from, level)
    builder.add(to, level)
  }
  if (!first || !last || end <= first.time || start >= last.time) {
    // A window before the first keyframe takes the first value, one after the last takes the last,
    // and without keyframes both are undefined and the property's value is used.
    addFlat(start, end, channel.sample((end <= (first?.time ?? 0) ? first : last)?.value ?? value))
    return builder.run
  }
  if (start < first.time) addFlat(start, first.time, channel.sample(first.value))
  // Reaches one keyframe beyond the window on each side where there is one, so that segments
  // crossing its edges are drawn. They are clipped to the window later.
  const from = Math.max(0, firstKeyframeFrom(keyframes, start) - 1)
  const to = Math.min(keyframes.length - 1, firstKeyframeFrom(keyframes, end))
  // More than two segments per pixel count as a crowd: over 400 in a window 200 px wide.
  if (to - from > 2 * (end - start) * pxPerSec) addCrowd(builder.run, keyframes, from, to, channel, pxPerSec)
  else {
    for (let index = from; index < to; index++) {
      const [a, b] = [keyframes[index]!, keyframes[index + 1]!]
      if (holdOnly || a.easing === 'hold') addStep(builder, a, b, channel, window)
      else addSegment(builder, a, b, channel, window, pxPerSec)
    }
  }
  if (last.time <= end) addFlat(last.time, end, channel.sample(last.value))
  return builder.run
}

function addStep(builder: RunBuilder, a: Keyframe, b: Keyframe, channel: GraphSeriesChannel, window: TimeWindow) {
  const level = channel.sample(a.value)
  builder.add(Math.max(a.time, window.start), level)
  // Straight into the run: between these two there is nothing to look for.
  builder.run.push(Math.min(b.time, window.end), level)
  // When the next keyframe lies beyond the window, the level simply ends at the edge without a
  // jump.
  if (b.time <= window.end) builder.run.push(b.time, channel.sample(b.value))
}

function isStraight(a: Keyframe, b: Keyframe): boolean {
  const isShaped = a.easing === 'bezier' || b.easing === 'bezier' || a.channelHandles || b.channelHandles
  return !isShaped && !isSpatialSegment(a, b)
}

function addSegment(
  builder: RunBuilder,
  a: Keyframe,
  b: Keyframe,
  channel: GraphSeriesChannel,
  window: TimeWindow,
  pxPerSec: number,
) {
  const [from, to] = [Math.max(a.time, window.start), Math.min(b.time, window.end)]
  const duration = b.time - a.time
  const valueAt = (time: number) => {
    // At or beyond the keyframes their own values are used, so the division below is never reached
    // when both share one time.
    if (time <= a.time) return channel.sample(a.value)
    return channel.sample(time >= b.time ? b.value : interpolateSegment(a, b, (time - a.time) / duration))
  }
  const wanted = Math.ceil(((to - from) * pxPerSec) / PX_PER_SAMPLE)
  // A straight segment needs only its two ends; whole-number steps are still put in by the
  // builder. A bend 100 px wide gets 34 steps.
  const steps = isStraight(a, b) ? 1 : Math.min(MAX_SEGMENT_SAMPLES, Math.max(2, wanted))
  for (let step = 0; step <= steps; step++) {
    // The last time is taken exactly, not computed, so that the next segment starts on the same
    // point and add can drop the repeat.
    const time = step === steps ? to : from + ((to - from) * step) / steps
    builder.add(time, valueAt(time))
  }
}

/** Baked keyframes may lie by the hundred on a pixel: there, one stroke from the least to the greatest shows them all. */
function addCrowd(
  run: CurveRun,
  keyframes: readonly Keyframe[],
  from: number,
  to: number,
  channel: GraphSeriesChannel,
  pxPerSec: number,
) {
  let column = -Infinity
  for (let index = from; index <= to; index++) {
    const { time, value } = keyframes[index]!
    const [level, ownColumn] = [channel.sample(value), Math.floor(time * pxPerSec)]
    if (!Number.isFinite(level)) continue
    // Each column holds four numbers: time, least, time, greatest. Levels 5, 2 and 9 in one column
    // start as 5 and 5, then become 2 and 9, all at the time of the first. The offsets -3 and -1
    // depend on this layout.
    if (ownColumn !== column) run.push(time, level, time, level)
    else if (level < run.at(-3)!) run[run.length - 3] = level
    else if (level > run.at(-1)!) run[run.length - 1] = level
    column = ownColumn
  }
}
