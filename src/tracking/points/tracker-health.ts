/*
 * Judges tracks and lists the trackers that have each kind of issue. Samples become velocity
 * segments between neighbouring valid frames, and segments of at least three trackers between the
 * same two frames form a consensus. Motion is compared with that consensus, or with the tracker's
 * own motion where there is none or the others disagree. The consensus therefore has to be built
 * from all paths before the first is judged.
 */
import { vectorDistance } from '../../document/geometry/vectors.ts'
import { isPositiveFinite } from '../../document/evaluation/frame-index.ts'
import type { Tracker, TrackSample } from '../../document/records/tracking-types.ts'
import type { Vec2 } from '../../document/records/value-types.ts'
import type { TrackingRange } from '../frames/tracking-range.ts'
import {
  ascending,
  isJumpySegment,
  medianWithout,
  robustSpread,
  vectorMedian,
  type VelocitySegment,
} from './tracker-motion.ts'

export type TrackerIssue = 'untracked' | 'lost' | 'gaps' | 'jumpy' | 'outliers' | 'edge'
/** Tracker ids in list order. A tracker may have several issues. */
export type TrackerHealth = Record<TrackerIssue, string[]>

/** A tracker's samples within the range. */
interface Path {
  tracker: Tracker
  size: number
  sampleCount: number
  valid: (TrackSample & { frame: number })[]
  segments: VelocitySegment[]
}

/** What at least three trackers did between the same two frames. */
interface Consensus {
  sortedX: number[]
  sortedY: number[]
  noise: number
}

export function diagnoseTrackers(trackers: readonly Tracker[], frameSize: Vec2, range: TrackingRange): TrackerHealth {
  const health: TrackerHealth = { untracked: [], lost: [], gaps: [], jumpy: [], outliers: [], edge: [] }
  const paths = trackers.map((tracker) => pathOf(tracker, range))
  const consensus = consensusByKey(paths)
  const expected = range.end - range.start + 1
  for (const path of paths) {
    const { id, samples } = path.tracker
    // Looks at all samples, not just those in the range: a tracker that has samples only outside
    // it gets gaps and lost instead.
    if (Object.keys(samples).length === 0) {
      health.untracked.push(id)
      continue
    }
    // Failed samples count as missing too, since they aren't in the valid list.
    const missing = expected - path.valid.length
    const { isJumpy, isDrifting } = judgeMotion(path, consensus)
    if (missing > 0) health.gaps.push(id)
    if (missing / expected > 0.2) health.lost.push(id)
    if (isJumpy) health.jumpy.push(id)
    if (isDrifting) health.outliers.push(id)
    if (isStuckToEdge(path, frameSize)) health.edge.push(id)
  }
  return health
}

function pathOf(tracker: Tracker, { start, end }: TrackingRange): Path {
  const samples: Path['valid'] = []
  for (let frame = start; frame <= end; frame++) {
    const sample = tracker.samples[frame]
    if (sample) samples.push({ ...sample, frame })
  }
  const valid = samples.filter(({ ok, x, y }) => ok && Number.isFinite(x) && Number.isFinite(y))
  // A segment may span a gap: from x 100 on frame 10 to x 106 on frame 13 it has speed 2, dt 3,
  // mid 11.5 and key 10:13.
  const segments = valid.slice(1).map((to, index) => {
    const from = valid[index]!
    const dt = to.frame - from.frame
    const key = `${from.frame}:${to.frame}`
    return { x: (to.x - from.x) / dt, y: (to.y - from.y) / dt, dt, mid: from.frame + dt / 2, key }
  })
  const size = isPositiveFinite(tracker.trackSize) ? tracker.trackSize : 20
  return { tracker, size, sampleCount: samples.length, valid, segments }
}

function consensusByKey(paths: readonly Path[]): Map<string, Consensus> {
  const filed = new Map<string, VelocitySegment[]>()
  for (const segment of paths.flatMap(({ segments }) => segments)) {
    const others = filed.get(segment.key)
    if (others) others.push(segment)
    else filed.set(segment.key, [segment])
  }
  const consensus = new Map<string, Consensus>()
  for (const [key, segments] of filed) {
    if (segments.length < 3) continue
    consensus.set(key, {
      sortedX: ascending(segments.map(({ x }) => x)),
      sortedY: ascending(segments.map(({ y }) => y)),
      noise: robustSpread(segments, vectorMedian(segments)),
    })
  }
  return consensus
}

function judgeMotion({ segments, size }: Path, consensus: ReadonlyMap<string, Consensus>) {
  // A size of 40 gives 3.2 pixels a frame; the limits 2 and 5 take over below 25 and above 62.5.
  const tolerance = Math.min(5, Math.max(2, 0.08 * size))
  let isJumpy = false
  let compared = 0
  let outliers = 0
  for (const [index, segment] of segments.entries()) {
    const jumpsOnItsOwn = () => isJumpySegment(segments, index, tolerance, size)
    const agreed = consensus.get(segment.key)
    if (!agreed) {
      isJumpy ||= jumpsOnItsOwn()
      continue
    }
    // The tracker's own speed is left out so that it can't pull the median its way: of the speeds
    // 2, 2, 2 and 9, the 9 is compared with 2.
    const others = { x: medianWithout(agreed.sortedX, segment.x), y: medianWithout(agreed.sortedY, segment.y) }
    const deviation = vectorDistance(segment, others)
    const scatter = 4 * agreed.noise
    compared++
    if (deviation > Math.max(3, 0.25 * size, scatter)) outliers++
    // A jolt that all trackers share is the camera's.
    const isCoherent = scatter <= Math.max(tolerance, 0.1 * Math.hypot(others.x, others.y))
    // Where the others scatter too widely to agree, the tracker's own motion decides.
    if (!isCoherent) isJumpy ||= jumpsOnItsOwn()
    else if (deviation > Math.max(tolerance / Math.sqrt(segment.dt), scatter)) {
      // Fewer than four segments leave fewer than three neighbours, too few for the full check of
      // its own motion, so the consensus alone is enough.
      isJumpy ||= segments.length < 4 || jumpsOnItsOwn()
    }
  }
  // Of 39 compared segments, 4 outliers are enough and 3 aren't.
  return { isJumpy, isDrifting: compared >= 5 && outliers / compared > 0.1 }
}

function isStuckToEdge({ valid, size, sampleCount }: Path, frameSize: Vec2): boolean {
  const margin = size / 2 + 1
  const frames = valid
    .filter(({ x, y }) => Math.min(x, y, frameSize.x - x, frameSize.y - y) <= margin)
    .map(({ frame }) => frame)
  // The frames ascend without repeats, so a value two higher two places on means three in a row.
  // Past the end it's undefined and doesn't match.
  const hasThreeInARow = frames.some((frame, index) => frames[index + 2] === frame + 2)
  return hasThreeInARow && frames.length >= 0.1 * sampleCount
}
