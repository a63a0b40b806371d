/*
 * Solves in stages that work on one reconstruction: keyframes are chosen and solved, refined
 * together, then used to place the remaining frames, and a last adjustment follows before the
 * result is assembled. The order matters, because refining can lower the noise level in the shared
 * track store, from which later stages derive their inlier limits. A frame that can't be placed
 * stays without a camera, whereas a clip without a usable start ends in a `CameraSolveError`.
 */
import type { CameraSolve, CameraSolveMethod, CameraSolveOptions } from '../camera-analysis-messages.ts'
import type { TrackingResult } from '../features/feature-tracker.ts'
import { planarity } from '../math/poses.ts'
import { median } from '../math/statistics.ts'
import { assembleCameraTrack } from './assemble-camera-track.ts'
import type { Camera } from './bundle.ts'
import { chooseKeyframes, chooseKeyframesTurbo } from './keyframe-choice.ts'
import { type ReportStage, type SolveJob, solveKeyframes } from './motion-choice.ts'
import type { Reconstruction } from './reconstruction.ts'
import { predictPose, resect } from './resection.ts'
import { registerFrameRobust } from './robust-registration.ts'
import { TrackStore } from './track-store.ts'

/** Its message is shown to the user as it stands. */
export class CameraSolveError extends Error {}

/** The median length of a two-dimensional Gaussian error, in deviations of one axis. */
const MEDIAN_IN_DEVIATIONS = Math.sqrt(2 * Math.LN2)
const MAX_CAMERAS_ADJUSTED_TOGETHER = 60

/** Clean footage earns a stricter threshold; the noise level never rises. */
function reestimateNoise(reconstruction: Reconstruction, factor: number): void {
  const { store } = reconstruction
  const errors: number[] = []
  reconstruction.forEachInlier((error) => errors.push(error))
  if (errors.length > 20) {
    const deviation = median(errors) / MEDIAN_IN_DEVIATIONS
    // With a factor of 1, a median error of 0.2355 gives a deviation of 0.2 and so a noise of 0.3,
    // which narrows the inlier limit from 2 to 1.2 pixels. The floor of 0.05 keeps near-perfect
    // tracks from shrinking the limit to nothing.
    store.noise = Math.min(store.noise, Math.max(0.05 * Math.max(1, factor), 1.5 * deviation))
  }
  // Verdicts made with the old noise level are dropped, so that observations are judged afresh by
  // the new one.
  reconstruction.outliers.fill(0)
  reconstruction.reject()
}

function refineKeyframes(reconstruction: Reconstruction, hasFreeFocal: boolean, factor: number): void {
  reconstruction.adjust(40, hasFreeFocal)
  reconstruction.reject()
  reestimateNoise(reconstruction, factor)
  reconstruction.triangulate()
  reconstruction.adjust(40, hasFreeFocal)
  reconstruction.reject()
  reconstruction.adjust(20, hasFreeFocal)
}

/** Each frame is placed against the keyframes alone, so that a bad one can't lead the next astray. */
function resectOtherFrames(reconstruction: Reconstruction, { store, turbo, report }: SolveJob): number[] {
  const place = (frame: number): Camera | null | undefined => {
    const start = predictPose(reconstruction, frame)
    // The noise was measured on the whole clip; its fastest frames may well have more.
    const camera = resect(reconstruction, frame, start) ?? resect(reconstruction, frame, start, store.expectedNoise)
    if (camera || !turbo || reconstruction.kind === 'tripod') return camera
    // `registerFrameRobust` writes the camera and sometimes new points into what it is given, so
    // it works on a clone, and only the camera is taken over.
    const clone = reconstruction.cloneWithoutOutliers()
    return registerFrameRobust(clone, frame) ? clone.cameras.get(frame) : null
  }
  const unsolved = [...store.byFrame.keys()].filter((frame) => !reconstruction.cameras.has(frame))
  const cameras = unsolved.map((frame, index) => {
    // With 160 frames to place, index 80 reports 0.825, and the stage stays below the 0.9 that
    // follows.
    if (index > 0 && index % 16 === 0) report('Resecting frames', 0.75 + (0.15 * index) / unsolved.length)
    return place(frame)
  })
  // Written only after the last frame is placed, since `predictPose` would otherwise interpolate
  // from cameras found a moment ago.
  cameras.forEach((camera, index) => camera && reconstruction.cameras.set(unsolved[index]!, camera))
  return unsolved.filter((_, index) => cameras[index])
}

function adjustFinally(reconstruction: Reconstruction, resected: readonly number[], hasFreeFocal: boolean): void {
  const { cameras } = reconstruction
  reconstruction.triangulate()
  reconstruction.reject()
  if (cameras.size <= MAX_CAMERAS_ADJUSTED_TOGETHER) reconstruction.adjust(25, hasFreeFocal)
  else {
    // Only the frames placed by resection are refitted, each from its present camera, which it
    // keeps if the fit fails; the keyframes stay as refined.
    for (const frame of resected) {
      const camera = cameras.get(frame)!
      cameras.set(frame, resect(reconstruction, frame, camera) ?? camera)
    }
  }
  reconstruction.reject()
}

/**
 * A tripod solve overrides the requested method, and flatness is measured only when the choice was
 * left to `auto`.
 */
function methodUsed({ kind, points }: Reconstruction, method: CameraSolveMethod): CameraSolve['methodUsed'] {
  if (kind === 'tripod') return 'tripodPan'
  if (method !== 'auto') return method
  return planarity([...points.values()]) < 0.08 ? 'mostlyFlat' : 'typical'
}

/** Turns tracks into a camera for every frame and a cloud of points. Equal tracks give equal results. */
export function solveCamera(tracking: TrackingResult, options: CameraSolveOptions, report: ReportStage): CameraSolve {
  const { method, turbo } = options
  if (tracking.frames < 2) throw new CameraSolveError('The clip must be at least two frames long.')
  report('Selecting keyframes', 0)
  const store = new TrackStore(tracking)
  const keyframes = turbo ? chooseKeyframesTurbo(store) : chooseKeyframes(store)
  if (keyframes.length < 2) throw new CameraSolveError('Not enough features were tracked to solve the camera.')

  // Zero, a negative number, NaN or infinity counts as no focal length, and then the adjustments
  // are free to change it.
  const focal = options.focal && options.focal > 0 && Number.isFinite(options.focal) ? options.focal : undefined
  const job = { store, keyframes, method, turbo, focal, report }
  const reconstruction = solveKeyframes(job)
  if (!reconstruction) throw new CameraSolveError('The camera could not be solved: not enough parallax or features.')

  report('Refining keyframes', 0.62)
  refineKeyframes(reconstruction, focal === undefined, tracking.factor)
  report('Resecting frames', 0.75)
  const resected = resectOtherFrames(reconstruction, job)
  report('Final adjustment', 0.9)
  adjustFinally(reconstruction, resected, focal === undefined)
  report('Finishing', 0.98)
  return { size: tracking.size, methodUsed: methodUsed(reconstruction, method), ...assembleCameraTrack(reconstruction) }
}
