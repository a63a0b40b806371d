/*
 * Converts tracking data from one way of counting frames to another, changing the tracking object
 * in place. Even rates on both sides are handled by a plain ratio with interpolation; if either
 * side has frame times, samples are matched by the picture shown at a moment instead. The old rate
 * is needed for all conversions, so the new one is stored after them.
 */
import { isSameValue } from '../base/same-value.ts'
import { filmFrameAt, filmFrameMiddle, isPositiveFinite } from '../document/evaluation/frame-index.ts'
import type { FrameCount, TrackSample, VideoTracking } from '../document/records/tracking-types.ts'

type Samples = Record<string, TrackSample>

/** Whether a frame's number means the same in both. */
export function isCountedAlike(a: FrameCount, b: FrameCount): boolean {
  return a.fps === b.fps && isSameValue(a.frameTimes, b.frameTimes)
}

/** Moves samples to the frames of the source, in place. */
export function conformTrackingTimebase(tracking: VideoTracking, { fps, frameTimes }: FrameCount): void {
  // Both checks come before the first write, so an error leaves the tracking as it was.
  if (!isPositiveFinite(fps)) throw new Error('Invalid source frame rate')
  if (!isPositiveFinite(tracking.fps)) throw new Error('Invalid tracking frame rate')
  const [before, source] = [
    { fps: tracking.fps, frameTimes: tracking.frameTimes },
    { fps, frameTimes },
  ]
  if (!isCountedAlike(before, source)) {
    const ratio = fps / before.fps
    const isEven = !before.frameTimes && !frameTimes
    for (const tracker of tracking.trackers) {
      const { samples } = tracker
      tracker.samples = isEven ? retimeSamples(samples, ratio) : samplesByPicture(samples, before, source)
    }
    if (tracking.stabilize) {
      const { referenceFrame } = tracking.stabilize
      // An even rate may leave a fraction: 7 from 24 to 30 fps becomes 8.75.
      const frame = isEven ? referenceFrame * ratio : filmFrameAt(source, filmFrameMiddle(before, referenceFrame))
      tracking.stabilize.referenceFrame = frame
    }
    tracking.fps = fps
    if (frameTimes) tracking.frameTimes = frameTimes
    else delete tracking.frameTimes
  }
  tracking.timebase = 'source'
}

/** Where a rate varies, each frame gets the sample of the one that was shown at its time. */
function samplesByPicture(samples: Samples, before: FrameCount, source: FrameCount): Samples {
  const frames = Object.keys(samples).map(Number)
  if (frames.length === 0) return samples
  const last = filmFrameAt(source, filmFrameMiddle(before, Math.max(...frames)))
  const moved: Samples = {}
  // Walks the new frames and looks back for the old one, so a sample can fill several frames or be
  // dropped. Those frames then share one sample object. Middles are used to keep rounding at a
  // frame's edge from picking its neighbour.
  for (let frame = filmFrameAt(source, filmFrameMiddle(before, Math.min(...frames))); frame <= last; frame++) {
    const sample = samples[filmFrameAt(before, filmFrameMiddle(source, frame))]
    if (sample) moved[frame] = sample
  }
  return moved
}

function retimeSamples(samples: Samples, ratio: number): Samples {
  const frames = Object.keys(samples)
    .map(Number)
    .sort((a, b) => a - b)
  // The moved samples are spread last, so where both have a frame the tracked sample wins over the
  // interpolated one and keeps all its fields.
  return { ...samplesBetween(samples, frames, ratio), ...movedSamples(samples, frames, ratio) }
}

/** New frames between two tracked neighbours; a lost frame leaves a gap. */
function samplesBetween(samples: Samples, frames: readonly number[], ratio: number): Samples {
  const between: Samples = {}
  for (const frame of frames) {
    const from = samples[frame]
    // Just the very next frame counts as a neighbour, so nothing is filled in across a gap.
    const to = samples[frame + 1]
    if (!from?.ok || !to?.ok) continue
    for (let target = Math.ceil(frame * ratio); target <= Math.floor((frame + 1) * ratio); target++) {
      // Runs from 0 to 1 between the two: for target 21 at ratio 2, from frame 10, it's 0.5.
      const u = target / ratio - frame
      // The weaker confidence is kept; if neither sample has one, the field is left out.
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
    // The margin absorbs rounding errors, so equal distances count as a tie. Frames come in
    // ascending order, and the earlier one then stays.
    if (!other || byHand > 0 || (byHand === 0 && distance < other.distance - 1e-9)) {
      winners.set(target, { sample, distance })
    }
  }
  return Object.fromEntries([...winners].map(([target, { sample }]) => [target, sample]))
}
