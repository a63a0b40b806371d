import { makeEvaluationContext } from '../../document/evaluation/evaluation-context.ts'
import { filmFrameAt, filmFrameStart, frameCountOf } from '../../document/evaluation/frame-index.ts'
import { videoSourceTime } from '../../document/evaluation/time-remap.ts'
import type { Composition } from '../../document/records/document-types.ts'
import type { Layer } from '../../document/records/layer-types.ts'
import type { FrameCount } from '../../document/records/tracking-types.ts'

/** Source frames, both included. */
export interface TrackingRange {
  start: number
  end: number
}

/** By which a time that is meant to be a frame's start may be later. */
const ROUNDING = 1e-6

/** The frames of its source that a video layer shows in its composition; null when it is never seen. */
export function trackingRangeOf(
  layer: Layer,
  comp: Composition,
  source: FrameCount & { duration: number },
): TrackingRange | null {
  const from = Math.max(0, layer.inPoint)
  const to = Math.min(layer.outPoint, comp.duration)
  if (to <= from) return null
  const context = makeEvaluationContext(comp)
  let earliest = Infinity
  let latest = -Infinity
  for (let frame = Math.floor(from * comp.fps); frame <= Math.ceil(to * comp.fps); frame++) {
    const time = videoSourceTime(layer, Math.min(to, Math.max(from, frame / comp.fps)), context)
    earliest = Math.min(earliest, time)
    latest = Math.max(latest, time)
  }
  const end = (source.frameTimes?.length || frameCountOf(source)) - 1
  const start = clampToRange(filmFrameAt(source, earliest), { start: 0, end })
  const last = filmFrameAt(source, latest)
  // Where Optical Flow draws what is between two frames, the later one is needed too.
  const isBetween = latest - filmFrameStart(source, last) > ROUNDING
  return { start, end: clampToRange(isBetween ? last + 1 : last, { start, end }) }
}

export function clampToRange(frame: number, { start, end }: TrackingRange): number {
  return Math.min(end, Math.max(start, Math.round(frame)))
}
