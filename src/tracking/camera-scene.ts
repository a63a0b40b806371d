import {
  cross,
  dot,
  mat4ToEulerXYZ,
  multiplyMat4,
  rotationZMat4,
  transformVector3,
} from '../document/geometry/matrix-math.ts'
import { nearestEquivalentAngle } from '../document/geometry/orientation.ts'
import { addVectors, lerpVectors, scaleVector, subtractVectors, vectorLength } from '../document/geometry/vectors.ts'
import type { Composition } from '../document/records/document-types.ts'
import type { Affine2D, Mat4 } from '../document/records/geometry-types.ts'
import type { CameraTrack, OriginPlane, SceneSpace, Triple } from '../document/records/tracking-types.ts'
import type { Vec2, Vec3 } from '../document/records/value-types.ts'
import { rotationFromAxisAngle, slerpRotation } from './camera-solver/math/rotations.ts'
import type { Matrix3 } from './camera-solver/math/three-space.ts'

/** Where the footage lies in its composition at one time. */
export interface CameraSceneSample {
  time: number
  /** That is shown. Lies between two where Optical Flow draws what was between them. */
  sourceFrame: number
  matrix: Affine2D
}

export interface CameraSceneKey {
  time: number
  position: Vec3
  /** Degrees. */
  orientation: Vec3
  zoom: number
  /** From the middle of the composition to that of the footage. */
  lensShift: Vec2
}

/** Where a square lies on a chosen surface. */
export interface SceneSurface {
  origin: Vec3
  surfaceOrientation: Vec3
  squareSize: number
}

/** A camera that moves as the real one did, and the surface that was chosen as the origin. */
export interface CameraTrackScene extends SceneSurface {
  keys: CameraSceneKey[]
  axes: [Vec3, Vec3, Vec3]
  space: SceneSpace
  /** How far the footage's corners are from where a camera can see them, because it is scaled unevenly. */
  maxDrift: number
}

export function isCameraSolveUsable(track: CameraTrack | null | undefined): track is CameraTrack {
  return !!track && track.points.length >= 3 && track.frames.filter(({ solved }) => solved).length >= 2
}

function toVector([x, y, z]: Readonly<Triple>): Vec3 {
  return { x, y, z }
}

function toTriple({ x, y, z }: Vec3): Triple {
  return [x, y, z]
}

function fromRows(a: Vec3, b: Vec3, c: Vec3): Mat4 {
  return [a.x, b.x, c.x, 0, a.y, b.y, c.y, 0, a.z, b.z, c.z, 0, 0, 0, 0, 1]
}

function rowOf(matrix: Mat4, row: 0 | 1 | 2): Vec3 {
  return { x: matrix[row], y: matrix[(row + 4) as 4], z: matrix[(row + 8) as 8] }
}

/** The inverse of a rotation. */
function turnedBack(matrix: Mat4): Mat4 {
  return fromRows(
    { x: matrix[0], y: matrix[1], z: matrix[2] },
    { x: matrix[4], y: matrix[5], z: matrix[6] },
    { x: matrix[8], y: matrix[9], z: matrix[10] },
  )
}

function toMat4(r: Matrix3): Mat4 {
  return fromRows(toVector([r[0], r[1], r[2]]), toVector([r[3], r[4], r[5]]), toVector([r[6], r[7], r[8]]))
}

interface CameraPose {
  /** From the solved world to the camera. */
  rotation: Mat4
  center: Vec3
  focal: number
}

/** The camera at a frame of the analysis, or between two. */
function cameraPoseAt({ frames }: CameraTrack, index: number): CameraPose {
  const clamped = Math.min(frames.length - 1, Math.max(0, index))
  const from = frames[Math.floor(clamped)]!
  const to = frames[Math.ceil(clamped)]!
  const fraction = clamped - Math.floor(clamped)
  const [start, end] = [from, to].map(({ rot }) => rotationFromAxisAngle(rot))
  return {
    rotation: toMat4(slerpRotation(start!, end!, fraction)),
    center: lerpVectors(toVector(from.center), toVector(to.center), fraction) as Vec3,
    focal: from.focal + (to.focal - from.focal) * fraction,
  }
}

interface PlacedSample extends CameraSceneSample {
  pose: CameraPose
  scale: number
  /** How the footage is turned in the composition. */
  roll: Mat4
}

function placeSamples(track: CameraTrack, samples: readonly CameraSceneSample[]): PlacedSample[] | null {
  const placed = samples.map((sample) => {
    const [a, b, c, d] = sample.matrix
    const degrees = (Math.atan2(b - c, a + d) * 180) / Math.PI
    const pose = cameraPoseAt(track, sample.sourceFrame - track.startFrame)
    return { ...sample, pose, scale: Math.sqrt(Math.max(0, a * d - b * c)), roll: rotationZMat4(degrees) }
  })
  return placed.every(({ scale }) => scale > 1e-6) ? placed : null
}

/** How far a point a pixel from the middle is from where an evenly scaled picture has it. */
function unevenness([a, b, c, d]: Affine2D): number {
  return Math.hypot(a - d, b + c) / 2
}

