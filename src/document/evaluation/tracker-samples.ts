import { lastIndexAtOrBefore } from '../../base/ascending-values.ts'
import { lerpVectors, subtractVectors } from '../geometry/vectors.ts'
import type { Affine2D } from '../records/geometry-types.ts'
import type { Layer } from '../records/layer-types.ts'
import { isLayerTrackPointPath, trackerForPath, videoTrackingOf } from '../records/property-paths.ts'
import type { Tracker, TrackerRef, TrackSample, VideoTracking } from '../records/tracking-types.ts'
import type { Vec2 } from '../records/value-types.ts'
import type { EvaluationContext } from './evaluation-context.ts'
import { shownFilmFrame } from './time-remap.ts'

type TrackerSamples = Tracker['samples']

export const TRACKER_SMOOTH_MAX = 100

const okFrameLists = new WeakMap<TrackerSamples, readonly number[]>()

/** The frames that the tracker was found in, ascending. */
export function okTrackedFrames(tracker: Tracker): readonly number[] {
  const { samples } = tracker
  let frames = okFrameLists.get(samples)
  if (!frames) {
    frames = Object.keys(samples)
      .filter((frame) => samples[frame]?.ok)
      .map(Number)
      .sort((a, b) => a - b)
    okFrameLists.set(samples, frames)
  }
  return frames
}

/** Some were found before the tracker's settings were changed. */
export function hasStaleSamples({ samples, rev, samplesRev }: Tracker): boolean {
  const found = Object.values(samples)
  return found.length > 0 && ((samplesRev ?? 0) !== (rev ?? 0) || found.some(({ old }) => old === 1))
}

const smoothed = new WeakMap<TrackerSamples, { passes: number; samples: TrackerSamples }>()

/** The samples with the tracker's smoothing. Ends of runs and samples placed by hand stay where they are. */
export function smoothedTrackerSamples(tracker: Tracker): TrackerSamples {
  const passes = Math.min(TRACKER_SMOOTH_MAX, Math.max(0, Math.round(tracker.smooth ?? 0)))
  if (!passes) return tracker.samples
  const known = smoothed.get(tracker.samples)
  if (known?.passes === passes) return known.samples
  const samples = { ...tracker.samples }
  for (const run of consecutiveRuns(okTrackedFrames(tracker))) smoothRun(samples, run, passes)
  smoothed.set(tracker.samples, { passes, samples })
  return samples
}

function consecutiveRuns(frames: readonly number[]): number[][] {
  const runs: number[][] = []
  for (const frame of frames) {
    const run = runs.at(-1)
    if (run && run.at(-1) === frame - 1) run.push(frame)
    else runs.push([frame])
  }
  return runs
}

/** Replaces the samples of one run in the given map. */
function smoothRun(samples: TrackerSamples, run: readonly number[], passes: number) {
  const last = run.length - 1
  const own = run.map((frame) => samples[frame]!)
  const isPinned = own.map((sample, i) => i === 0 || i === last || sample.m === 1)
  if (isPinned.every(Boolean)) return
  const xs = smoothSeries(
    own.map((sample) => sample.x),
    isPinned,
    passes,
  )
  const ys = smoothSeries(
    own.map((sample) => sample.y),
    isPinned,
    passes,
  )
  for (const [i, frame] of run.entries()) {
    if (!isPinned[i]) samples[frame] = { ...own[i]!, x: xs[i]!, y: ys[i]! }
  }
}

function smoothSeries(values: readonly number[], isPinned: readonly boolean[], passes: number): ArrayLike<number> {
  let now = Float64Array.from(values)
  let next = Float64Array.from(values)
  for (let pass = 0; pass < passes; pass++) {
    for (let i = 1; i < values.length - 1; i++) {
      if (!isPinned[i]) next[i] = now[i]! + 0.5 * ((now[i - 1]! + now[i + 1]!) / 2 - now[i]!)
    }
    ;[now, next] = [next, now]
  }
  return now
}

