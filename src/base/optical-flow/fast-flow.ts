/*
 * Makes pictures for times between two frames by moving pixels of both along the estimated motion
 * and mixing them. A pair is prepared first: reduced images of both frames are matched in the two
 * directions, and the motion is kept with the full pictures. Rendering then derives fields for the
 * wanted time, reads both frames where these point, and may blur along the velocity. Motion is
 * held in pixels of the analysed size and is scaled up wherever full pictures are read.
 */
import { matchPyramids, measureReliability } from './block-matching.ts'
import { sampleFlowGrid, type FlowGrid, type FlowSample } from './flow-grid.ts'
import { FIELD_STEP, interpolationFields, type InterpolationFields, type FlowMotion } from './interpolation-fields.ts'
import { inSameLight } from './light-change.ts'
import { buildPyramid, halveImage, lumaImage, type LumaImage } from './luma-image.ts'

/** The longest side at which motion is analysed. */
const FAST_FLOW_MAX_SIDE = 320

export interface PreparedFlowPair extends FlowMotion {
  /** Packed red, green and blue. */
  left: Uint8Array
  /**
   * Both arrays are kept as they were passed in, not copied. Changing them later changes what is
   * rendered, while the motion stays as it was.
   */
  right: Uint8Array
  width: number
  height: number
  /** About what the pair holds. */
  bytes: number
}

export interface FlowBlur {
  /** How much of the way between the two frames the shutter is open. */
  shutterFraction: number
  /**
   * Rounded and held between 2 and 32 when used.
   */
  samples: number
}

function isPicture(pixels: Uint8Array | Uint8ClampedArray, width: number, height: number, channels: number): boolean {
  return (
    [width, height].every((side) => Number.isInteger(side) && side > 0) && pixels.length === width * height * channels
  )
}

function checkTime(t: number) {
  // Written as a negation so that NaN fails too, which `t < 0 || t > 1` would let through.
  if (!(t >= 0 && t <= 1)) throw new Error('Invalid Fast Optical Flow timestep')
}

function estimateMotion(left: LumaImage, right: LumaImage, maxSide: number): FlowMotion {
  // Both images shrink in step, by the size of the left one alone, so they must have equal sizes.
  while (Math.max(left.width, left.height) > maxSide) {
    left = halveImage(left)
    right = halveImage(right)
  }
  const before = buildPyramid(left)
  // The right frame is adapted to the left one before matching, and both directions use the
  // adapted images. Otherwise a change of brightness would count as a difference in every block.
  const after = inSameLight(before, buildPyramid(right))
  const forward = matchPyramids(before, after)
  const backward = matchPyramids(after, before)
  // Each call writes only the reliability of its first grid and judges by the motion of both, so
  // the order of the two doesn't matter.
  measureReliability(forward, backward)
  measureReliability(backward, forward)
  return { motionWidth: left.width, motionHeight: left.height, forward, backward }
}

export function prepareFastFlowPair(
  left: Uint8Array,
  right: Uint8Array,
  width: number,
  height: number,
  maxSide = FAST_FLOW_MAX_SIDE,
): PreparedFlowPair {
  if (!isPicture(left, width, height, 3) || !isPicture(right, width, height, 3)) {
    throw new Error('Invalid Fast Optical Flow input')
  }
  const motion = estimateMotion(lumaImage(left, width, height), lumaImage(right, width, height), maxSide)
  // Each cell takes 12 bytes: three arrays with 4 bytes a number. At 96 by 64 pixels there are 96
  // cells each way, thus 2 * 18432 + 192 * 12 = 39168 bytes.
  const cells = motion.forward.vx.length + motion.backward.vx.length
  return { ...motion, left, right, width, height, bytes: left.length + right.length + cells * 12 }
}

/** For pictures with transparency, when only the motion is needed. */
export function prepareFastFlowPairRgba(
  left: Uint8Array | Uint8ClampedArray,
  right: Uint8Array | Uint8ClampedArray,
  width: number,
  height: number,
  maxSide = FAST_FLOW_MAX_SIDE,
): FlowMotion {
  if (!isPicture(left, width, height, 4) || !isPicture(right, width, height, 4)) {
    throw new Error('Invalid Fast Optical Flow RGBA input')
  }
  return estimateMotion(lumaImage(left, width, height), lumaImage(right, width, height), maxSide)
}

