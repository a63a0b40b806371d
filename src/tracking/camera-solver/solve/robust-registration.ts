import type { Triple } from '../../../document/records/tracking-types.ts'
import { depthOf } from '../math/poses.ts'
import { median } from '../math/statistics.ts'
import { mat3Mul, mat3TransposeMulVec, vec3Add, vec3Scale } from '../math/three-space.ts'
import type { Reconstruction } from './reconstruction.ts'
import { nearestSolvedFrame, predictPose, register } from './resection.ts'
import { essentialCandidates, fitRelativeRotation, type TwoViewCandidate } from './two-view.ts'

/** Of the known points that some solved frames see; null of fewer than `least`. */
export function medianDepth(reconstruction: Reconstruction, frames: Iterable<number>, least = 5): number | null {
  const depths: number[] = []
  for (const frame of frames) {
    for (const track of reconstruction.knownTracks(frame)) {
      const depth = depthOf(reconstruction.cameras.get(frame)!, reconstruction.points.get(track)!)
      if (depth > 0) depths.push(depth)
    }
    if (depths.length > 400) break
  }
  return depths.length >= least ? median(depths) : null
}

/** World units in one unit of a candidate whose first view is the solved frame `from`. */
function scaleOf(reconstruction: Reconstruction, from: number, { points }: TwoViewCandidate): number | null {
  const camera = reconstruction.cameras.get(from)!
  const ratios = [...points].flatMap(([track, point]) => {
    const known = reconstruction.points.get(track)
    return known && depthOf(camera, known) > 0 ? [depthOf(camera, known) / point[2]] : []
  })
  if (ratios.length >= 3) return median(ratios)
  // Nothing ties the two scales together, so the new part of the scene is taken to be as deep as the old.
  const depth = medianDepth(reconstruction, [from]) ?? medianDepth(reconstruction, reconstruction.cameras.keys())
  return depth && depth / median([...points.values()].map((point) => point[2]))
}

/** Starts anew from two views where the known points have run out, and fits the new piece to the old. */
function reinitializeFromPair(reconstruction: Reconstruction, frame: number): boolean {
  const { store, cameras, points } = reconstruction
  const partners = [...cameras.keys()]
    .filter((solved) => solved !== frame && store.sharedObservations(frame, solved).length >= 20)
    .sort((a, b) => Math.abs(b - frame) - Math.abs(a - frame))
  for (const from of partners.slice(0, 3)) {
    const { rotation, center, focal } = cameras.get(from)!
    const [candidate] = essentialCandidates(store, { from, to: frame, focal })
    if (!candidate || candidate.points.size < 12 || candidate.parallax < 1) continue
    const scale = scaleOf(reconstruction, from, candidate)
    if (!scale) continue
    const toWorld = (point: Triple) => vec3Add(center, mat3TransposeMulVec(rotation, vec3Scale(point, scale)))
    const { pose } = candidate
    cameras.set(frame, { rotation: mat3Mul(pose.rotation, rotation), center: toWorld(pose.center), focal })
    for (const [track, point] of candidate.points) if (!points.has(track)) points.set(track, toWorld(point))
    return true
  }
  return false
}

/** Adds the camera of a frame by all means: as predicted, from a fitted turn, from two views, or as a mere turn. */
export function registerFrameRobust(reconstruction: Reconstruction, frame: number): boolean {
  const predicted = predictPose(reconstruction, frame)
  if (register(reconstruction, frame, predicted)) return true
  const from = nearestSolvedFrame(reconstruction, frame)
  const nearest = reconstruction.cameras.get(from)!
  const turn = fitRelativeRotation(reconstruction.store, { from, to: frame, focal: nearest.focal }, 2)
  const turned = turn && turn.sharedCount >= 8 && { ...nearest, rotation: mat3Mul(turn.rotation, nearest.rotation) }
  if (turned && register(reconstruction, frame, { ...turned, center: predicted.center })) return true
  if (reconstruction.knownTracks(frame).length >= 12) return false
  if (reinitializeFromPair(reconstruction, frame)) return true
  if (!turned || turn.sharedCount < 12 || turn.fit < 0.6) return false
  reconstruction.cameras.set(frame, turned)
  return true
}
