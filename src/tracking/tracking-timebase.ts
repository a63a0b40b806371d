import { isPositiveFinite } from '../document/evaluation/frame-index.ts'
import type { TrackSample, VideoTracking } from '../document/records/tracking-types.ts'

type Samples = Record<string, TrackSample>

/** Moves samples to the frames of the source, in place. `sourceFps` is the source's own frame rate. */
export function conformTrackingTimebase(tracking: VideoTracking, sourceFps: number): void {
  if (!isPositiveFinite(sourceFps)) throw new Error('Invalid source frame rate')
  if (!isPositiveFinite(tracking.fps)) throw new Error('Invalid tracking frame rate')
  if (tracking.fps !== sourceFps) {
    const ratio = sourceFps / tracking.fps
    for (const tracker of tracking.trackers) tracker.samples = retimeSamples(tracker.samples, ratio)
    if (tracking.stabilize) tracking.stabilize.referenceFrame *= ratio
    tracking.fps = sourceFps
  }
  tracking.timebase = 'source'
}

function retimeSamples(samples: Samples, ratio: number): Samples {
  const frames = Object.keys(samples)
    .map(Number)
    .sort((a, b) => a - b)
  return { ...samplesBetween(samples, frames, ratio), ...movedSamples(samples, frames, ratio) }
}

/** New frames between two tracked neighbours; a lost frame leaves a gap. */
function samplesBetween(samples: Samples, frames: readonly number[], ratio: number): Samples {
  const between: Samples = {}
  for (const frame of frames) {
    const from = samples[frame]
    const to = samples[frame + 1]
    if (!from?.ok || !to?.ok) continue
    for (let target = Math.ceil(frame * ratio); target <= Math.floor((frame + 1) * ratio); target++) {
      const u = target / ratio - frame
      const confidences = [from.c, to.c].filter((c) => c !== undefined)
      between[target] = {
        x: from.x + (to.x - from.x) * u,
        y: from.y + (to.y - from.y) * u,
        ok: true,
        ...(confidences.length > 0 && { c: Math.min(...confidences) }),
      }
    }
  }
  return between
}

/** Where two samples land on one frame, one placed by hand wins, then the nearer one. */
function movedSamples(samples: Samples, frames: readonly number[], ratio: number): Samples {
  const winners = new Map<number, { sample: TrackSample; distance: number }>()
  for (const frame of frames) {
    const sample = samples[frame]!
    const target = Math.round(frame * ratio)
    const distance = Math.abs(frame * ratio - target)
    const other = winners.get(target)
    const byHand = Number(sample.m === 1) - Number(other?.sample.m === 1)
    if (!other || byHand > 0 || (byHand === 0 && distance < other.distance - 1e-9)) {
      winners.set(target, { sample, distance })
    }
  }
  return Object.fromEntries([...winners].map(([target, { sample }]) => [target, sample]))
}
