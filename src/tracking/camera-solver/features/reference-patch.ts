import { SkylineSystem } from '../math/skyline-system.ts'
import type { Point2 } from '../math/three-space.ts'
import { type LumaImage, sampleBilinear, samplePatch } from './image-pyramid.ts'

const RADIUS = 6
const SIDE = 2 * RADIUS + 1
const AREA = SIDE * SIDE
/** For x and then for y: how it changes across the patch, down the patch, and by itself. */
const UNKNOWNS = 6
const MAX_ITERATIONS = 12
/** Pixels: a step this small ends the search. */
const EPSILON = 0.01
/** Pixels. Drift is a fraction of that in each frame, so a larger correction is a wrong match. */
const MAX_CORRECTION = 1
const MIN_CORRELATION = 0.85
/** Beyond this change of area, the patch and the picture no longer show the same detail. */
const MAX_AREA_SCALE = 2.5

const rimmed = new Float32Array((SIDE + 2) ** 2)
const target = new Float32Array(AREA)
const step = new Float64Array(UNKNOWNS)
const system = new SkylineSystem(new Int32Array(UNKNOWNS))

/** Brings samples to a mean of 0 and a length of 1, so that changing light doesn't count. Answers the factor. */
function normalize(samples: Float32Array): number {
  let sum = 0
  let squares = 0
  for (let at = 0; at < AREA; at++) {
    sum += samples[at]!
    squares += samples[at]! * samples[at]!
  }
  const factor = 1 / Math.sqrt(Math.max(1e-12, squares - (sum * sum) / AREA))
  for (let at = 0; at < AREA; at++) samples[at] = (samples[at]! - sum / AREA) * factor
  return factor
}

/**
 * How a feature looked when it was found. Followed only from frame to frame, a point creeps over a surface that
 * grows or shears, above all a floor; fitting this patch, stretched to suit, pulls it back to its place.
 */
export class ReferencePatch {
  readonly #template = new Float32Array(AREA)
  /** For each sample, how it changes with each unknown. */
  readonly #slopes = new Float32Array(AREA * UNKNOWNS)
  /** The lower triangle of the normal equations, which stay the same since the fit is inverse compositional. */
  readonly #products = new Float64Array(system.values.length)
  /** From the patch to the picture: two rows of a 2 × 2 matrix, each followed by its shift. */
  readonly #warp = new Float64Array(UNKNOWNS)

  constructor(image: LumaImage, point: Point2) {
    this.#cut(image, point)
  }

  /** The exact place of a feature that was followed to `point`. When it looks too different, the patch is cut anew. */
  settle(image: LumaImage, point: Point2): Point2 {
    const warp = this.#warp
    warp[2] = point[0]
    warp[5] = point[1]
    if (this.#fit(image)) {
      const area = warp[0]! * warp[4]! - warp[1]! * warp[3]!
      const isNear = Math.hypot(warp[2] - point[0], warp[5] - point[1]) <= MAX_CORRECTION
      const found: Point2 = [warp[2], warp[5]]
      if (isNear && area < MAX_AREA_SCALE && area > 1 / MAX_AREA_SCALE) return found
    }
    this.#cut(image, point)
    return point
  }

  #cut(image: LumaImage, [x, y]: Point2): void {
    const slopes = this.#slopes
    const products = this.#products.fill(0)
    this.#warp.set([1, 0, x, 0, 1, y])
    samplePatch(image, x, y, RADIUS, this.#template)
    samplePatch(image, x, y, RADIUS + 1, rimmed)
    const factor = normalize(this.#template) / 2
    for (let dy = -RADIUS, out = 0; dy <= RADIUS; dy++) {
      for (let dx = -RADIUS; dx <= RADIUS; dx++, out += UNKNOWNS) {
        const at = (dy + RADIUS + 1) * (SIDE + 2) + dx + RADIUS + 1
        for (let axis = 0, next = 1; axis < 2; axis++, next = SIDE + 2) {
          const gradient = factor * (rimmed[at + next]! - rimmed[at - next]!)
          slopes[out + 3 * axis] = gradient * dx
          slopes[out + 3 * axis + 1] = gradient * dy
          slopes[out + 3 * axis + 2] = gradient
        }
        for (let i = 0, entry = 0; i < UNKNOWNS; i++) {
          for (let j = 0; j <= i; j++) products[entry++]! += slopes[out + i]! * slopes[out + j]!
        }
      }
    }
  }

  /** False when the patch leaves the picture or doesn't come to rest on something like it. */
  #fit(image: LumaImage): boolean {
    const template = this.#template
    const slopes = this.#slopes
    for (let iteration = 0; iteration < MAX_ITERATIONS; iteration++) {
      if (!this.#sampleWarped(image)) return false
      let correlation = 0
      step.fill(0)
      for (let at = 0; at < AREA; at++) {
        const difference = target[at]! - template[at]!
        correlation += target[at]! * template[at]!
        for (let k = 0; k < UNKNOWNS; k++) step[k]! += slopes[at * UNKNOWNS + k]! * difference
      }
      system.values.set(this.#products)
      system.rightSide.set(step)
      if (!system.choleskySolve()) return false
      this.#takeBack(system.rightSide)
      if (system.rightSide[2]! ** 2 + system.rightSide[5]! ** 2 < EPSILON ** 2) return correlation >= MIN_CORRELATION
    }
    return false
  }

  #sampleWarped(image: LumaImage): boolean {
    const warp = this.#warp
    const reachX = RADIUS * (Math.abs(warp[0]!) + Math.abs(warp[1]!))
    const reachY = RADIUS * (Math.abs(warp[3]!) + Math.abs(warp[4]!))
    if (!(Math.min(warp[2]!, image.width - warp[2]!) > reachX)) return false
    if (!(Math.min(warp[5]!, image.height - warp[5]!) > reachY)) return false
    for (let dy = -RADIUS, out = 0; dy <= RADIUS; dy++) {
      for (let dx = -RADIUS; dx <= RADIUS; dx++) {
        const x = warp[0]! * dx + warp[1]! * dy + warp[2]!
        target[out++] = sampleBilinear(image, x, warp[3]! * dx + warp[4]! * dy + warp[5]!)
      }
    }
    normalize(target)
    return true
  }

  /** Composes the warp with the inverse of a small one, to first order. */
  #takeBack(change: Float64Array): void {
    const warp = this.#warp
    for (let row = 0; row < UNKNOWNS; row += 3) {
      const across = warp[row]!
      const down = warp[row + 1]!
      for (let k = 0; k < 3; k++) warp[row + k]! -= across * change[k]! + down * change[3 + k]!
    }
  }
}
