import { slerpRotation } from '../math/rotations.ts'
import { bestOf } from '../math/statistics.ts'
import { vec3Lerp } from '../math/three-space.ts'
import { bundleAdjust } from './bundle-adjust.ts'
import type { Camera } from './bundle.ts'
import type { Reconstruction } from './reconstruction.ts'
import { INLIER_RANGE } from './track-store.ts'

const MIN_POINTS = 6

/** A reconstruction always has one, as it starts with a camera. */
export function nearestSolvedFrame({ cameras }: Reconstruction, frame: number): number {
  return bestOf(cameras.keys(), (solved) => -Math.abs(solved - frame))!
}

/** Between the solved frames on both sides, or carried on from the nearest two by at most twice their step. */
export function predictPose(reconstruction: Reconstruction, frame: number): Camera {
  const frames = reconstruction.solvedFrames()
  if (frames.length === 1) return reconstruction.cameras.get(frames[0]!)!
  const next = Math.min(frames.length - 1, Math.max(1, frames.findLastIndex((solved) => solved < frame) + 1))
  const [before, after] = [frames[next - 1]!, frames[next]!]
  const [from, to] = [reconstruction.cameras.get(before)!, reconstruction.cameras.get(after)!]
  const t = Math.min(3, Math.max(-2, (frame - before) / (after - before)))
  return {
    rotation: slerpRotation(from.rotation, to.rotation, t),
    center: vec3Lerp(from.center, to.center, t),
    focal: from.focal,
  }
}

/** Fits one camera to the points of some tracks, once for each Huber scale. */
function fitCamera(scene: Reconstruction, frame: number, tracks: number[], start: Camera, hubers: number[]): Camera {
  const { store } = scene
  const count = tracks.length
  const bundle = {
    cameras: [start],
    points: new Float64Array(3 * count),
    pointStarts: new Int32Array(count + 1),
    cameraOf: new Int32Array(count),
    u: new Float64Array(count),
    v: new Float64Array(count),
  }
  tracks.forEach((track, index) => {
    bundle.points.set(scene.points.get(track)!, 3 * index)
    bundle.pointStarts[index + 1] = index + 1
    bundle.u[index] = store.u[store.observation(track, frame)]!
    bundle.v[index] = store.v[store.observation(track, frame)]!
  })
  const held = { fixedCameras: [false], hasFixedCenters: scene.kind === 'tripod', hasFixedPoints: true }
  for (const huber of hubers) {
    bundle.cameras = bundleAdjust(bundle, { ...held, hasFreeFocal: false, huber, maxIterations: 40 }).cameras
  }
  return bundle.cameras[0]!
}

/** The camera that sees the known points as a frame does, if it explains half of them. Changes nothing. */
export function resect(
  reconstruction: Reconstruction,
  frame: number,
  start: Camera,
  noise = reconstruction.store.noise,
): Camera | null {
  const inlierThreshold = INLIER_RANGE * noise
  const known = reconstruction.knownTracks(frame)
  if (known.length < MIN_POINTS) return null
  const tryFrom = (from: Camera) => {
    const camera = fitCamera(reconstruction, frame, known, from, [4 * inlierThreshold, noise])
    return { camera, inliers: known.filter((track) => reconstruction.errorOf(track, frame, camera) <= inlierThreshold) }
  }
  let best = tryFrom(start)
  if (best.inliers.length < 0.8 * known.length) {
    const second = tryFrom(reconstruction.cameras.get(nearestSolvedFrame(reconstruction, frame))!)
    if (second.inliers.length > best.inliers.length) best = second
  }
  if (best.inliers.length < Math.max(MIN_POINTS, known.length / 2)) return null
  return fitCamera(reconstruction, frame, best.inliers, best.camera, [noise])
}

/** Adds the camera of a frame, and gives up the observations that it doesn't explain. */
export function register(reconstruction: Reconstruction, frame: number, start: Camera): boolean {
  const { store } = reconstruction
  const camera = resect(reconstruction, frame, start)
  if (!camera) return false
  reconstruction.cameras.set(frame, camera)
  for (const track of reconstruction.knownTracks(frame)) {
    if (reconstruction.errorOf(track, frame, camera) <= store.inlierThreshold) continue
    reconstruction.outliers[store.observation(track, frame)] = 1
  }
  return true
}
