/*
 * Rescales channels so that each curve can be shown between 0 and 1 while edits still land in the
 * original units. An offset and a scale are first worked out per channel from the extent of its
 * curve, then the channels are wrapped with them. The wrapper converts on reading, converts back
 * on setting, and carries the original channel so that it can be unwrapped.
 */
import type { PropertyValue } from '../../../../document/records/value-types.ts'
import { channelKey, type GraphSeries, type GraphSeriesChannel } from '../graph-series.ts'
import { curveExtents } from './value-range.ts'

/** What makes 0 to 1 of a curve's values. */
interface NormalScale {
  offset: number
  scale: number
}

export type NormalScales = ReadonlyMap<string, NormalScale>

/** A channel that shows its curve between 0 and 1. */
interface NormalizedChannel extends GraphSeriesChannel {
  original: GraphSeriesChannel
}

/** The channel in its own units. */
export function originalChannel(channel: GraphSeriesChannel): GraphSeriesChannel {
  return (channel as Partial<NormalizedChannel>).original ?? channel
}

export function normalScalesOf(allSeries: readonly GraphSeries[]): NormalScales {
  const scales = new Map<string, NormalScale>()
  for (const series of allSeries) {
    for (const [key, extent] of curveExtents(series)) {
      const { min, max, isEmpty } = extent
      // An extent of 20 to 70 gives offset 20 and scale 50, so 45 shows as 0.5. A level curve at 5
      // gets offset 4.5 and scale 1 and lies at 0.5 as well, which avoids a division by zero.
      const scale = isEmpty
        ? { offset: 0, scale: 1 }
        : max > min
          ? { offset: min, scale: max - min }
          : { offset: min - 0.5, scale: 1 }
      scales.set(channelKey(series.key, key), scale)
    }
  }
  return scales
}

function normalizedChannel(original: GraphSeriesChannel, { offset, scale }: NormalScale): NormalizedChannel {
  const { min, max } = original
  const toShown = (value: number) => (value - offset) / scale
  return {
    ...original,
    ...(min !== undefined && { min: toShown(min) }),
    ...(max !== undefined && { max: toShown(max) }),
    original,
    get: (value: PropertyValue) => toShown(original.get(value)),
    sample: (value: PropertyValue) => toShown(original.sample(value)),
    // The reverse of toShown: with offset 20 and scale 50, setting 0.5 writes 45.
    set: (value: PropertyValue, component: number) => original.set(value, offset + component * scale),
  }
}

export function normalizedSeries(series: GraphSeries, scales: NormalScales): GraphSeries {
  const channels = series.channels.map((channel) => {
    const scale = scales.get(channelKey(series.key, channel.key))
    // A channel without a known scale stays in its own units.
    return scale ? normalizedChannel(channel, scale) : channel
  })
  return { ...series, channels }
}
