import type { Point2 } from '../math/three-space.ts'
import { CornerDetector } from './corner-detector.ts'
import { GlobalMotionFallback } from './global-motion-fallback.ts'
import { buildPyramid, type ImagePyramid, type LumaImage } from './image-pyramid.ts'
import { ReferencePatch } from './reference-patch.ts'

export interface FeatureTrackerSettings {
  /** Of the source, in pixels. */
  size: [number, number]
  /** Of the reduced frames that are analysed. */
  planeWidth: number
  planeHeight: number
  /** How many points to keep alive. */
  want: number
  turbo: boolean
}

/** One feature from the frame on which it was found until it was lost. */
export interface FeatureTrack {
  start: number
  /** x and y in source pixels, for one frame after the other. */
  positions: number[]
}

export interface TrackingResult {
  size: [number, number]
  frames: number
  /** Source pixels in a pixel of the analysed frames. */
  factor: number
  tracks: FeatureTrack[]
}

interface LiveFeature {
  track: FeatureTrack
  /** In pixels of the analysed frames. */
  point: Point2
  patch: ReferencePatch
}

/** Keeps some hundred well-spread features alive through the frames of a clip, which it gets in order. */
export class FeatureTracker {
  readonly #settings: FeatureTrackerSettings
  readonly #corners: CornerDetector
  readonly #motion: GlobalMotionFallback
  readonly #tracks: FeatureTrack[] = []
  #live: LiveFeature[] = []
  #previous: ImagePyramid = []
  #spare: ImagePyramid = []
  #frames = 0

  constructor(settings: FeatureTrackerSettings) {
    this.#settings = settings
    this.#corners = new CornerDetector(settings.planeWidth, settings.planeHeight)
    this.#motion = new GlobalMotionFallback(this.#corners)
  }

  /** Keeps `luma` until the next call, and gives back that of the frame before. */
  push(luma: LumaImage['data']): LumaImage['data'] | null {
    const { size, planeWidth: width, planeHeight: height, want, turbo } = this.#settings
    const image = { width, height, data: luma }
    const pyramid = buildPyramid(image, 4, this.#spare)
    this.#follow(pyramid)
    if (this.#live.length < want * (turbo ? 0.95 : 0.85)) this.#replenish(image)
    for (const { track, point } of this.#live) {
      track.positions.push((point[0] * size[0]) / width, (point[1] * size[1]) / height)
    }
    this.#spare = this.#previous
    this.#previous = pyramid
    this.#frames++
    return this.#spare[0]?.data ?? null
  }

  /** x and y of the live points, in source pixels. */
  activePoints(): Float32Array<ArrayBuffer> {
    return Float32Array.from(this.#live.flatMap(({ track }) => track.positions.slice(-2)))
  }

  /** Leaves out the tracks of fewer than three frames. */
  finish(): TrackingResult {
    const { size, planeWidth } = this.#settings
    const tracks = this.#tracks.filter(({ positions }) => positions.length >= 6)
    return { size, frames: this.#frames, factor: size[0] / planeWidth, tracks }
  }

  #follow(pyramid: ImagePyramid): void {
    const points = this.#live.map(({ point }) => point)
    const moved = this.#motion.track(this.#previous, pyramid, points)
    this.#live = this.#live.filter((feature, index) => {
      const point = moved[index]
      if (!point) return false
      const exact = feature.patch.find(pyramid[0]!, point)
      if (!exact) feature.patch.cut(pyramid[0]!, point)
      feature.point = exact ?? point
      return true
    })
  }

  #replenish(image: LumaImage): void {
    const { want } = this.#settings
    const cellSize = Math.min(40, Math.max(5, (0.6 * Math.max(image.width, image.height)) / Math.sqrt(want)))
    // The grid has a rim of one cell, so that every cell of the picture has eight neighbours.
    const columns = Math.ceil(image.width / cellSize) + 3
    const taken = new Uint8Array(columns * (Math.ceil(image.height / cellSize) + 3))
    const cellAt = (x: number, y: number) => (Math.floor(y / cellSize) + 1) * columns + Math.floor(x / cellSize) + 1
    for (const { point } of this.#live) {
      const cell = cellAt(...point)
      for (let middle = cell - columns; middle <= cell + columns; middle += columns)
        taken.fill(1, middle - 1, middle + 2)
    }
    const corners = this.#corners.detect(image, {
      maxFeatures: want - this.#live.length,
      minDistance: cellSize,
      border: 8,
      isFree: (x, y) => !taken[cellAt(x, y)],
    })
    for (const point of corners) {
      const track = { start: this.#frames, positions: [] }
      this.#tracks.push(track)
      this.#live.push({ track, point, patch: new ReferencePatch(image, point) })
    }
  }
}
