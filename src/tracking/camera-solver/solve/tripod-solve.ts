import { identityPose } from '../math/poses.ts'
import { mat3Mul } from '../math/three-space.ts'
import type { Camera } from './bundle.ts'
import { type KeyframeSolve, rateSolve, Reconstruction } from './reconstruction.ts'
import type { TrackStore } from './track-store.ts'
import { fitRelativeRotation } from './two-view.ts'

/** Solves the keyframes of a camera that only turns, as far as each shares enough tracks with the one before. */
export function solveTripodPan(
  store: TrackStore,
  keyframes: readonly number[],
  focal: number,
  hasFreeFocal = false,
): KeyframeSolve | null {
  const reconstruction = new Reconstruction(store, 'tripod')
  let camera: Camera = { ...identityPose(), focal }
  reconstruction.cameras.set(keyframes[0]!, camera)
  for (const [index, to] of keyframes.slice(1).entries()) {
    const turn = fitRelativeRotation(store, { from: keyframes[index]!, to, focal }, 1)
    if (!turn || turn.sharedCount < 6) break
    camera = { ...camera, rotation: mat3Mul(turn.rotation, camera.rotation) }
    reconstruction.cameras.set(to, camera)
  }
  // The chained turns have drifted, so at first nearly every track is let in.
  reconstruction.triangulate(store.tracks.keys(), 20)
  reconstruction.adjust(15, hasFreeFocal)
  reconstruction.reject()
  reconstruction.triangulate()
  reconstruction.adjust(15, hasFreeFocal)
  return rateSolve(reconstruction, keyframes.length)
}