function pointOf({ x, y }: TrackSample | Vec2): Vec2 {
  return { x, y }
}

/**
 * Where the tracker is, between frames too. Where it was lost, as behind a passing hand, it goes on evenly to where it is
 * found again; before and after its whole track it stays where that begins and ends.
 */
export function interpolatedTrackerPosition(tracker: Tracker, frame: number): Vec2 {
  const frames = okTrackedFrames(tracker)
  if (frames.length === 0) return pointOf(tracker.point)
  const index = lastIndexAtOrBefore(frames, frame)
  const from = frames[index]!
  const to = frames[index + 1]
  const samples = smoothedTrackerSamples(tracker)
  const a = samples[from]!
  if (to === undefined || frame <= from) return pointOf(a)
  const b = samples[to]!
  return lerpVectors(a, b, (frame - from) / (to - from))
}

/** Where a tracker is, and the line that leads from it to another one. */
interface TrackerPair {
  point: Vec2
  line: Vec2
}

/**
 * While only one of both is lost, the line between them goes on evenly and leads to it from the other: two places that
 * go on by themselves would turn the picture with every shake of the camera. While both are lost, the pair goes on
 * evenly from where it was last to where it is next.
 */
export function trackerPairAt(first: Tracker, second: Tracker, frame: number): TrackerPair {
  const before = Math.floor(frame)
  const pair = trackerPairInFrame(first, second, before)
  return frame === before ? pair : pairBetween(pair, trackerPairInFrame(first, second, before + 1), frame - before)
}

function trackerPairInFrame(first: Tracker, second: Tracker, frame: number): TrackerPair {
  const frames = [first, second].flatMap((tracker) => {
    const found = okTrackedFrames(tracker)
    const index = lastIndexAtOrBefore(found, frame)
    return found.slice(index, index + 2)
  })
  const earlier = frames.filter((found) => found <= frame)
  const later = frames.filter((found) => found >= frame)
  const from = earlier.length > 0 ? Math.max(...earlier) : Math.min(...later)
  const to = later.length > 0 ? Math.min(...later) : from
  const pair = foundPair(first, second, from)
  return from === to ? pair : pairBetween(pair, foundPair(first, second, to), (frame - from) / (to - from))
}

/** In a frame in which one of them was found. */
function foundPair(first: Tracker, second: Tracker, frame: number): TrackerPair {
  const point = interpolatedTrackerPosition(first, frame)
  const end = interpolatedTrackerPosition(second, frame)
  const isFirstFound = first.samples[frame]?.ok === true
  const isSecondFound = second.samples[frame]?.ok === true
  const line = isFirstFound === isSecondFound ? null : lineThroughLostFrame(first, second, frame)
  if (!line) return { point, line: subtractVectors(end, point) }
  return { point: isFirstFound ? point : subtractVectors(end, line), line }
}

function pairBetween(a: TrackerPair, b: TrackerPair, fraction: number): TrackerPair {
  return { point: lerpVectors(a.point, b.point, fraction), line: lerpVectors(a.line, b.line, fraction) }
}

/** Between the nearest frames in which both were found; null when there are none. */
function lineThroughLostFrame(first: Tracker, second: Tracker, frame: number): Vec2 | null {
  const [lost, seen] = first.samples[frame]?.ok ? [second, first] : [first, second]
  const frames = okTrackedFrames(lost)
  const isShared = (index: number) => seen.samples[frames[index]!]?.ok === true
  let from = lastIndexAtOrBefore(frames, frame)
  let to = from
  while (from >= 0 && !(frames[from]! < frame && isShared(from))) from--
  while (to < frames.length && !(frames[to]! > frame && isShared(to))) to++
  const [start, end] = [frames[from] ?? frames[to], frames[to] ?? frames[from]]
  if (start === undefined || end === undefined) return null
  const lineIn = (shared: number) =>
    subtractVectors(interpolatedTrackerPosition(second, shared), interpolatedTrackerPosition(first, shared))
  return start === end ? lineIn(start) : lerpVectors(lineIn(start), lineIn(end), (frame - start) / (end - start))
}

