import type { Point2 } from '../math/three-space.ts'
import { smallerEigenvalue } from './corner-detector.ts'
import { type ImagePyramid, type LumaImage, samplePatch } from './image-pyramid.ts'

const RADIUS = 6
const SIDE = 2 * RADIUS + 1
const AREA = SIDE * SIDE
const MAX_ITERATIONS = 30
/** Pixels: a step this small ends the search. */
const EPSILON = 0.005
const MIN_EIGENVALUE = 1e-5
/** Pixels: how far from its start a point may end that is followed there and back. */
const MAX_ROUND_TRIP_ERROR = 0.5

/** The template with a rim of one pixel, from which its gradients are taken. */
const rimmed = new Float32Array((SIDE + 2) ** 2)
const template = new Float32Array(AREA)
const gradientsX = new Float32Array(AREA)
const gradientsY = new Float32Array(AREA)
const target = new Float32Array(AREA)
/** The motion found so far, in pixels of the level at work. */
const shift = new Float64Array(2)

/** Improves `shift` on one level. False when the point has too little texture to be followed. */
function refineShift(from: LumaImage, to: LumaImage, x: number, y: number): boolean {
  samplePatch(from, x, y, RADIUS + 1, rimmed)
  let [xx, xy, yy] = [0, 0, 0]
  for (let row = 0, out = 0; row < SIDE; row++) {
    for (let column = 0, at = (row + 1) * (SIDE + 2) + 1; column < SIDE; column++, at++, out++) {
      const gx = 0.5 * (rimmed[at + 1]! - rimmed[at - 1]!)
      const gy = 0.5 * (rimmed[at + SIDE + 2]! - rimmed[at - SIDE - 2]!)
      template[out] = rimmed[at]!
      gradientsX[out] = gx
      gradientsY[out] = gy
      xx += gx * gx
      xy += gx * gy
      yy += gy * gy
    }
  }
  if (!(smallerEigenvalue(xx, xy, yy) / AREA >= MIN_EIGENVALUE)) return false
  const determinant = xx * yy - xy * xy
  for (let iteration = 0; iteration < MAX_ITERATIONS; iteration++) {
    samplePatch(to, x + shift[0]!, y + shift[1]!, RADIUS, target)
    let alongX = 0
    let alongY = 0
    for (let at = 0; at < AREA; at++) {
      const difference = template[at]! - target[at]!
      alongX += difference * gradientsX[at]!
      alongY += difference * gradientsY[at]!
    }
    const stepX = (yy * alongX - xy * alongY) / determinant
    const stepY = (xx * alongY - xy * alongX) / determinant
    shift[0]! += stepX
    shift[1]! += stepY
    if (stepX * stepX + stepY * stepY < EPSILON * EPSILON) break
  }
  return true
}

/** Pyramidal Lucas-Kanade, from coarse to fine, starting at `guess`. */
function trackPointLK(from: ImagePyramid, to: ImagePyramid, [x, y]: Point2, guess: Point2): Point2 | null {
  const levels = Math.min(from.length, to.length)
  shift[0] = (guess[0] - x) / 2 ** levels
  shift[1] = (guess[1] - y) / 2 ** levels
  for (let level = levels - 1; level >= 0; level--) {
    shift[0] *= 2
    shift[1] *= 2
    if (!refineShift(from[level]!, to[level]!, x / (1 << level), y / (1 << level))) return null
  }
  const found: Point2 = [x + shift[0], y + shift[1]]
  return found[0] >= 0 && found[1] >= 0 && found[0] <= to[0]!.width && found[1] <= to[0]!.height ? found : null
}

/** Where a point went; null when it can't be followed back to where it came from. */
export function trackPointFB(from: ImagePyramid, to: ImagePyramid, point: Point2): Point2 | null {
  const there = trackPointLK(from, to, point, point)
  const back = there && trackPointLK(to, from, there, point)
  return back && Math.hypot(back[0] - point[0], back[1] - point[1]) <= MAX_ROUND_TRIP_ERROR ? there : null
}
