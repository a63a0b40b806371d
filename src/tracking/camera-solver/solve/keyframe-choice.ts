import type { CameraSolveMethod } from '../camera-analysis-messages.ts'
import { homographyRansac, transferError } from '../math/homography.ts'
import type { Correspondence } from '../math/ransac.ts'
import { bestOf, median } from '../math/statistics.ts'
import type { TrackStore } from './track-store.ts'
import { bestInitialPair } from './two-view.ts'

/** How many keyframes focal lengths and starting views are tried on. */
export const WINDOW_LENGTH = 10

interface KeyframeRule {
  /** The frame has too little in common with the last keyframe, so the one before it must become one. */
  isTooFar: (shared: readonly Correspondence[], keyframe: number) => boolean
  isDue: (shared: readonly Correspondence[], keyframe: number, frame: number) => boolean
}

function medianMove(shared: readonly Correspondence[]): number {
  return median(shared.map(({ p, q }) => Math.hypot(q[0] - p[0], q[1] - p[1])))
}

function pickKeyframes(store: TrackStore, { isTooFar, isDue }: KeyframeRule): number[] {
  const isUsable = (tracks: readonly number[]) => tracks.length >= 8
  const [first, last] = [store.byFrame.findIndex(isUsable), store.byFrame.findLastIndex(isUsable)]
  if (first < 0) return []
  const keyframes = [first]
  for (let frame = first + 1; frame <= last; frame++) {
    const keyframe = keyframes.at(-1)!
    const shared = store.sharedObservations(keyframe, frame)
    if (isTooFar(shared, keyframe)) keyframes.push(frame > keyframe + 1 ? --frame : frame)
    else if (frame === last || isDue(shared, keyframe, frame)) keyframes.push(frame)
  }
  return keyframes
}

/** A keyframe whenever the picture has moved a little or many features are gone. */
export function chooseKeyframes(store: TrackStore): number[] {
  return pickKeyframes(store, {
    isTooFar: (shared) => shared.length < 24,
    isDue: (shared, keyframe, frame) =>
      frame - keyframe >= 12 ||
      shared.length < 0.7 * store.byFrame[keyframe]!.length ||
      medianMove(shared) > 0.015 * store.width,
  })
}

/** Fewer keyframes, set where there is parallax: motion that no homography explains. */
export function chooseKeyframesTurbo(store: TrackStore): number[] {
  const parallax = (shared: readonly Correspondence[], seed: number) => {
    const found = homographyRansac(shared, { threshold: 2 * store.noise, maxIterations: 80, seed })
    return found ? Math.sqrt(median(shared.map((pair) => transferError(found.matrix, pair)))) : 0
  }
  return pickKeyframes(store, {
    isTooFar: (shared, keyframe) => shared.length < Math.max(40, 0.45 * store.byFrame[keyframe]!.length),
    isDue: (shared, keyframe, frame) =>
      frame - keyframe >= 20 || medianMove(shared) > 0.1 * store.width || parallax(shared, frame) > 0.005 * store.width,
  })
}

/** The index of the keyframe, of up to 24 spread over the clip, that has the strongest pair after it. */
export function findAnchorWindow(
  store: TrackStore,
  keyframes: readonly number[],
  focal: number,
  method: CameraSolveMethod,
): number {
  if (keyframes.length <= 3) return 0
  const length = Math.min(keyframes.length - 1, 24)
  const starts = Array.from({ length }, (_, index) => Math.round((index * (keyframes.length - 2)) / (length - 1)))
  const strength = (start: number) =>
    bestInitialPair(store, keyframes.slice(start, start + WINDOW_LENGTH), focal, method)?.score ?? 0
  return bestOf(starts, strength) ?? 0
}
