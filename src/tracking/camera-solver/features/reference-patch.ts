import type { Triple } from '../../../document/records/tracking-types.ts'
import { SkylineSystem } from '../math/skyline-system.ts'
import type { Point2 } from '../math/three-space.ts'
import { smallerEigenvalue } from './corner-detector.ts'
import { type LumaImage, sampleBilinear, samplePatch } from './image-pyramid.ts'

/** For x and then for y: how it changes across the patch, down the patch, and by itself. */
const UNKNOWNS = 6
/** Where in the lower triangle the products of the shifts stand, and those of each of the other four with itself. */
const SHIFTING = [5, 17, 20]
const STRETCHING = [0, 2, 9, 14]
/** The unknowns that turn and stretch the patch. */
const STRETCHES = [0, 1, 3, 4]
/** Pixels: a step this small ends the search. */
const EPSILON = 0.01
const MIN_CORRELATION = 0.85
/** Beyond this change of area, the patch and the picture no longer show the same detail. */
const MAX_AREA_SCALE = 2.5

interface ReferencePatchOptions {
  /** Pixels to each side of the middle one. */
  radius: number
  maxIterations: number
  /** Pixels. Drift is a fraction of that in each frame, so a larger correction is a wrong match. */
  maxCorrection: number
  /**
   * How firmly the patch keeps its shape, as a share of how much stretching shows on average. Without it, a patch of
   * which some stretching hardly shows, such as the corner of a plain area, stretches more and more, and a point beside
   * the corner moves away from it.
   */
  stiffness: number
  /** How much it must change along its plainest direction, as a share of all: the middle of an edge would slide. */
  firmness: number
}

const FOLLOWED_CLOSELY: ReferencePatchOptions = {
  radius: 6,
  maxIterations: 12,
  maxCorrection: 1,
  stiffness: 0,
  firmness: 0,
}

const step = new Float64Array(UNKNOWNS)
const system = new SkylineSystem(new Int32Array(UNKNOWNS))

/** Brings samples to a mean of 0 and a length of 1, so that changing light doesn't count. Answers the factor. */
function normalize(samples: Float32Array): number {
  const { length } = samples
  let sum = 0
  let squares = 0
  for (let at = 0; at < length; at++) {
    sum += samples[at]!
    squares += samples[at]! * samples[at]!
  }
  const factor = 1 / Math.sqrt(Math.max(1e-12, squares - (sum * sum) / length))
  for (let at = 0; at < length; at++) samples[at] = (samples[at]! - sum / length) * factor
  return factor
}

/**
 * How a feature looked when it was found. Followed only from frame to frame, a point creeps over a surface that
 * grows, turns or shears, above all a floor; fitting this patch, stretched to suit, pulls it back to its place.
 */
export class ReferencePatch {
  readonly #options: ReferencePatchOptions
  readonly #template: Float32Array
  /** The same with a rim of one pixel, from which its gradients are taken. */
  readonly #rimmed: Float32Array
  /** What the picture shows where the stretched patch lies. */
  readonly #target: Float32Array
  /** For each sample, how it changes with each unknown. */
  readonly #slopes: Float32Array
  /** The lower triangle of the normal equations, which stay the same since the fit is inverse compositional. */
  readonly #products = new Float64Array(system.values.length)
  /** From the patch to the picture: two rows of a 2 × 2 matrix, each followed by its shift. */
  readonly #warp = new Float64Array(UNKNOWNS)
  /** How strongly the patch is drawn back to its own shape. */
  #pull = 0
  /** How large the patch was when it was last found, as a share of its own size: a camera's zoom goes on from there. */
  #size = 1
  #isFirm = true

  constructor(image: LumaImage, point: Point2, options = FOLLOWED_CLOSELY) {
    const side = 2 * options.radius + 1
    this.#options = options
    this.#template = new Float32Array(side ** 2)
    this.#rimmed = new Float32Array((side + 2) ** 2)
    this.#target = new Float32Array(side ** 2)
    this.#slopes = new Float32Array(side ** 2 * UNKNOWNS)
    this.cut(image, point)
  }

