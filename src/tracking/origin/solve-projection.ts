import { pointInRing } from '../../document/paths/rings.ts'
import type { CameraTrack, SolvedCameraFrame, SolvedTrackPoint, Triple } from '../../document/records/tracking-types.ts'
import type { Vec2, Vec3 } from '../../document/records/value-types.ts'
import { depthOf, toCameraFrame, type Pose } from '../camera-solver/math/poses.ts'
import { rotationFromAxisAngle } from '../camera-solver/math/rotations.ts'
import { median } from '../camera-solver/math/statistics.ts'

/** In pixels of the source; `z` is the depth in the solved world. */
export interface ProjectedPoint extends Vec3 {
  id: number
}

export const solvedPose = ({ rot, center }: SolvedCameraFrame): Pose => ({
  rotation: rotationFromAxisAngle(rot),
  center,
})

export const isSeenAt = ({ first, last }: SolvedTrackPoint, index: number): boolean => first <= index && index <= last

/** Which of a solve's frames a frame of the source is; null outside of them. */
export function solveFrameIndex({ startFrame, frames }: CameraTrack, frame: number): number | null {
  const index = Math.round(frame) - startFrame
  return frames[index] ? index : null
}

/** Answers where the camera of one of the solve's frames sees a point, and how deep; null behind it. */
export function worldPointProjector({ frames, size }: CameraTrack, index: number): (point: Triple) => Vec3 | null {
  const camera = frames[index]!
  const pose = solvedPose(camera)
  return (point) => {
    const [x, y, z] = toCameraFrame(pose, point)
    return z > 1e-6 ? { x: (camera.focal * x) / z + size[0] / 2, y: (camera.focal * y) / z + size[1] / 2, z } : null
  }
}

/** The solved points that are in the picture on a frame of the source. */
export function projectSolvedPoints(solve: CameraTrack, frame: number): ProjectedPoint[] {
  const index = solveFrameIndex(solve, frame)
  if (index === null) return []
  const project = worldPointProjector(solve, index)
  const [width, height] = solve.size
  return solve.points.flatMap((point) => {
    const seen = isSeenAt(point, index) ? project(point.pos) : null
    return seen && seen.x >= 0 && seen.x <= width && seen.y >= 0 && seen.y <= height ? [{ ...seen, id: point.id }] : []
  })
}

const medianDepths = new WeakMap<CameraTrack, number>()

/** How far a usual point is from the first camera. */
export function medianSolveDepth(solve: CameraTrack): number {
  let depth = medianDepths.get(solve)
  if (depth === undefined) {
    const pose = solvedPose(solve.frames[0]!)
    const depths = solve.points.map(({ pos }) => depthOf(pose, pos)).filter((z) => Number.isFinite(z) && z > 1e-9)
    depth = depths.length > 0 ? median(depths) : 1
    medianDepths.set(solve, depth)
  }
  return depth
}

/** As many as a surface needs, the nearest first. */
export function nearestTrackPoints(points: readonly ProjectedPoint[], position: Vec2): ProjectedPoint[] {
  const distanceOf = ({ x, y }: Vec2) => Math.hypot(x - position.x, y - position.y)
  return points.toSorted((a, b) => distanceOf(a) - distanceOf(b)).slice(0, 3)
}

export function trackPointsInPolygon(points: readonly ProjectedPoint[], polygon: readonly Vec2[]): ProjectedPoint[] {
  const ring = polygon.map(({ x, y }) => [x, y] as const)
  return points.filter((point) => pointInRing(point, ring))
}
