import { arrivingHandle, leavingHandle } from '../../../../document/evaluation/ease-curve.ts'
import { interpolateSegment } from '../../../../document/evaluation/keyframe-interpolation.ts'
import { isSpatialSegment } from '../../../../document/evaluation/spatial-curve.ts'
import type { Keyframe } from '../../../../document/records/property-types.ts'
import type { PropertyValue } from '../../../../document/records/value-types.ts'
import type { KeyframeRef } from '../../../state/editor-store-types.ts'
import { isHandleCollapsed, keyframeHandlePoints } from '../graph-handles.ts'
import { sampleOverRange } from '../graph-numbers.ts'
import { type GraphSeries, type GraphSeriesChannel, modifierOffset, shownKeyframeValue } from '../graph-series.ts'
import type { GraphRange } from './graph-scale.ts'
import { selectedIdsOf } from '../../../state/properties/keyframe-set.ts'

const SEGMENT_SAMPLES = 95
/** Modifiers may be slow, and baked properties have thousands of segments. */
const MAX_EVALUATIONS = 4096

/** Collects the least and the greatest of some numbers; others than finite ones don't count. */
export class Extent {
  min = Infinity
  max = -Infinity

  add(value: number): void {
    if (!Number.isFinite(value)) return
    if (value < this.min) this.min = value
    if (value > this.max) this.max = value
  }

  get isEmpty(): boolean {
    return this.min > this.max
  }
}

/** Whether the curve can't leave the space between its two ends. */
function staysBetween(a: Keyframe, b: Keyframe, { key }: GraphSeriesChannel): boolean {
  const name = key === 'v' ? undefined : key
  const isInside = (y: number) => y >= 0 && y <= 1
  return !isSpatialSegment(a, b) && isInside(leavingHandle(a, name).y) && isInside(arrivingHandle(b, name).y)
}

function addKeyedCurve(extent: Extent, { prop, kfs }: GraphSeries, channel: GraphSeriesChannel) {
  if (kfs.length === 0) extent.add(channel.sample(prop.value))
  for (const [index, key] of kfs.entries()) {
    extent.add(channel.sample(key.value))
    const next = kfs[index + 1]
    if (!next || key.easing === 'hold' || staysBetween(key, next, channel)) continue
    for (let step = 1; step <= SEGMENT_SAMPLES; step++) {
      extent.add(channel.sample(interpolateSegment(key, next, step / (SEGMENT_SAMPLES + 1))))
    }
  }
}

function visitEvaluated({ kfs, inPoint, outPoint }: GraphSeries, evaluate: (time: number) => void) {
  sampleOverRange(evaluate, [inPoint, outPoint], () => {})
  const steps = Math.min(SEGMENT_SAMPLES + 1, Math.max(1, Math.floor(MAX_EVALUATIONS / Math.max(1, kfs.length))))
  for (const [index, key] of kfs.entries()) {
    const next = kfs[index + 1]
    const duration = next ? next.time - key.time : 0
    for (let step = 0; step < (next ? steps : 1); step++) evaluate(key.time + (duration * step) / steps)
  }
}

const extents = new WeakMap<GraphSeries, ReadonlyMap<string, Extent>>()

/** How far the curves of a property reach, by the keys of its channels. */
export function curveExtents(series: GraphSeries): ReadonlyMap<string, Extent> {
  const known = extents.get(series)
  if (known) return known
  const { channels, evaluate } = series
  const found = new Map(channels.map(({ key }) => [key as string, new Extent()]))
  const add = (value: PropertyValue) => {
    for (const channel of channels) found.get(channel.key)!.add(channel.sample(value))
  }
  if (evaluate) visitEvaluated(series, (time) => add(evaluate(time)))
  else for (const channel of channels) addKeyedCurve(found.get(channel.key)!, series, channel)
  extents.set(series, found)
  return found
}

function addHandles(extent: Extent, series: GraphSeries, selectedIds: ReadonlySet<string>) {
  if (selectedIds.size === 0) return
  for (const [index, key] of series.kfs.entries()) {
    if (!selectedIds.has(key.id)) continue
    for (const channel of series.channels) {
      const offset = modifierOffset(series, key, channel)
      const { in: into, out } = keyframeHandlePoints(series.kfs, index, channel)
      for (const span of [into, out]) {
        if (span && !isHandleCollapsed(span, key, channel)) extent.add(span.point.v + offset)
      }
    }
  }
}

/** The values that show all curves and the handles of selected keyframes, with some room around. */
export function fitValueRange(allSeries: readonly GraphSeries[], selection: readonly KeyframeRef[]): GraphRange {
  const extent = new Extent()
  for (const series of allSeries) {
    for (const { min, max } of curveExtents(series).values()) {
      extent.add(min)
      extent.add(max)
    }
    addHandles(extent, series, selectedIdsOf(selection, series.target.layerId, series.target.path))
  }
  if (extent.isEmpty) return { min: -1, max: 1 }
  const { min, max } = extent
  const pad = max - min < 1e-9 ? Math.max(0.5, 0.125 * Math.abs(min)) : 0.075 * (max - min)
  return { min: min - pad, max: max + pad }
}

interface GraphBounds extends GraphRange {
  start: number
  end: number
}

/** What the keyframes span in time and value, with their modifiers; of the selected ones only if wished. */
export function graphFitBounds(
  allSeries: readonly GraphSeries[],
  selection: readonly KeyframeRef[] | null,
): GraphBounds | null {
  const times = new Extent()
  const values = new Extent()
  for (const series of allSeries) {
    const ids = selection && selectedIdsOf(selection, series.target.layerId, series.target.path)
    const keys = series.kfs.filter(({ id, time }) => Number.isFinite(time) && (!ids || ids.has(id)))
    if (ids && keys.length === 0) continue
    const own = new Extent()
    const addValue = (value: PropertyValue) => series.channels.forEach((channel) => values.add(channel.get(value)))
    for (const key of keys) {
      own.add(key.time)
      addValue(shownKeyframeValue(series, key))
    }
    if (series.evaluate) {
      if (!ids && series.prop.modifiers?.length) [series.inPoint, series.outPoint].forEach((time) => own.add(time))
      sampleOverRange(series.evaluate, [own.min, own.max], addValue)
    }
    times.add(own.min)
    times.add(own.max)
  }
  return times.isEmpty || values.isEmpty ? null : { start: times.min, end: times.max, min: values.min, max: values.max }
}
