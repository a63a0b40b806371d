import type { Pose } from '../math/poses.ts'

/** With square pixels and the principal point in the middle of the frame. Never changed, only replaced. */
export interface Camera extends Pose {
  /** Source pixels. */
  focal: number
}

/** Cameras, points, and where the cameras saw the points. */
export interface Bundle {
  /** In the order of their frames, which keeps the equations of a long clip narrow. */
  cameras: Camera[]
  /** x, y and z of one point after the other. */
  points: Float64Array
  /** Point i has the observations from `pointStarts[i]` up to `pointStarts[i + 1]`, by ascending camera. */
  pointStarts: Int32Array
  /** For each observation: its camera, and its place in source pixels from the middle of the frame. */
  cameraOf: Int32Array
  u: Float64Array
  v: Float64Array
}

export interface AdjustOptions {
  /** One flag for each camera. */
  fixedCameras: readonly boolean[]
  hasFixedCenters: boolean
  hasFixedPoints: boolean
  /** Scales the focal lengths of all cameras, fixed ones too, by one common factor. */
  hasFreeFocal: boolean
  /** Pixels: errors beyond it count by their length, not by their square. */
  huber: number
  maxIterations: number
}