export function trackerPositionAtFrame(tracker: Tracker, frame: number): Vec2 {
  return interpolatedTrackerPosition(tracker, frame)
}

/** Where a tracker is in the picture. The two that steady it lead to each other while one is lost. */
export function trackedPlaceAt({ trackers, stabilize }: VideoTracking, tracker: Tracker, frame: number): Vec2 {
  const { enabled, type, positionTrackerId = null, rotationTrackerId = null } = stabilize ?? {}
  const pair = enabled && type !== 'position' ? [positionTrackerId, rotationTrackerId] : []
  const otherId = pair.includes(tracker.id) ? pair.find((id) => id !== tracker.id) : undefined
  const other = trackers.find(({ id }) => id === otherId)
  return other ? trackerPairAt(tracker, other, frame).point : interpolatedTrackerPosition(tracker, frame)
}

/** The point that a track point path names, in source pixels; the layer's own point is its origin. */
export function trackPointAt(layer: Layer, path: string, t: number, context: EvaluationContext): Vec2 | null {
  const tracking = videoTrackingOf(layer)
  if (!tracking) return null
  if (isLayerTrackPointPath(path)) return { x: 0, y: 0 }
  const tracker = trackerForPath(layer, path)
  return tracker && trackedPlaceAt(tracking, tracker, shownFilmFrame(layer, tracking, t, context))
}

/** From source pixels to the layer's own, whose origin is the middle of the picture. */
export function centeredSourcePoint(tracking: VideoTracking, point: Vec2): Vec2 {
  const { sourceSize } = tracking
  return sourceSize ? { x: point.x - sourceSize.x / 2, y: point.y - sourceSize.y / 2 } : point
}

/** Where a layer that follows a tracker is put, turned and scaled, in the pixels of the video layer. */
export function trackerMatrix(
  layer: Layer,
  tracker: string | TrackerRef,
  t: number,
  context: EvaluationContext,
): Affine2D {
  const ref: TrackerRef = typeof tracker === 'string' ? { trackerId: tracker } : tracker
  const tracking = videoTrackingOf(layer)
  const primary = tracking?.trackers.find(({ id }) => id === ref.trackerId)
  if (!tracking || !primary) return [1, 0, 0, 1, 0, 0]
  const frame = shownFilmFrame(layer, tracking, t, context)
  const secondary = secondTracker(tracking, ref)
  const pair = secondary && trackerPairAt(primary, secondary, frame)
  const { x, y } = centeredSourcePoint(tracking, pair?.point ?? trackedPlaceAt(tracking, primary, frame))
  const turn = pair && secondTrackerTurn(primary, secondary, pair.line, ref.mode === 'position-rotation-scale')
  return turn ? [turn.x, turn.y, -turn.y, turn.x, x, y] : [1, 0, 0, 1, x, y]
}

function secondTracker({ trackers }: VideoTracking, ref: TrackerRef): Tracker | undefined {
  const { trackerId, mode = 'position', secondaryTrackerId } = ref
  if (mode === 'position' || !secondaryTrackerId || secondaryTrackerId === trackerId) return undefined
  return trackers.find(({ id }) => id === secondaryTrackerId)
}

/** How the line between two trackers has turned and grown since both were first seen; null when they never were. */
function secondTrackerTurn(primary: Tracker, secondary: Tracker, now: Vec2, isScaled: boolean): Vec2 | null {
  const reference = okTrackedFrames(primary).find((each) => secondary.samples[each]?.ok)
  if (reference === undefined) return null
  const { line: start } = trackerPairAt(primary, secondary, reference)
  const startLength = Math.hypot(start.x, start.y)
  const length = Math.hypot(now.x, now.y)
  if (startLength < 1e-6 || length < 1e-6) return null
  const angle = Math.atan2(now.y, now.x) - Math.atan2(start.y, start.x)
  const scale = isScaled ? length / startLength : 1
  return { x: Math.cos(angle) * scale, y: Math.sin(angle) * scale }
}
