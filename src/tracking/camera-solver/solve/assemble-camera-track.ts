/*
 * Turns a reconstruction into a list of camera frames and track points with their errors. Camera
 * centres and points go through the same shift, turn and scale, so that they stay consistent with
 * each other. At least one frame must be solved, and the solved frames must come in ascending
 * order, since the ends are read from the list.
 */
import type { SolvedCameraFrame, SolvedTrackPoint, Triple } from '../../../document/records/tracking-types.ts'
import type { CameraSolve } from '../camera-analysis-messages.ts'
import { toCameraFrame } from '../math/poses.ts'
import { turnBetween } from '../math/rotations.ts'
import { vec3Scale } from '../math/three-space.ts'
import type { Reconstruction } from './reconstruction.ts'
import { predictPose } from './resection.ts'
import { medianDepth } from './robust-registration.ts'

/** Expresses a reconstruction as its first camera sees it, scaled so that the middle depth there is 1. */
export function assembleCameraTrack(reconstruction: Reconstruction): Omit<CameraSolve, 'size' | 'methodUsed'> {
  const { store, cameras, kind } = reconstruction
  const solved = reconstruction.solvedFrames()
  const [first, last] = [solved[0]!, solved.at(-1)!]
  const reference = cameras.get(first)!
  // Other kinds keep their scale, as does a median depth that comes out as zero or NaN.
  const depth = (kind === 'general' && medianDepth(reconstruction, [first], 1)) || 1
  const toWorld = (point: Triple) => vec3Scale(toCameraFrame(reference, point), 1 / depth)

  const frames = store.byFrame.map((_, frame): SolvedCameraFrame => {
    // Frames outside the solved range hold the nearest end camera, and gaps within it are
    // predicted. With frames 3 to 10 solved, frame 0 gets the pose of 3 but is still marked
    // unsolved.
    const held = cameras.get(Math.min(last, Math.max(first, frame)))
    const { rotation, center, focal } = held ?? predictPose(reconstruction, frame)
    return {
      rot: turnBetween(reference.rotation, rotation),
      center: toWorld(center),
      focal,
      solved: cameras.has(frame),
    }
  })

  const sums = new Float64Array(store.tracks.length)
  const counts = new Int32Array(store.tracks.length)
  reconstruction.forEachInlier((error, track) => {
    sums[track]! += error
    counts[track]!++
  })
  const points = store.tracks.flatMap(({ first, last }, id): SolvedTrackPoint[] => {
    const point = reconstruction.points.get(id)
    return point ? [{ id, pos: toWorld(point), error: sums[id]! / counts[id]!, first, last }] : []
  })
  const total = (values: Iterable<number>) => [...values].reduce((sum, value) => sum + value, 0)
  // Each observation weighs the same, not each track: errors 1, 1, 1 on one track and 5 on another
  // average 2, not 3.
  return { averageError: total(sums) / Math.max(1, total(counts)), frames, points }
}
