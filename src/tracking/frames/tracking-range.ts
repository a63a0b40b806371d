import { videoSourceTime } from '../../document/evaluation/time-remap.ts'
import type { Composition } from '../../document/records/document-types.ts'
import type { Layer } from '../../document/records/layer-types.ts'

/** Source frames, both included. */
export interface TrackingRange {
  start: number
  end: number
}

/** Keeps a time that is a frame's start but for rounding from reaching the frame beside it. */
const ROUNDING = 1e-6

/** The frames of its source that a video layer shows in its composition; null when it is never seen. */
export function trackingRangeOf(
  layer: Layer,
  comp: Composition,
  source: { duration: number; fps: number },
): TrackingRange | null {
  const from = Math.max(0, layer.inPoint)
  const to = Math.min(layer.outPoint, comp.duration)
  if (to <= from) return null
  let earliest = Infinity
  let latest = -Infinity
  for (let frame = Math.floor(from * comp.fps); frame <= Math.ceil(to * comp.fps); frame++) {
    const time = videoSourceTime(layer, Math.min(to, Math.max(from, frame / comp.fps)))
    earliest = Math.min(earliest, time)
    latest = Math.max(latest, time)
  }
  const end = Math.max(0, Math.round(source.duration * source.fps) - 1)
  const start = clampToRange(Math.floor(earliest * source.fps + ROUNDING), { start: 0, end })
  return { start, end: clampToRange(Math.ceil(latest * source.fps - ROUNDING), { start, end }) }
}

export function clampToRange(frame: number, { start, end }: TrackingRange): number {
  return Math.min(end, Math.max(start, Math.round(frame)))
}
