import type { GraphSeries } from '../graph-series.ts'

function isSameChannels({ channels }: GraphSeries, other: GraphSeries): boolean {
  return channels.every((channel, index) => {
    const { key, min, max, integer, linked } = other.channels[index]!
    return (
      channel.key === key &&
      channel.min === min &&
      channel.max === max &&
      channel.integer === integer &&
      channel.linked === linked
    )
  })
}

function isSameSeries(a: GraphSeries, b: GraphSeries): boolean {
  return (
    a.prop === b.prop &&
    a.label === b.label &&
    a.inPoint === b.inPoint &&
    a.outPoint === b.outPoint &&
    // Modifiers may look at anything in the project.
    !a.evaluate &&
    !b.evaluate &&
    a.channels.length === b.channels.length &&
    isSameChannels(a, b) &&
    a.channels.every(({ key }) => a.colors[key] === b.colors[key])
  )
}

/** Puts series back that say the same as before, by which whatever was calculated for them is found again. */
export function keepUnchangedSeries(before: readonly GraphSeries[], now: readonly GraphSeries[]): GraphSeries[] {
  const known = new Map(before.map((series) => [series.key, series]))
  return now.map((series) => {
    const earlier = known.get(series.key)
    return earlier && isSameSeries(earlier, series) ? earlier : series
  })
}
