import type { Triple } from '../../../document/records/tracking-types.ts'
import type { CameraSolveMethod } from '../camera-analysis-messages.ts'
import { decomposeEssential, essentialRansac } from '../math/essential.ts'
import { decomposeHomography, homographyRansac } from '../math/homography.ts'
import { identityPose, parallaxAngle, type Pose, poseFromRt, reprojectionError } from '../math/poses.ts'
import { triangulatePair, votePose } from '../math/poses.ts'
import { fitRotation, turnBetween } from '../math/rotations.ts'
import { bestOf, median } from '../math/statistics.ts'
import { mat3MulVec, type Matrix3, type Point2, vec3Distance, vec3Length, vec3Normalize } from '../math/three-space.ts'
import type { SharedObservation, TrackStore } from './track-store.ts'

const MIN_SHARED = 12

/** Two frames, seen through one lens. */
interface FramePair {
  from: number
  to: number
  focal: number
}

/** The second view one unit away from the first, which stands at the origin, and the points that both explain. */
export interface TwoViewCandidate {
  pose: Pose
  points: Map<number, Triple>
  /** The median over the points, in degrees. */
  parallax: number
}

function candidateOf(pose: Pose, shared: readonly SharedObservation[], limit: number): TwoViewCandidate[] {
  const first = identityPose()
  const points = new Map<number, Triple>()
  const angles: number[] = []
  for (const pair of shared) {
    const point = triangulatePair(pose, pair)
    if (!point || reprojectionError(first, 1, point, pair.p[0], pair.p[1]) >= limit) continue
    const angle = parallaxAngle(first.center, pose.center, point)
    if (angle <= 0.3 || reprojectionError(pose, 1, point, pair.q[0], pair.q[1]) >= limit) continue
    points.set(pair.track, point)
    angles.push(angle)
  }
  return points.size >= Math.max(10, shared.length / 3) ? [{ pose, points, parallax: median(angles) }] : []
}

/** At most one. It needs a scene with depth. */
export function essentialCandidates(store: TrackStore, { from, to, focal }: FramePair): TwoViewCandidate[] {
  const shared = store.sharedObservations(from, to, focal)
  if (shared.length < MIN_SHARED) return []
  const options = { threshold: (2 * store.noise) / focal, maxIterations: 400, seed: 7919 * from + to }
  const found = essentialRansac(shared, options)
  const pose = found && votePose(decomposeEssential(found.matrix), found.inliers)
  return pose ? candidateOf(pose, shared, store.inlierThreshold / focal) : []
}

/** They need a plane that fills much of the picture. */
function homographyCandidates(store: TrackStore, { from, to, focal }: FramePair): TwoViewCandidate[] {
  const shared = store.sharedObservations(from, to, focal)
  if (shared.length < MIN_SHARED) return []
  const key = `${from} ${to}`
  if (!store.homographies.has(key)) {
    const options = { threshold: 2 * store.noise, maxIterations: 500, seed: 31 * from + to }
    store.homographies.set(key, homographyRansac(store.sharedObservations(from, to), options))
  }
  const found = store.homographies.get(key)
  if (!found) return []
  const h = found.matrix
  const normalized: Matrix3 = [h[0], h[1], h[2] / focal, h[3], h[4], h[5] / focal, h[6] * focal, h[7] * focal, h[8]]
  const normalize = ([x, y]: Point2): Point2 => [x / focal, y / focal]
  const inliers = found.inliers.map(({ p, q }) => ({ p: normalize(p), q: normalize(q) }))
  return decomposeHomography(normalized, inliers)
    .filter(({ translation }) => vec3Length(translation) > 1e-6)
    .map(({ rotation, translation }) => poseFromRt({ rotation, translation: vec3Normalize(translation) }))
    .flatMap((pose) => candidateOf(pose, shared, store.inlierThreshold / focal))
}

export interface InitialPair extends FramePair {
  score: number
  /** The best first. A plane allows two motions, and only further frames tell which is true. */
  candidates: TwoViewCandidate[]
}

function isSamePose(a: Pose, b: Pose): boolean {
  return vec3Length(turnBetween(a.rotation, b.rotation)) <= 0.001 && vec3Distance(a.center, b.center) <= 0.001
}

/** Pairs the first keyframe with the one of the others that gives the most points with the most parallax. */
export function bestInitialPair(
  store: TrackStore,
  keyframes: readonly number[],
  focal: number,
  method: CameraSolveMethod,
): InitialPair | null {
  const scoreOf = ({ points, parallax }: TwoViewCandidate) => points.size * Math.min(4, parallax)
  const pairs = keyframes.slice(1).map((to): InitialPair | null => {
    const pair = { from: keyframes[0]!, to, focal }
    const deep = method === 'mostlyFlat' ? [] : essentialCandidates(store, pair)
    const flat = method === 'typical' ? [] : homographyCandidates(store, pair)
    const best = bestOf([...deep, ...flat], scoreOf)
    if (!best) return null
    const candidates = [best]
    for (const other of flat) if (!candidates.some(({ pose }) => isSamePose(pose, other.pose))) candidates.push(other)
    return { ...pair, score: scoreOf(best), candidates }
  })
  return bestOf(pairs, ({ score }) => score)
}

interface RelativeRotation {
  rotation: Matrix3
  sharedCount: number
  /** The share of the tracks that the rotation alone roughly explains. */
  fit: number
}

/** How the camera turned between two frames if it didn't move. Each refit leaves out the tracks that fit worst. */
export function fitRelativeRotation(store: TrackStore, pair: FramePair, refits: number): RelativeRotation | null {
  const shared = store.sharedObservations(pair.from, pair.to, pair.focal)
  const from = shared.map(({ p }) => vec3Normalize([...p, 1]))
  const to = shared.map(({ q }) => vec3Normalize([...q, 1]))
  const errorsOf = (turn: Matrix3) => from.map((bearing, index) => vec3Distance(to[index]!, mat3MulVec(turn, bearing)))
  let rotation = fitRotation(from, to)
  if (!rotation) return null
  for (let pass = 0; pass < refits; pass++) {
    const errors = errorsOf(rotation)
    const limit = Math.max(3 * median(errors), store.inlierThreshold / pair.focal)
    const kept = (bearings: Triple[]) => bearings.filter((_, index) => errors[index]! <= limit)
    if (kept(from).length < 4) break
    rotation = fitRotation(kept(from), kept(to)) ?? rotation
  }
  const rough = Math.max(2 * store.inlierThreshold, 0.01 * store.width) / pair.focal
  const fit = errorsOf(rotation).filter((error) => error <= rough).length / shared.length
  return { rotation, sharedCount: shared.length, fit }
}