  /** The exact place of a feature that was followed to `point`; null when it looks too different there. */
  find(image: LumaImage, point: Point2): Point2 | null {
    if (!this.#isFirm) return null
    const warp = this.#warp
    const before = warp.slice()
    warp[2] = point[0]
    warp[5] = point[1]
    this.#size = Math.hypot(warp[0]! + warp[4]!, warp[3]! - warp[1]!) / 2
    if (this.#fit(image)) {
      const area = warp[0]! * warp[4]! - warp[1]! * warp[3]!
      const isNear = Math.hypot(warp[2] - point[0], warp[5] - point[1]) <= this.#options.maxCorrection
      if (isNear && area < MAX_AREA_SCALE && area > 1 / MAX_AREA_SCALE) return [warp[2], warp[5]]
    }
    warp.set(before)
    return null
  }

  /** From now on the feature is what is at `point`. */
  cut(image: LumaImage, [x, y]: Point2): void {
    const { radius, stiffness, firmness } = this.#options
    const slopes = this.#slopes
    const rimmed = this.#rimmed
    const rimmedSide = 2 * radius + 3
    const products = this.#products.fill(0)
    this.#warp.set([1, 0, x, 0, 1, y])
    samplePatch(image, x, y, radius, this.#template)
    samplePatch(image, x, y, radius + 1, rimmed)
    const factor = normalize(this.#template) / 2
    for (let dy = -radius, out = 0; dy <= radius; dy++) {
      for (let dx = -radius; dx <= radius; dx++, out += UNKNOWNS) {
        const at = (dy + radius + 1) * rimmedSide + dx + radius + 1
        for (let axis = 0, next = 1; axis < 2; axis++, next = rimmedSide) {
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
    const [xx, xy, yy] = SHIFTING.map((entry) => products[entry]!) as Triple
    this.#isFirm = smallerEigenvalue(xx, xy, yy) >= firmness * (xx + yy)
    const shown = STRETCHING.reduce((sum, entry) => sum + products[entry]!, 0) / STRETCHING.length
    this.#pull = stiffness * shown
    for (const entry of STRETCHING) products[entry]! += this.#pull
  }

  /** False when the patch leaves the picture or doesn't come to rest on something like it. */
  #fit(image: LumaImage): boolean {
    const template = this.#template
    const target = this.#target
    const slopes = this.#slopes
    for (let iteration = 0; iteration < this.#options.maxIterations; iteration++) {
      if (!this.#sampleWarped(image)) return false
      let correlation = 0
      step.fill(0)
      for (let at = 0; at < target.length; at++) {
        const difference = target[at]! - template[at]!
        correlation += target[at]! * template[at]!
        for (let k = 0; k < UNKNOWNS; k++) step[k]! += slopes[at * UNKNOWNS + k]! * difference
      }
      if (this.#pull > 0) this.#drawBack()
      system.values.set(this.#products)
      system.rightSide.set(step)
      if (!system.choleskySolve()) return false
      this.#takeBack(system.rightSide)
      if (system.rightSide[2]! ** 2 + system.rightSide[5]! ** 2 < EPSILON ** 2) return correlation >= MIN_CORRELATION
    }
    return false
  }

  /** Towards the patch's own shape, turned as it is now and as large as it was last. */
  #drawBack(): void {
    const [a, b, c, d] = STRETCHES.map((k) => this.#warp[k]!) as [number, number, number, number]
    const length = this.#size * Math.hypot(a + d, c - b) || 1
    const cos = (a + d) / length
    const sin = (c - b) / length
    step[0]! += this.#pull * (cos * a + sin * c - 1)
    step[1]! += this.#pull * (cos * b + sin * d)
    step[3]! += this.#pull * (cos * c - sin * a)
    step[4]! += this.#pull * (cos * d - sin * b - 1)
  }

  #sampleWarped(image: LumaImage): boolean {
    const warp = this.#warp
    const target = this.#target
    const { radius } = this.#options
    const reachX = radius * (Math.abs(warp[0]!) + Math.abs(warp[1]!))
    const reachY = radius * (Math.abs(warp[3]!) + Math.abs(warp[4]!))
    if (!(Math.min(warp[2]!, image.width - warp[2]!) > reachX)) return false
    if (!(Math.min(warp[5]!, image.height - warp[5]!) > reachY)) return false
    for (let dy = -radius, out = 0; dy <= radius; dy++) {
      for (let dx = -radius; dx <= radius; dx++) {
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
