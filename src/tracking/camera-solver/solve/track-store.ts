import type { TrackingResult } from '../features/feature-tracker.ts'
import type { Consensus, Correspondence } from '../math/ransac.ts'

/** An observation within this many times the noise of its point is an inlier. */
export const INLIER_RANGE = 4

export interface SharedObservation extends Correspondence {
  track: number
}

/** A track's observation on a frame from `first` to `last` has the number `offset + frame`. */
interface StoredTrack {
  first: number
  last: number
  offset: number
}

/** The tracks of an analysis as the solver reads them, and how exact they are. */
export class TrackStore {
  readonly frameCount: number
  readonly width: number
  readonly tracks: StoredTrack[] = []
  /** The tracks seen on each frame. */
  readonly byFrame: number[][]
  /** For each observation, source pixels from the middle of the frame. */
  readonly u: Float64Array
  readonly v: Float64Array
  /** By pair of frames. They hold for every focal length that is tried. */
  readonly homographies = new Map<string, Consensus | null>()
  /** Source pixels: half a pixel of the analysed frames. */
  readonly expectedNoise: number
  /** Source pixels. The solve lowers it once it has seen how exact the tracks are. */
  noise: number

  constructor({ size, frames, factor, tracks }: TrackingResult) {
    const total = tracks.reduce((sum, { positions }) => sum + positions.length / 2, 0)
    this.frameCount = frames
    this.width = size[0]
    this.expectedNoise = Math.max(0.5, 0.5 * factor)
    this.noise = this.expectedNoise
    this.byFrame = Array.from({ length: frames }, () => [])
    this.u = new Float64Array(total)
    this.v = new Float64Array(total)
    let next = 0
    tracks.forEach(({ start, positions }, track) => {
      this.tracks.push({ first: start, last: start + positions.length / 2 - 1, offset: next - start })
      for (let at = 0; at < positions.length; at += 2, next++) {
        this.u[next] = positions[at]! - size[0] / 2
        this.v[next] = positions[at + 1]! - size[1] / 2
        this.byFrame[start + at / 2]!.push(track)
      }
    })
  }

  /** Source pixels: an observation farther from its point is an outlier. */
  get inlierThreshold(): number {
    return INLIER_RANGE * this.noise
  }

  observation(track: number, frame: number): number {
    return this.tracks[track]!.offset + frame
  }

  /** The tracks seen on both frames, in source pixels divided by `unit`. */
  sharedObservations(from: number, to: number, unit = 1): SharedObservation[] {
    const shared: SharedObservation[] = []
    for (const track of this.byFrame[from]!) {
      const { first, last, offset } = this.tracks[track]!
      if (to < first || to > last) continue
      shared.push({
        track,
        p: [this.u[offset + from]! / unit, this.v[offset + from]! / unit],
        q: [this.u[offset + to]! / unit, this.v[offset + to]! / unit],
      })
    }
    return shared
  }
}