/** Stands a scene upright when its surface is a floor or a ceiling that the camera doesn't look straight at. */
function levelled(matrix: Mat4): Mat4 {
  const [up, ahead] = [rowOf(matrix, 1), rowOf(matrix, 2)]
  if (Math.abs(up.z) < 0.5) return matrix
  const normal = { x: 0, y: 0, z: Math.sign(up.z) }
  const flat = subtractVectors(ahead, scaleVector(normal, dot(ahead, normal))) as Vec3
  const length = vectorLength(flat)
  if (length <= 0.3) return matrix
  const forward = scaleVector(flat, 1 / length) as Vec3
  return fromRows(cross(normal, forward), normal, forward)
}

/** Answers a sentence for the user when there can be no scene. */
export function computeCameraTrackScene(
  track: CameraTrack,
  origin: OriginPlane,
  samples: readonly CameraSceneSample[],
  comp: Pick<Composition, 'width' | 'height'>,
): CameraTrackScene | string {
  if (samples.length === 0) return "The footage layer isn't visible in the composition."
  const placed = placeSamples(track, samples)
  if (!placed) return "The footage layer is mirrored or scaled to zero, so its camera can't be rebuilt."
  const frame = track.frames[origin.frame]
  if (!frame) return 'The origin no longer matches this analysis. Set it again.'
  const place = toVector(origin.position)
  const depth = transformVector3(
    toMat4(rotationFromAxisAngle(frame.rot)),
    subtractVectors(place, toVector(frame.center)) as Vec3,
  ).z
  if (depth <= 0) return 'The origin is behind the camera. Set it again on a frame where the surface is visible.'

  const originFrame = track.startFrame + origin.frame
  const distance = ({ sourceFrame }: PlacedSample) => Math.abs(sourceFrame - originFrame)
  const nearest = placed.reduce((best, sample) => (distance(sample) < distance(best) ? sample : best))
  /** Pixels of the composition in a unit of the solved world. */
  const unit = (nearest.scale * frame.focal) / depth
  const [x, y, z] = origin.axes.map(toVector)
  const toPlane = fromRows(x!, y!, z!)
  const first = placed[0]!
  const surface = levelled(multiplyMat4(multiplyMat4(first.roll, first.pose.rotation), turnedBack(toPlane)))
  const toScene = multiplyMat4(surface, toPlane)
  const middle: Vec3 = { x: comp.width / 2, y: comp.height / 2, z: 0 }
  const space: SceneSpace = {
    origin: origin.position,
    middle: [middle.x, middle.y, middle.z],
    axes: [toTriple(rowOf(toScene, 0)), toTriple(rowOf(toScene, 1)), toTriple(rowOf(toScene, 2))],
    unit,
  }
  return {
    keys: sceneKeys(placed, space, comp),
    axes: [rowOf(turnedBack(surface), 0), rowOf(turnedBack(surface), 1), rowOf(turnedBack(surface), 2)],
    ...surfaceInScene(space, origin),
    space,
    maxDrift: Math.max(...samples.map(({ matrix }) => unevenness(matrix))) * (Math.hypot(...track.size) / 2),
  }
}

function toSceneSpace({ axes }: SceneSpace): Mat4 {
  const [right, down, ahead] = axes.map(toVector)
  return fromRows(right!, down!, ahead!)
}

/** How the camera of a scene moves along with its footage; empty where that isn't seen. */
export function cameraKeysInScene(
  track: CameraTrack,
  space: SceneSpace,
  samples: readonly CameraSceneSample[],
  comp: Pick<Composition, 'width' | 'height'>,
): CameraSceneKey[] {
  return sceneKeys(placeSamples(track, samples) ?? [], space, comp)
}

/** A surface of a solve in the scene that is there already. */
export function surfaceInScene(space: SceneSpace, { position, axes, size }: OriginPlane): SceneSurface {
  const [x, y, z] = axes.map(toVector)
  const toScene = toSceneSpace(space)
  const way = transformVector3(toScene, subtractVectors(toVector(position), toVector(space.origin)) as Vec3)
  return {
    origin: addVectors(scaleVector(way, space.unit), toVector(space.middle)) as Vec3,
    surfaceOrientation: mat4ToEulerXYZ(multiplyMat4(toScene, turnedBack(fromRows(x!, y!, z!)))),
    squareSize: 2 * size * space.unit,
  }
}

function sceneKeys(
  placed: readonly PlacedSample[],
  space: SceneSpace,
  { width, height }: Pick<Composition, 'width' | 'height'>,
): CameraSceneKey[] {
  const toScene = toSceneSpace(space)
  const [place, middle] = [toVector(space.origin), toVector(space.middle)]
  const keys: CameraSceneKey[] = []
  for (const { time, pose, scale, roll, matrix } of placed) {
    const view = multiplyMat4(multiplyMat4(roll, pose.rotation), turnedBack(toScene))
    const angles = mat4ToEulerXYZ(turnedBack(view))
    const previous = keys.at(-1)?.orientation ?? angles
    const offset = transformVector3(toScene, subtractVectors(pose.center, place) as Vec3)
    keys.push({
      time,
      position: addVectors(scaleVector(offset, space.unit), middle) as Vec3,
      orientation: {
        x: nearestEquivalentAngle(angles.x, previous.x),
        y: nearestEquivalentAngle(angles.y, previous.y),
        z: nearestEquivalentAngle(angles.z, previous.z),
      },
      zoom: scale * pose.focal,
      lensShift: { x: matrix[4] - width / 2, y: matrix[5] - height / 2 },
    })
  }
  return keys
}
