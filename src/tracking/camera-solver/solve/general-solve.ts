import type { CameraSolveMethod } from '../camera-analysis-messages.ts'
import { identityPose } from '../math/poses.ts'
import { bestOf } from '../math/statistics.ts'
import { type KeyframeSolve, rateSolve, Reconstruction } from './reconstruction.ts'
import { nearestSolvedFrame, predictPose, register } from './resection.ts'
import { registerFrameRobust } from './robust-registration.ts'
import type { TrackStore } from './track-store.ts'
import { bestInitialPair, type InitialPair, type TwoViewCandidate } from './two-view.ts'

/** Up to this many cameras, refining all of them is cheap. */
const SMALL_SCENE = 12

interface GeneralSolveOptions {
  method: CameraSolveMethod
  /** Among how many keyframes the starting pair is sought. */
  span: number
  /** The index of the keyframe to grow from in both directions. Without it, the solve runs from the first to the last. */
  anchor?: number | undefined
  onStep?: (fraction: number) => void
}

function refine(reconstruction: Reconstruction, maxIterations = 10): void {
  reconstruction.adjust(maxIterations)
  reconstruction.reject()
}

function refineLatest(reconstruction: Reconstruction, count: number): void {
  reconstruction.adjustLocal([...reconstruction.cameras.keys()].slice(-count), 6)
  reconstruction.reject()
}

function startFromPair(store: TrackStore, { from, to, focal }: InitialPair, { pose, points }: TwoViewCandidate) {
  const reconstruction = new Reconstruction(store, 'general')
  reconstruction.cameras.set(from, { ...identityPose(), focal }).set(to, { ...pose, focal })
  for (const [track, point] of points) reconstruction.points.set(track, point)
  refine(reconstruction)
  return reconstruction
}

/** Ends at the first keyframe that can't be placed. */
function growInOrder(reconstruction: Reconstruction, pending: readonly number[], onStep?: (fraction: number) => void) {
  const { cameras, store } = reconstruction
  let refinedSize = cameras.size
  for (const [index, frame] of pending.entries()) {
    if (!register(reconstruction, frame, predictPose(reconstruction, frame))) break
    onStep?.((index + 1) / pending.length)
    reconstruction.triangulate(store.byFrame[frame])
    if (cameras.size > 6 && index % 3 !== 2) continue
    // A large scene is refined whole only when it has grown by half, or the time would rise with the cube of its size.
    if (cameras.size > SMALL_SCENE && cameras.size < 1.5 * refinedSize) {
      refineLatest(reconstruction, 8)
      continue
    }
    refine(reconstruction)
    reconstruction.triangulate()
    refinedSize = cameras.size
  }
  refine(reconstruction)
}

/** Of the frames next to a solved one, that which failed least often, then that which sees the most known points. */
function nextFrame(reconstruction: Reconstruction, pending: Set<number>, failures: Map<number, number>) {
  const { cameras, store } = reconstruction
  const all = [...pending, ...cameras.keys()].sort((a, b) => a - b)
  const isSolved = (index: number) => cameras.has(all[index] ?? -1)
  const frontier = all.filter((frame, index) => pending.has(frame) && (isSolved(index - 1) || isSolved(index + 1)))
  const penalty = (frame: number) => (failures.get(frame) ?? 0) * (store.tracks.length + 1)
  return bestOf(frontier, (frame) => reconstruction.knownTracks(frame).length - penalty(frame))
}

/** Where a keyframe can't be placed, it tries the frame halfway there first. */
function growFromAnchor(
  reconstruction: Reconstruction,
  frames: readonly number[],
  onStep?: (fraction: number) => void,
) {
  const { cameras, store } = reconstruction
  const pending = new Set(frames)
  const failures = new Map<number, number>()
  reconstruction.triangulate()
  for (let frame; (frame = nextFrame(reconstruction, pending, failures)) !== null;) {
    pending.delete(frame)
    if (!registerFrameRobust(reconstruction, frame)) {
      const count = (failures.get(frame) ?? 0) + 1
      const nearest = nearestSolvedFrame(reconstruction, frame)
      failures.set(frame, count)
      if (count <= 3 && Math.abs(nearest - frame) > 1) pending.add(Math.round((frame + nearest) / 2)).add(frame)
      continue
    }
    const added = cameras.size - 2
    onStep?.(Math.min(1, added / frames.length))
    reconstruction.triangulate(store.byFrame[frame])
    refineLatest(reconstruction, 8)
    if (added % 12 !== 0) continue
    refineLatest(reconstruction, cameras.size <= 80 ? cameras.size : 32)
    reconstruction.triangulate()
  }
  refine(reconstruction, 15)
}

/** Solves the keyframes of a camera that travels, from each motion that its starting pair allows, and keeps the best. */
export function solveGeneral(
  store: TrackStore,
  keyframes: readonly number[],
  focal: number,
  { method, span, anchor, onStep }: GeneralSolveOptions,
): KeyframeSolve | null {
  const pair = bestInitialPair(store, keyframes.slice(anchor).slice(0, span), focal, method)
  if (!pair) return null
  const pending = keyframes.filter((frame) => frame !== pair.from && frame !== pair.to)
  const grow = anchor === undefined ? growInOrder : growFromAnchor
  const solves = pair.candidates.map((candidate, index, { length }) => {
    const reconstruction = startFromPair(store, pair, candidate)
    grow(reconstruction, pending, (fraction) => onStep?.((index + fraction) / length))
    return rateSolve(reconstruction, keyframes.length)
  })
  return bestOf(solves, ({ error }) => -error)
}
