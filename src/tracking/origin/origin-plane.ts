import type { CameraTrack, OriginPlane, SolvedTrackPoint, Triple } from '../../document/records/tracking-types.ts'
import { symmetricEigen } from '../camera-solver/math/decompositions.ts'
import { depthOf } from '../camera-solver/math/poses.ts'
import {
  mat3OuterSum,
  vec3Add,
  vec3Cross,
  vec3Distance,
  vec3Dot,
  vec3Length,
  vec3Normalize,
  vec3Scale,
  vec3Sub,
  type Matrix3,
} from '../camera-solver/math/three-space.ts'
import { findPickedSurface } from './picked-surface.ts'
import { isSeenAt, solvedPose } from './solve-projection.ts'

export type PlaneInSpace = Pick<OriginPlane, 'position' | 'axes'>

const MIN_ORIGIN_POINTS = 3
const NEIGHBORS = 8

/** The camera's right, down and viewing directions in the solved world. */
function rowsOf(r: Matrix3): [Triple, Triple, Triple] {
  return [
    [r[0], r[1], r[2]],
    [r[3], r[4], r[5]],
    [r[6], r[7], r[8]],
  ]
}

function middleOf(points: readonly SolvedTrackPoint[]): Triple {
  return vec3Scale(points.map(({ pos }) => pos).reduce(vec3Add), 1 / points.length)
}

/** The surface through solved points, as seen on a frame. Null for too few, on one line, or behind the camera. */
export function fitOriginPlane(track: CameraTrack, pointIds: readonly number[], frame: number): OriginPlane | null {
  const wanted = new Set(pointIds)
  const points = track.points.filter(({ id }) => wanted.has(id))
  const camera = track.frames[frame]
  if (!camera || points.length < MIN_ORIGIN_POINTS) return null
  const middle = middleOf(points)
  const offsets = points.map(({ pos }) => vec3Sub(pos, middle))
  const { values, vectors } = symmetricEigen(mat3OuterSum(offsets, offsets))
  const pose = solvedPose(camera)
  const depth = depthOf(pose, middle)
  if (!(values[2] > 0 && values[1] >= 1e-4 * values[2] && depth > 0)) return null

  const picked = findPickedSurface(track, wanted, middle)
  const surface = picked ?? { point: middle, normal: vectors[0] }
  const held = points.filter(({ id }) => picked?.heldIds.has(id))
  const onSurface = held.length > 0 ? held : points
  const center = middleOf(onSurface)
  const way = vec3Sub(center, camera.center)
  const facesCamera = vec3Dot(surface.normal, way) < 0
  const normal = vec3Normalize(vec3Scale(surface.normal, facesCamera ? -1 : 1))
  // The picked points stay where they are seen.
  const share = vec3Dot(normal, vec3Sub(surface.point, center)) / vec3Dot(normal, way)
  const position = vec3Add(center, vec3Scale(way, share || 0))
  const inPlane = (direction: Triple) => vec3Sub(direction, vec3Scale(normal, vec3Dot(direction, normal)))
  const [right, down] = rowsOf(pose.rotation)
  const xAxis = vec3Normalize(inPlane(vec3Length(inPlane(right)) < 0.2 ? down : right))
  return {
    position,
    axes: [xAxis, vec3Cross(normal, xAxis), normal],
    size: Math.max(0.02 * depth, ...onSurface.map(({ pos }) => vec3Distance(pos, center))),
    frame,
    pointIds: points.map(({ id }) => id),
  }
}

/** The surface around one solved point, going by its neighbours; facing the camera where they tell nothing. */
export function localAxesAtPoint(track: CameraTrack, point: SolvedTrackPoint, frame: number): PlaneInSpace | null {
  const camera = track.frames[frame]
  if (!camera || !isSeenAt(point, frame)) return null
  const nearest = track.points
    .filter((other) => isSeenAt(other, frame))
    .map(({ id, pos }) => ({ id, distance: vec3Distance(pos, point.pos) }))
    .sort((a, b) => a.distance - b.distance)
    .slice(0, NEIGHBORS + 1)
    .map(({ id }) => id)
  const axes = fitOriginPlane(track, nearest, frame)?.axes ?? rowsOf(solvedPose(camera).rotation)
  return { position: point.pos, axes }
}
