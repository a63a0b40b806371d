import type { Triple } from '../../../document/records/tracking-types.ts'
import { particleRandom, seededRandom } from '../../../render/content/particles/seeded-random.ts'
import { featureTrackerSettings } from '../analysis-presets.ts'
import type { CameraSolve } from '../camera-analysis-messages.ts'
import { FeatureTracker, type TrackingResult } from '../features/feature-tracker.ts'
import { type Pose, toCameraFrame } from '../math/poses.ts'
import { rotationFromAxisAngle, turnBetween } from '../math/rotations.ts'
import { mat3Mul, type Matrix3, vec3Distance, vec3Length, vec3Scale } from '../math/three-space.ts'

// Footage with a known camera: a mottled room with boards standing in it, traced ray by ray. The floor is at y = 1.5.

/** The camera at a moment from 0 to 1. */
export type Shot = (t: number) => Pose

/** Radians: to the right, and down. */
function looking(pan: number, tilt: number): Matrix3 {
  return mat3Mul(rotationFromAxisAngle([tilt, 0, 0]), rotationFromAxisAngle([0, -pan, 0]))
}

export const SHOTS = {
  // A dolly that never turns looks the same through every lens.
  dolly: (t) => ({ rotation: looking(0.1 - 0.25 * t, 0.1 + 0.05 * t), center: [0.8 * t, 0, 2.5 * t] }),
  orbit: (t) => {
    const angle = 0.6 * t - 0.3
    return { rotation: looking(-angle, 0.12), center: [7 * Math.sin(angle), 0, 7 - 7 * Math.cos(angle)] }
  },
  tripodPan: (t) => ({ rotation: looking(0.6 * t - 0.3, 0.1 - 0.08 * t), center: [0, 0, 0] }),
} satisfies Record<string, Shot>

/** Swings to and fro, at its fastest by 14 degrees a frame. */
export function fastPan(frames: number): Shot {
  return (t) => ({ rotation: looking(1.2 * Math.cos(0.2 * t * (frames - 1)), 0.1), center: [0, 0, 0] })
}

export const FOCAL_IN_WIDTHS = 0.9

const ROOM = { low: [-8, -5, -4], high: [8, 1.5, 13] }
const BOARDS = [
  { left: -3, right: -1, top: -1.2, z: 7 },
  { left: 1.2, right: 3.6, top: -2, z: 9 },
]
const NOISE_SIDE = 256
const NOISE = new Float32Array(NOISE_SIDE ** 2).map((_, index) => particleRandom(index, 7) - 0.5)

function valueNoise(x: number, y: number): number {
  const column = Math.floor(x)
  const row = Math.floor(y)
  const across = (x - column) ** 2 * (3 - 2 * (x - column))
  const down = (y - row) ** 2 * (3 - 2 * (y - row))
  let sum = 0
  for (let corner = 0; corner < 4; corner++) {
    const weight = (corner & 1 ? across : 1 - across) * (corner & 2 ? down : 1 - down)
    sum += weight * NOISE[((row + (corner >> 1)) & 255) * NOISE_SIDE + ((column + (corner & 1)) & 255)]!
  }
  return sum
}

/** Brightness on a surface; `fineness` is the number of the finest blotches in a unit. */
export function mottle(x: number, y: number, fineness: number): number {
  const [u, v] = [x * fineness, y * fineness]
  return 0.5 + 0.4 * valueNoise(u, v) + 0.3 * valueNoise(0.37 * u + 50, 0.37 * v) + 0.2 * valueNoise(0.11 * u, 0.11 * v)
}

function trace(from: Triple, ray: Triple, fineness: number): number {
  let [distance, facing] = [Infinity, 0]
  for (let axis = 0; axis < 3; axis++) {
    const reach = Math.abs(((ray[axis]! > 0 ? ROOM.high : ROOM.low)[axis]! - from[axis]!) / ray[axis]!)
    if (reach < distance) [distance, facing] = [reach, axis]
  }
  for (const { left, right, top, z } of BOARDS) {
    const reach = (z - from[2]) / ray[2]
    const x = from[0] + reach * ray[0]
    if (reach > 0 && reach < distance && x > left && x < right && from[1] + reach * ray[1] > top) {
      ;[distance, facing] = [reach, 2]
    }
  }
  const [x, y, z] = [from[0] + distance * ray[0], from[1] + distance * ray[1], from[2] + distance * ray[2]]
  if (facing === 1) return mottle(x, 0.4 * z, fineness)
  return facing === 0 ? mottle(0.6 * z, y + 9, fineness) : mottle(x + 5 * z, y, fineness)
}

/** One frame with grain. */
function photograph({ rotation: r, center }: Pose, width: number, height: number, random: () => number) {
  const luma = new Float32Array(width * height)
  const ray: Triple = [0.5, 0.5, 0.5]
  for (let at = 0; at < luma.length; at++) {
    const x = ((at % width) + 0.5 - width / 2) / (FOCAL_IN_WIDTHS * width)
    const y = (Math.floor(at / width) + 0.5 - height / 2) / (FOCAL_IN_WIDTHS * width)
    for (let axis = 0; axis < 3; axis++) ray[axis] = r[axis]! * x + r[3 + axis]! * y + r[6 + axis]!
    luma[at] = trace(center, ray, width / 50) + 0.02 * (random() - 0.5)
  }
  return luma
}

export function filmShot(shot: Shot, frames: number, size: [number, number]): Float32Array<ArrayBuffer>[] {
  const { planeWidth, planeHeight } = featureTrackerSettings(size, 'standard', false)
  const random = seededRandom(1)
  return Array.from({ length: frames }, (_, at) => photograph(shot(at / (frames - 1)), planeWidth, planeHeight, random))
}

export function trackFilm(film: Float32Array<ArrayBuffer>[], size: [number, number], want?: number): TrackingResult {
  const settings = featureTrackerSettings(size, 'standard', false)
  const tracker = new FeatureTracker({ ...settings, want: want ?? settings.want })
  for (const luma of film) tracker.push(luma)
  return tracker.finish()
}

/** How far a solve is from the truth: the lens and the way as shares, the worst turn in degrees. */
export function compareWithTruth({ frames, size, averageError, methodUsed }: CameraSolve, shot: Shot) {
  const poses = frames.map((_, index) => shot(index / (frames.length - 1)))
  const way = poses.map(({ center }) => toCameraFrame(poses[0]!, center))
  const length = vec3Length(way.at(-1)!)
  const scale = length / (vec3Length(frames.at(-1)!.center) || 1)
  const turns = frames.map(({ rot }, at) => vec3Distance(rot, turnBetween(poses[0]!.rotation, poses[at]!.rotation)))
  const misses = frames.map(({ center }, at) => vec3Distance(vec3Scale(center, scale), way[at]!))
  return {
    methodUsed,
    averageError,
    unsolved: frames.filter(({ solved }) => !solved).length,
    focalError: Math.abs(frames[0]!.focal / (FOCAL_IN_WIDTHS * size[0]) - 1),
    turnError: (Math.max(...turns) * 180) / Math.PI,
    wayError: Math.max(...misses) / (length || 1),
  }
}

export function lumaToImage(luma: Float32Array, width: number): ImageData {
  const pixels = new Uint8ClampedArray(4 * luma.length).map((_, at) => (at % 4 === 3 ? 255 : 255 * luma[at >> 2]!))
  return new ImageData(pixels, width)
}
