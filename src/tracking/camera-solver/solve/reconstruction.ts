import type { Triple } from '../../../document/records/tracking-types.ts'
import { parallaxAngle, RayMeeting, reprojectionError } from '../math/poses.ts'
import { mat3TransposeMulVec, vec3Add, vec3Normalize } from '../math/three-space.ts'
import { bundleAdjust } from './bundle-adjust.ts'
import type { Bundle, Camera } from './bundle.ts'
import type { TrackStore } from './track-store.ts'

/** On a tripod the camera only turns, and points are directions. */
type MotionKind = 'general' | 'tripod'

/** Degrees. With less, the depth of a point is a guess. */
const MIN_PARALLAX = 1
const MIN_KEPT_PARALLAX = 0.2

const rays = new RayMeeting()

/** The cameras and points found so far, and the observations that were given up. */
export class Reconstruction {
  readonly store: TrackStore
  readonly kind: MotionKind
  /** By frame. */
  readonly cameras = new Map<number, Camera>()
  /** By track. */
  readonly points = new Map<number, Triple>()
  /** A flag for each observation. */
  readonly outliers: Uint8Array

  constructor(store: TrackStore, kind: MotionKind) {
    this.store = store
    this.kind = kind
    this.outliers = new Uint8Array(store.u.length)
  }

  cloneWithoutOutliers(): Reconstruction {
    const clone = new Reconstruction(this.store, this.kind)
    for (const [frame, camera] of this.cameras) clone.cameras.set(frame, camera)
    for (const [track, point] of this.points) clone.points.set(track, point)
    return clone
  }

  /** Ascending. */
  solvedFrames(): number[] {
    return [...this.cameras.keys()].sort((a, b) => a - b)
  }

  /** The tracks of a frame that have a point. */
  knownTracks(frame: number): number[] {
    return this.store.byFrame[frame]!.filter((track) => this.points.has(track))
  }

  /** Source pixels; infinite without a point in front of the camera. */
  errorOf(track: number, frame: number, camera: Camera, point = this.points.get(track)): number {
    const seen = this.store.observation(track, frame)
    return point ? reprojectionError(camera, camera.focal, point, this.store.u[seen]!, this.store.v[seen]!) : Infinity
  }

  /** Visits the observations of solved frames that have a point and aren't given up. */
  forEachInlier(visit: (error: number, track: number, frame: number) => void): void {
    for (const [frame, camera] of this.cameras) {
      for (const track of this.store.byFrame[frame]!) {
        const point = this.points.get(track)
        if (!point || this.outliers[this.store.observation(track, frame)]) continue
        visit(this.errorOf(track, frame, camera, point), track, frame)
      }
    }
  }

  /** Refines all cameras and points. */
  adjust(maxIterations: number, hasFreeFocal = false): void {
    this.adjustLocal([...this.cameras.keys()], maxIterations, hasFreeFocal)
  }

  /** Refines some cameras and the points they see. Other cameras that see those points hold them in place. */
  adjustLocal(freeFrames: readonly number[], maxIterations: number, hasFreeFocal = false): void {
    const { store, outliers } = this
    const isInlier = (frame: number) => (track: number) => !outliers[store.observation(track, frame)]
    const tracks = [...new Set(freeFrames.flatMap((frame) => this.knownTracks(frame).filter(isInlier(frame))))]
    const free = new Set(freeFrames)
    const frames = this.solvedFrames()
    const bundle = this.#bundleOf(tracks, frames)
    const fixedCameras = frames.map((frame) => !free.has(frame))
    // Something must hold the scene still.
    if (!bundle.cameraOf.some((camera) => fixedCameras[camera])) fixedCameras[frames.indexOf(freeFrames[0]!)] = true
    const hasFixedCenters = this.kind === 'tripod'
    const options = { fixedCameras, hasFixedCenters, hasFixedPoints: false, hasFreeFocal, maxIterations }
    const { cameras, points } = bundleAdjust(bundle, { ...options, huber: store.noise })
    frames.forEach((frame, index) => this.cameras.set(frame, cameras[index]!))
    tracks.forEach((track, index) => {
      const point: Triple = [points[3 * index]!, points[3 * index + 1]!, points[3 * index + 2]!]
      this.points.set(track, hasFixedCenters ? vec3Normalize(point) : point)
    })
  }