/** The motion at a time between the frames, with a point at every second pixel of the analysed size. */
export function fastFlowVelocity(motion: FlowMotion, t: number): FlowGrid {
  checkTime(t)
  return interpolationFields(motion, t, true).velocity!
}

/** The picture at a time between the two frames, from 0 to 1. */
export function renderFastFlowFrame(pair: PreparedFlowPair, t: number, blur?: FlowBlur): Uint8Array<ArrayBuffer> {
  checkTime(t)
  // Without blur the ends are copies of the frames, exact to the byte and free to be changed by
  // the caller. With blur they take the long way, as even there the velocity is needed.
  if (!blur && (t === 0 || t === 1)) return Uint8Array.from(t === 0 ? pair.left : pair.right)
  // The velocity is worked out only for an open shutter; without it the blur is skipped below.
  const fields = interpolationFields(pair, t, Boolean(blur && blur.shutterFraction > 0))
  const pixels = blendWarpedFrames(pair, fields, t)
  return blur && fields.velocity ? applyVelocityBlur(pixels, pair, fields.velocity, blur) : pixels
}

/** Reads a pixel of three channels between its neighbours; positions outside count as the edge. */
function readBetween(
  pixels: Uint8Array,
  width: number,
  height: number,
  x: number,
  y: number,
  weight: number,
  sum: Float64Array,
) {
  // Adds to `sum` instead of replacing it, so that several reads can be mixed. The caller clears
  // it before and makes sure that the weights add up to one or divides by their total.
  const px = Math.min(width - 1, Math.max(0, x))
  const py = Math.min(height - 1, Math.max(0, y))
  const left = Math.floor(px)
  const top = Math.floor(py)
  const fx = px - left
  const fy = py - top
  const a = (top * width + left) * 3
  // In the last column and row the neighbour is the pixel itself, which keeps the index inside the
  // array.
  const right = left + 1 < width ? 3 : 0
  const below = top + 1 < height ? width * 3 : 0
  // The four parts add up to `weight`: for fx = 0.25, fy = 0.5 and weight 1 they are 0.375, 0.125,
  // 0.375 and 0.125.
  const wa = (1 - fx) * (1 - fy) * weight
  const wb = fx * (1 - fy) * weight
  const wc = (1 - fx) * fy * weight
  const wd = fx * fy * weight
  for (let channel = 0; channel < 3; channel++) {
    const at = a + channel
    sum[channel]! +=
      pixels[at]! * wa + pixels[at + right]! * wb + pixels[at + below]! * wc + pixels[at + below + right]! * wd
  }
}

/** One row of a field, smoothed between the two rows around it; a last entry repeats, so that columns need no test. */
class FieldRow {
  readonly #field: FlowGrid
  readonly #values: Float32Array

  constructor(field: FlowGrid) {
    this.#field = field
    this.#values = new Float32Array((field.width + 1) * 3)
  }

  /**
   * Must run before `read` for each new row. The row has to lie from 0 to height - 1, as only the
   * lower neighbour is held inside the field.
   */
  moveTo(row: number) {
    const { width, height, vx, vy, reliability } = this.#field
    const top = Math.floor(row)
    const part = row - top
    const above = top * width
    const below = Math.min(height - 1, top + 1) * width
    for (let column = 0; column <= width; column++) {
      const from = above + Math.min(width - 1, column)
      const to = below + Math.min(width - 1, column)
      const at = column * 3
      this.#values[at] = vx[from]! + (vx[to]! - vx[from]!) * part
      this.#values[at + 1] = vy[from]! + (vy[to]! - vy[from]!) * part
      this.#values[at + 2] = reliability[from]! + (reliability[to]! - reliability[from]!) * part
    }
  }

  /**
   * For the last column the entries at + 3 to + 5 are the repeated ones.
   */
  read(column: number, part: number, sample: FlowSample) {
    const values = this.#values
    const at = column * 3
    sample.vx = values[at]! + (values[at + 3]! - values[at]!) * part
    sample.vy = values[at + 1]! + (values[at + 4]! - values[at + 1]!) * part
    sample.reliability = values[at + 2]! + (values[at + 5]! - values[at + 2]!) * part
  }
}

