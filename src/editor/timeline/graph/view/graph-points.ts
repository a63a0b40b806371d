/*
 * Turns keyframe series and a scale into the points and handles that lie on screen, in pixels of
 * the plot area. Both generators walk the series in order, jump to the keyframes near the wanted
 * stretch by time, and yield one item per channel, so a keyframe with three channels gives three
 * points at the same x. Hit-testing reads the same generators, so a change to what they yield or
 * to their order also changes what can be grabbed.
 */
import type { Keyframe } from '../../../../document/records/property-types.ts'
import type { KeyframeRef } from '../../../state/editor-store-types.ts'
import { firstKeyframeFrom } from '../../track-span.ts'
import { type HandleSpan, isHandleCollapsed, keyframeHandlePoints } from '../graph-handles.ts'
import { type GraphSeries, type GraphSeriesChannel, modifierOffset, shownKeyframeValue } from '../graph-series.ts'
import type { GraphScale } from './graph-scale.ts'
import { selectedIdsOf } from '../../../state/properties/keyframe-set.ts'

export type HandleSide = 'in' | 'out'

/** A keyframe as drawn on one of its curves. */
export interface DrawnPoint {
  series: GraphSeries
  channel: GraphSeriesChannel
  key: Keyframe
  isSelected: boolean
  x: number
  y: number
}

export interface DrawnHandle {
  series: GraphSeries
  channel: GraphSeriesChannel
  key: Keyframe
  side: HandleSide
  span: HandleSpan
  /** Its end, and the keyframe. */
  x: number
  y: number
  keyX: number
  keyY: number
}

export interface GraphContent {
  series: readonly GraphSeries[]
  selection: readonly KeyframeRef[]
  scale: GraphScale
}

export function selectedIdsIn({ target }: GraphSeries, selection: readonly KeyframeRef[]): ReadonlySet<string> {
  return selectedIdsOf(selection, target.layerId, target.path)
}

export function refOf({ target }: GraphSeries, { id }: Keyframe): KeyframeRef {
  return { ...target, kfId: id }
}

/** The points between two places, in the order in which they are drawn. */
export function* pointsBetween({ series: all, selection, scale }: GraphContent, left: number, right: number) {
  for (const series of all) {
    const selectedIds = selectedIdsIn(series, selection)
    const end = scale.timeAt(right)
    for (let index = firstKeyframeFrom(series.kfs, scale.timeAt(left)); index < series.kfs.length; index++) {
      const key = series.kfs[index]!
      // Relies on the keyframes being sorted by time: the first one past the end finishes this
      // series. One exactly at the end is still yielded.
      if (key.time > end) break
      const value = shownKeyframeValue(series, key)
      const x = scale.xOf(key.time)
      const isSelected = selectedIds.has(key.id)
      for (const channel of series.channels) {
        const point: DrawnPoint = { series, channel, key, isSelected, x, y: scale.yOf(channel.get(value)) }
        yield point
      }
    }
  }
}

/** Handles shorter than this lie under their keyframe's point, which is to be taken hold of. */
const MIN_HANDLE_PX = 4

/** The handles of selected keyframes that reach between two places. */
export function* handlesBetween({ series: all, selection, scale }: GraphContent, left: number, right: number) {
  for (const series of all) {
    const selectedIds = selectedIdsIn(series, selection)
    if (selectedIds.size === 0) continue
    // Handles stay within their segments, so that only the nearest keyframes outside have any here.
    const first = Math.max(0, firstKeyframeFrom(series.kfs, scale.timeAt(left)) - 1)
    // With keyframes at 1, 2, 3 and 4 s and a stretch from 2.2 to 2.8 s, first is 1 and last is 2,
    // so the keyframes on both sides of the gap are asked. The handles themselves are not checked
    // against the stretch, so callers must measure them.
    const last = Math.min(series.kfs.length - 1, firstKeyframeFrom(series.kfs, scale.timeAt(right)))
    for (let index = first; index <= last; index++) {
      if (selectedIds.has(series.kfs[index]!.id)) yield* handlesOf(series, index, scale)
    }
  }
}

function* handlesOf(series: GraphSeries, index: number, scale: GraphScale) {
  const key = series.kfs[index]!
  for (const channel of series.channels) {
    const spans = keyframeHandlePoints(series.kfs, index, channel)
    // Added to the handle's end and to its keyframe alike, so it shifts the handle without
    // changing its length on screen.
    const offset = modifierOffset(series, key, channel)
    for (const side of ['in', 'out'] as const) {
      const span = spans[side]
      if (!span || isHandleCollapsed(span, key, channel)) continue
      const handle: DrawnHandle = {
        ...{ series, channel, key, side, span },
        x: scale.xOf(span.point.t),
        y: scale.yOf(span.point.v + offset),
        keyX: scale.xOf(key.time),
        keyY: scale.yOf(channel.get(key.value) + offset),
      }
      // Measured in pixels, so it depends on the zoom: a level handle of 0.02 s is 2 px long at
      // 100 px per second and left out, but 8 px at 400 and yielded.
      if (Math.hypot(handle.x - handle.keyX, handle.y - handle.keyY) >= MIN_HANDLE_PX) yield handle
    }
  }
}
