import type { Rect } from '../../../../document/records/value-types.ts'
import { shownKeyframeValue } from '../graph-series.ts'
import { type GraphContent, selectedIdsIn } from './graph-points.ts'
import { Extent } from './value-range.ts'

/** The box around all selected keyframes, in pixels of the plot area. None around a single point. */
export function selectionBounds({ series: all, selection, scale }: GraphContent): Rect | null {
  const [x, y] = [new Extent(), new Extent()]
  let count = 0
  for (const series of all) {
    const ids = selectedIdsIn(series, selection)
    if (ids.size === 0) continue
    for (const key of series.kfs) {
      if (!ids.has(key.id)) continue
      const value = shownKeyframeValue(series, key)
      x.add(scale.xOf(key.time))
      for (const channel of series.channels) y.add(scale.yOf(channel.get(value)))
      count += series.channels.length
    }
  }
  if (count < 2 || x.isEmpty || y.isEmpty) return null
  return { x: x.min, y: y.min, w: x.max - x.min, h: y.max - y.min }
}
