import type { CameraSolveOptions } from '../camera-analysis-messages.ts'
import { turnBetween } from '../math/rotations.ts'
import { bestOf, median } from '../math/statistics.ts'
import { vec3Distance, vec3Length } from '../math/three-space.ts'
import { focalFromFov, searchFocalLength } from './focal-search.ts'
import { solveGeneral } from './general-solve.ts'
import { chooseKeyframesTurbo, findAnchorWindow, WINDOW_LENGTH } from './keyframe-choice.ts'
import type { KeyframeSolve, Reconstruction } from './reconstruction.ts'
import type { TrackStore } from './track-store.ts'
import { solveTripodPan } from './tripod-solve.ts'

/** `fraction` is that of the whole solve. */
export type ReportStage = (stage: string, fraction: number) => void

export interface SolveJob extends CameraSolveOptions {
  store: TrackStore
  keyframes: number[]
  report: ReportStage
}

function solveTravelling(job: SolveJob, window: readonly number[], anchor: number | undefined): KeyframeSolve | null {
  const { store, keyframes, method, report } = job
  const options = { method, span: anchor === undefined ? 6 : WINDOW_LENGTH }
  const focal =
    job.focal ??
    searchFocalLength(
      store.width,
      (tried) => solveGeneral(store, window, tried, options)?.error ?? Infinity,
      (fraction) => report('Estimating focal length', 0.05 + 0.3 * fraction),
    )
  const onStep = (fraction: number) => report('Solving keyframes', 0.38 + 0.1 * fraction)
  onStep(0)
  return solveGeneral(store, keyframes, focal, { ...options, anchor, onStep })
}

function solveTurning(job: SolveJob, window: readonly number[]): KeyframeSolve | null {
  const { store, keyframes, report } = job
  const focal =
    job.focal ??
    searchFocalLength(
      store.width,
      (tried) => solveTripodPan(store, window, tried)?.error ?? Infinity,
      (fraction) => report('Checking for a tripod pan', 0.48 + 0.12 * fraction),
    )
  return solveTripodPan(store, keyframes, focal)
}

/** A quick look that spares the tripod's focal search where the camera plainly travels. */
function mayBeTripod({ store, focal }: SolveJob, window: readonly number[], general: KeyframeSolve): boolean {
  const [camera] = general.reconstruction.cameras.values()
  const quick = solveTripodPan(store, window, camera!.focal, focal === undefined)
  return !!quick && quick.error <= 3 * general.error + store.noise
}

/** The camera's whole way is under a hundredth of the scene's depth. */
function hardlyTravels(reconstruction: Reconstruction): boolean {
  const centers = reconstruction.solvedFrames().map((frame) => reconstruction.cameras.get(frame)!.center)
  const depth = median([...reconstruction.points.values()].map((point) => vec3Distance(point, centers[0]!)))
  return centers.every((a) => centers.every((b) => vec3Distance(a, b) < 0.01 * depth))
}

/** The simpler motion wins unless the other explains the footage clearly better. */
function isTripodBetter({ store, turbo }: SolveJob, tripod: KeyframeSolve, general: KeyframeSolve): boolean {
  const reference = general.reconstruction
  const errorOf = ({ reconstruction, error }: KeyframeSolve) =>
    turbo && reference.points.size >= 50 ? reconstruction.crossScore(reference) : error
  const toBeat = errorOf(general)
  return errorOf(tripod) <= Math.max(1.25 * toBeat, toBeat + 0.05 * store.noise) || hardlyTravels(reference)
}

/** A camera that neither travels nor turns tells nothing of the scene or of its lens. */
function standsStill({ cameras, store }: Reconstruction): boolean {
  const [first, ...others] = cameras.values()
  const shifts = others.map(({ rotation, focal }) => focal * vec3Length(turnBetween(first!.rotation, rotation)))
  return shifts.every((shift) => shift < 2 * store.noise)
}

function isComplete({ keyframes }: SolveJob, { reconstruction }: KeyframeSolve): boolean {
  return keyframes.every((frame) => reconstruction.cameras.has(frame))
}

/** Tries a camera that travels and one on a tripod, from the first keyframe or from the strongest views. */
function solveBothWays(job: SolveJob): KeyframeSolve | null {
  const { store, keyframes, method, report } = job
  let anchor: number | undefined
  if (job.turbo && method !== 'tripodPan') {
    report('Finding the strongest starting views', 0.02)
    anchor = findAnchorWindow(store, keyframes, job.focal ?? focalFromFov(store.width, 55), method)
  }
  const window = keyframes.slice(anchor).slice(0, WINDOW_LENGTH)
  const general = method === 'tripodPan' ? null : solveTravelling(job, window, anchor)
  const isInDoubt = () => !general || !isComplete(job, general) || mayBeTripod(job, window, general)
  const tripod = method === 'tripodPan' || (method === 'auto' && isInDoubt()) ? solveTurning(job, window) : null
  return !tripod || (general && !isTripodBetter(job, tripod, general)) ? general : tripod
}

/** The first keyframes mislead when a shot begins at rest or turns before it travels: the whole clip then decides. */
function solveAgainIfPoor(job: SolveJob, first: KeyframeSolve | null): KeyframeSolve | null {
  const { store } = job
  const isWhole = !!first && isComplete(job, first)
  if (job.turbo || (isWhole && first.error <= store.noise)) return first
  const report: ReportStage = (stage, fraction) => job.report(stage, 0.6 + fraction / 30)
  const thorough = { ...job, turbo: true, keyframes: chooseKeyframesTurbo(store), report }
  const second = solveBothWays(thorough)
  const coversMore = !isWhole && second && isComplete(thorough, second) && second.error <= 2 * store.noise
  return coversMore ? second : bestOf([first, second], ({ error }) => -error)
}

/** Null when no motion explains the footage. */
export function solveKeyframes(job: SolveJob): Reconstruction | null {
  const reconstruction = solveAgainIfPoor(job, solveBothWays(job))?.reconstruction
  return !reconstruction || (reconstruction.kind === 'tripod' && standsStill(reconstruction)) ? null : reconstruction
}