function blendWarpedFrames(pair: PreparedFlowPair, { a, b }: InterpolationFields, t: number) {
  const { width, height, left, right } = pair
  const scaleX = width / pair.motionWidth
  const scaleY = height / pair.motionHeight
  // Converts between pixel centres, then to steps of the field. At scale 4, pixel 10 lies at 10.5
  // / 4 - 0.5 = 2.125 in the analysed image and at 1.0625 in the field.
  const fieldPosition = (pixel: number, scale: number, count: number) =>
    Math.min(count - 1, Math.max(0, ((pixel + 0.5) / scale - 0.5) / FIELD_STEP))
  // The same for all rows, so it is computed once.
  const columns = Float64Array.from({ length: width }, (_, x) => fieldPosition(x, scaleX, a.width))
  const [rowA, rowB] = [new FieldRow(a), new FieldRow(b)]
  const [fromLeft, fromRight]: FlowSample[] = [0, 1].map(() => ({ vx: 0, vy: 0, reliability: 0 })) as FlowSample[]
  const pixels = new Uint8Array(width * height * 3)
  const sum = new Float64Array(3)
  for (let y = 0, to = 0; y < height; y++) {
    const row = fieldPosition(y, scaleY, a.height)
    rowA.moveTo(row)
    rowB.moveTo(row)
    for (let x = 0; x < width; x++, to += 3) {
      const column = Math.floor(columns[x]!)
      const part = columns[x]! - column
      rowA.read(column, part, fromLeft!)
      rowB.read(column, part, fromRight!)
      // The nearer frame counts more, and so does the surer one. At t = 0.25 with reliabilities 1
      // and 0.1 the weights are 0.75075 and 0.02525, so the right frame adds about 3 percent. The
      // 0.001 keeps the total above zero when neither is reliable.
      const weightLeft = (1 - t) * (0.001 + fromLeft!.reliability)
      const weightRight = t * (0.001 + fromRight!.reliability)
      sum.fill(0)
      readBetween(left, width, height, x + fromLeft!.vx * scaleX, y + fromLeft!.vy * scaleY, weightLeft, sum)
      readBetween(right, width, height, x + fromRight!.vx * scaleX, y + fromRight!.vy * scaleY, weightRight, sum)
      const total = weightLeft + weightRight
      // Rounded first, as a byte array would cut the fraction off.
      for (let channel = 0; channel < 3; channel++) pixels[to + channel] = Math.round(sum[channel]! / total)
    }
  }
  return pixels
}

const finiteOr = (value: number, other: number) => (Number.isFinite(value) ? value : other)

function applyVelocityBlur(
  pixels: Uint8Array<ArrayBuffer>,
  { width, height, motionWidth, motionHeight }: PreparedFlowPair,
  velocity: FlowGrid,
  blur: FlowBlur,
) {
  // NaN would pass through min and max, so it is replaced before. An infinite shutter also becomes
  // 0, which means no blur.
  const shutter = Math.min(10, Math.max(0, finiteOr(blur.shutterFraction, 0)))
  const samples = Math.min(32, Math.max(2, Math.round(finiteOr(blur.samples, 2))))
  if (shutter === 0) return pixels
  const scaleX = width / motionWidth
  const scaleY = height / motionHeight
  // Samples are read from the sharp picture and written to this copy. In one array, pixels already
  // blurred would be blurred again into their neighbours.
  const blurred = Uint8Array.from(pixels)
  const motion = { vx: 0, vy: 0, reliability: 0 }
  const sum = new Float64Array(3)
  for (let y = 0, to = 0; y < height; y++) {
    for (let x = 0; x < width; x++, to += 3) {
      // Points of the velocity lie at multiples of the step, starting at 0, unlike the blocks,
      // whose motion belongs to their centres.
      sampleFlowGrid(velocity, (x + 0.5) / scaleX - 0.5, (y + 0.5) / scaleY - 0.5, motion, FIELD_STEP, 0)
      const dx = motion.vx * scaleX * shutter
      const dy = motion.vy * scaleY * shutter
      // Ways shorter than a quarter of a pixel (0.25 squared is 0.0625) keep the copied pixel.
      if (dx * dx + dy * dy < 0.0625) continue
      sum.fill(0)
      for (let sample = 0; sample < samples; sample++) {
        // The samples lie evenly around the pixel, so the blur doesn't shift the picture. Four of
        // them are at -0.375, -0.125, 0.125 and 0.375 of the way.
        const along = (sample + 0.5) / samples - 0.5
        readBetween(pixels, width, height, x + dx * along, y + dy * along, 1 / samples, sum)
      }
      for (let channel = 0; channel < 3; channel++) blurred[to + channel] = Math.round(sum[channel]!)
    }
  }
  return blurred
}