  #bundleOf(tracks: readonly number[], frames: readonly number[]): Bundle {
    const { store } = this
    const cameraAt = new Int32Array(store.frameCount).fill(-1)
    frames.forEach((frame, index) => (cameraAt[frame] = index))
    const cameraOf: number[] = []
    const observations: number[] = []
    const pointStarts = new Int32Array(tracks.length + 1)
    const points = new Float64Array(3 * tracks.length)
    tracks.forEach((track, index) => {
      const { first, last, offset } = store.tracks[track]!
      for (let frame = first; frame <= last; frame++) {
        if (cameraAt[frame]! < 0 || this.outliers[offset + frame]) continue
        cameraOf.push(cameraAt[frame]!)
        observations.push(offset + frame)
      }
      pointStarts[index + 1] = cameraOf.length
      points.set(this.points.get(track)!, 3 * index)
    })
    return {
      cameras: frames.map((frame) => this.cameras.get(frame)!),
      points,
      pointStarts,
      cameraOf: new Int32Array(cameraOf),
      u: new Float64Array(observations.map((seen) => store.u[seen]!)),
      v: new Float64Array(observations.map((seen) => store.v[seen]!)),
    }
  }

  /** Gives up the observations that lie too far from their points, and the points that the rest can't hold in place. */
  reject(): void {
    const { store } = this
    const firsts = new Int32Array(store.tracks.length).fill(store.frameCount)
    const lasts = new Int32Array(store.tracks.length)
    this.forEachInlier((error, track, frame) => {
      if (error <= store.inlierThreshold) {
        firsts[track] = Math.min(firsts[track]!, frame)
        lasts[track] = Math.max(lasts[track]!, frame)
      } else this.outliers[store.observation(track, frame)] = 1
    })
    for (const [track, point] of this.points) {
      const [first, last] = [firsts[track]!, lasts[track]!]
      const isHeld = first < last && (this.kind === 'tripod' || this.#hasDepth(track, point, first, last))
      if (!isHeld) this.points.delete(track)
    }
  }

  /** Seen from one place alone, as while the camera rests, a point slides along its ray. */
  #hasDepth(track: number, point: Triple, first: number, last: number): boolean {
    const { center } = this.cameras.get(first)!
    for (let frame = last; frame > first; frame--) {
      const camera = this.cameras.get(frame)
      if (!camera || this.outliers[this.store.observation(track, frame)]) continue
      if (parallaxAngle(center, camera.center, point) > MIN_KEPT_PARALLAX) return true
    }
    return false
  }

  /** Gives a point to each track without one, if it explains all solved frames within `tolerance` thresholds. */
  triangulate(tracks: Iterable<number> = this.store.tracks.keys(), tolerance = 1): void {
    const limit = tolerance * this.store.inlierThreshold
    for (const track of tracks) {
      if (this.points.has(track)) continue
      const { first, last } = this.store.tracks[track]!
      const frames: number[] = []
      for (let frame = first; frame <= last; frame++) if (this.cameras.has(frame)) frames.push(frame)
      if (frames.length < 2) continue
      const point = this.kind === 'tripod' ? this.#meanDirection(track, frames) : this.#meetingPoint(track, frames)
      if (point && frames.every((frame) => this.errorOf(track, frame, this.cameras.get(frame)!, point) <= limit)) {
        this.points.set(track, point)
      }
    }
  }

  #meanDirection(track: number, frames: readonly number[]): Triple {
    const directions = frames.map((frame) => {
      const { rotation, focal } = this.cameras.get(frame)!
      const seen = this.store.observation(track, frame)
      return mat3TransposeMulVec(rotation, vec3Normalize([this.store.u[seen]!, this.store.v[seen]!, focal]))
    })
    return vec3Normalize(directions.reduce(vec3Add))
  }

  #meetingPoint(track: number, frames: readonly number[]): Triple | null {
    for (const frame of frames) {
      const camera = this.cameras.get(frame)!
      const seen = this.store.observation(track, frame)
      rays.addRay(camera, this.store.u[seen]! / camera.focal, this.store.v[seen]! / camera.focal)
    }
    const point = rays.takePoint()
    const [first, last] = [this.cameras.get(frames[0]!)!, this.cameras.get(frames.at(-1)!)!]
    return point && parallaxAngle(first.center, last.center, point) >= MIN_PARALLAX ? point : null
  }

  /** The mean error of all observations of solved frames, where one that isn't explained costs the full threshold. */
  score(): number {
    let [sum, count] = [0, 0]
    for (const [frame, camera] of this.cameras) {
      for (const track of this.store.byFrame[frame]!) {
        sum += Math.min(this.store.inlierThreshold, this.errorOf(track, frame, camera))
        count++
      }
    }
    return count > 0 ? sum / count : Infinity
  }

  /** Like `score`, but over the observations that another reconstruction explains. */
  crossScore(reference: Reconstruction): number {
    let [sum, count] = [0, 0]
    reference.forEachInlier((_, track, frame) => {
      const camera = this.cameras.get(frame)
      sum += Math.min(this.store.inlierThreshold, camera ? this.errorOf(track, frame, camera) : Infinity)
      count++
    })
    return count > 0 ? sum / count : Infinity
  }
}

/** A first reconstruction of keyframes. */
export interface KeyframeSolve {
  reconstruction: Reconstruction
  /** Its score, made worse by the share of keyframes that it leaves unsolved. */
  error: number
}

/** Null for a reconstruction too small to mean anything. */
export function rateSolve(reconstruction: Reconstruction, keyframeCount: number): KeyframeSolve | null {
  const { cameras, points } = reconstruction
  if (cameras.size < 2 || points.size < 8) return null
  // Frames put in between the keyframes must not count as more than all of them.
  const coverage = Math.min(1, cameras.size / keyframeCount)
  return { reconstruction, error: reconstruction.score() / coverage }
}
