/*
 * Picks points that differ from their surroundings in every direction, so that a tracker can hold
 * on to them. The picture is shrunk to gray, each pixel gets a response from the gradients in a
 * box around it, and the local peaks are sorted by it. A greedy pass then keeps each peak far
 * enough from the avoided and the chosen ones, and gives it back in pixels of the source.
 */
import type { Vec2 } from '../../document/records/value-types.ts'
import { smallerEigenvalue } from '../camera-solver/features/corner-detector.ts'
import { grayPatchOf, parabolicPeakOffset, summedAreaTable, type GrayPatch } from './gray-patch.ts'

/** Lengths are pixels of the source. */
interface CornerOptions {
  maxCount: number
  minDistance: number
  /** Points that are taken already. */
  avoid: readonly Vec2[]
}

const MAX_SIDE = 640
const MARGIN = 30
/** Of the strongest corner's response, what another needs to count. */
const QUALITY_LEVEL = 0.02
const BOX_RADIUS = 2

/** The strongest corners of a picture that keep their distance, the strongest first. */
export function findCornerFeatures(image: OffscreenCanvas, { maxCount, minDistance, avoid }: CornerOptions): Vec2[] {
  if (image.width <= 0 || image.height <= 0) return []
  // A picture of 1920 by 1080 is read at a third, as 640 by 360; smaller ones are never enlarged.
  const scale = Math.min(1, MAX_SIDE / Math.max(image.width, image.height))
  const gray = reducedGray(image, scale)
  const { width } = gray
  // With 3 as the least, a box of radius 2 starts at column 1, the first that has a gradient.
  const responses = cornerResponses(gray, Math.max(3, Math.round(MARGIN * scale)))
  const chosen: Vec2[] = []
  for (const index of localPeaks(responses, width)) {
    // A step of 1 compares columns and a step of `width` compares rows. The 0.5 leads to the
    // pixel's center: at a third of the size, a peak right at column 100 is 301.5 in the source.
    const peak = (step: number) =>
      0.5 + parabolicPeakOffset(responses[index - step]!, responses[index]!, responses[index + step]!)
    const x = ((index % width) + peak(1)) / scale
    const y = (Math.floor(index / width) + peak(width)) / scale
    const isNear = (other: Vec2) => Math.hypot(other.x - x, other.y - y) < minDistance
    if (!avoid.some(isNear) && !chosen.some(isNear)) chosen.push({ x, y })
    if (chosen.length === maxCount) break
  }
  return chosen
}

function reducedGray(image: OffscreenCanvas, scale: number): GrayPatch {
  const width = Math.max(8, Math.round(image.width * scale))
  const height = Math.max(8, Math.round(image.height * scale))
  const context = new OffscreenCanvas(width, height).getContext('2d', { willReadFrequently: true })!
  context.imageSmoothingQuality = 'high'
  context.drawImage(image, 0, 0, width, height)
  return grayPatchOf({ x: 0, y: 0, width, height }, context.getImageData(0, 0, width, height).data)
}

/** How much the picture changes around each pixel in the direction in which it changes least; 0 in the margin. */
function cornerResponses({ data, width, height }: GrayPatch, margin: number): Float64Array {
  const [xx, yy, xy, responses] = [0, 1, 2, 3].map(() => new Float64Array(data.length))
  for (let y = 1; y < height - 1; y++) {
    for (let i = y * width + 1; i < (y + 1) * width - 1; i++) {
      // Both directions share these diagonal differences. Their sum is right minus left and their
      // difference is below minus above, which with the doubled middle terms gives the Sobel
      // gradients.
      const falling = data[i + width + 1]! - data[i - width - 1]!
      const rising = data[i - width + 1]! - data[i + width - 1]!
      const gx = falling + rising + 2 * (data[i + 1]! - data[i - 1]!)
      const gy = falling - rising + 2 * (data[i + width]! - data[i - width]!)
      xx![i] = gx * gx
      yy![i] = gy * gy
      xy![i] = gx * gy
    }
  }
  const [sumXx, sumYy, sumXy] = [xx!, yy!, xy!].map((values) => summedAreaTable(values, width, height))
  const side = 2 * BOX_RADIUS + 1
  for (let y = margin; y < height - margin; y++) {
    for (let x = margin; x < width - margin; x++) {
      const a = sumXx!(x - BOX_RADIUS, y - BOX_RADIUS, side)
      const b = sumYy!(x - BOX_RADIUS, y - BOX_RADIUS, side)
      const c = sumXy!(x - BOX_RADIUS, y - BOX_RADIUS, side)
      // Along a straight edge all gradients point one way, so the smaller eigenvalue is near 0. It
      // is large only where they point in different ways.
      responses![y * width + x] = smallerEigenvalue(a, c, b)
    }
  }
  return responses!
}

function localPeaks(responses: Float64Array, width: number): number[] {
  // Never so low that the rounding of the sums passes for a corner.
  const least = Math.max(1e-3, QUALITY_LEVEL * responses.reduce((a, b) => Math.max(a, b), 0))
  const around = [-width - 1, -width, -width + 1, -1, 1, width - 1, width, width + 1]
  const peaks: number[] = []
  responses.forEach((response, index) => {
    if (response >= least && around.every((step) => response >= responses[index + step]!)) peaks.push(index)
  })
  return peaks.sort((a, b) => responses[b]! - responses[a]!)
}
