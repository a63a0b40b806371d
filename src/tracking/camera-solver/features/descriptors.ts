/*
 * Describes points by 256 brightness comparisons and pairs up the points of two pictures whose
 * descriptions agree. The comparison pattern is turned by the local orientation, so that a rotated
 * picture gives similar bits. Points are described on two pyramid levels, and matching takes the
 * best pair of levels, which tolerates a change of scale. A match must be close, unambiguous and
 * mutual.
 */
import { seededRandom } from '../../../render/content/particles/seeded-random.ts'
import type { Correspondence } from '../math/ransac.ts'
import type { Point2 } from '../math/three-space.ts'
import { type ImagePyramid, type LumaImage, sampleBilinear } from './image-pyramid.ts'

const RADIUS = 12
/** No descriptor fits closer than this to an edge. */
export const DESCRIPTOR_BORDER = RADIUS + 1
const BITS = 256
const WORDS = BITS / 32
const NO_MATCH = BITS + 1
const MAX_DISTANCE = 85

/** x and y of two places in the disc for each bit. */
const BRIEF_PAIRS = drawPairs()

function drawPairs(): Float32Array {
  // The fixed seed gives the same pairs each time; bits made with different pairs could not be
  // compared.
  const random = seededRandom(0x62726965)
  const offsets: number[] = []
  while (offsets.length < 4 * BITS) {
    const [x, y] = [(random() - 0.5) * 2 * RADIUS, (random() - 0.5) * 2 * RADIUS]
    // Places outside the disc are drawn again. Inside it, no rotation can carry them further than
    // `RADIUS` from the point.
    if (x * x + y * y <= RADIUS * RADIUS) offsets.push(x, y)
  }
  return Float32Array.from(offsets)
}

/** Oriented BRIEF: each bit tells which of two places around the point is the brighter. */
interface Descriptor {
  point: Point2
  /** One for each of the two finest levels on which the point fits. */
  levels: Int32Array[]
}

/** Radians, towards the brighter side of the disc. */
function orientationAt(image: LumaImage, x: number, y: number): number {
  let [towardsX, towardsY] = [0, 0]
  for (let dy = -RADIUS; dy <= RADIUS; dy += 2) {
    const reach = Math.floor(Math.sqrt(RADIUS * RADIUS - dy * dy))
    for (let dx = -reach; dx <= reach; dx += 2) {
      const value = sampleBilinear(image, x + dx, y + dy)
      towardsX += dx * value
      towardsY += dy * value
    }
  }
  return Math.atan2(towardsY, towardsX)
}

function bitsAt(image: LumaImage, x: number, y: number): Int32Array[] {
  // Rotated places reach 12 pixels, and the thirteenth leaves room for the interpolation.
  if (Math.min(x, y, image.width - x, image.height - y) < DESCRIPTOR_BORDER) return []
  const angle = orientationAt(image, x, y)
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)]
  const read = (at: number) => {
    const dx = BRIEF_PAIRS[at]!
    const dy = BRIEF_PAIRS[at + 1]!
    return sampleBilinear(image, x + cos * dx - sin * dy, y + sin * dx + cos * dy)
  }
  const words = new Int32Array(WORDS)
  // Bit 37 is bit 5 of word 1. Equal brightness leaves the bit at 0.
  for (let bit = 0; bit < BITS; bit++) if (read(4 * bit) < read(4 * bit + 2)) words[bit >> 5]! |= 1 << (bit & 31)
  return [words]
}

export function computeDescriptors(pyramid: ImagePyramid, points: readonly Point2[]): Descriptor[] {
  // Each level halves the coordinates. A point at (20, 40) fits on level 0, but at (10, 20) on
  // level 1 it is too near the edge and gets one descriptor only. `levels` can even be empty.
  return points.map((point) => ({
    point,
    levels: pyramid.slice(0, 2).flatMap((image, level) => bitsAt(image, point[0] / 2 ** level, point[1] / 2 ** level)),
  }))
}

function hammingDistance256(a: Int32Array, b: Int32Array): number {
  let distance = 0
  for (let index = 0; index < WORDS; index++) {
    let bits = a[index]! ^ b[index]!
    // Counts set bits in parallel, in pairs, then fours, then bytes; the multiplication adds the
    // four bytes in the top one. For 1011 the pairs become 01 and 10, which add up to 3.
    bits -= (bits >>> 1) & 0x55555555
    bits = (bits & 0x33333333) + ((bits >>> 2) & 0x33333333)
    distance += Math.imul((bits + (bits >>> 4)) & 0x0f0f0f0f, 0x01010101) >>> 24
  }
  return distance
}

function distanceBetween(a: Descriptor, b: Descriptor): number {
  // Stays at 257, above any real distance, when either point has no levels, so such a point never
  // matches.
  let least = NO_MATCH
  for (const first of a.levels)
    for (const second of b.levels) least = Math.min(least, hammingDistance256(first, second))
  return least
}

/** The points that are each other's nearest, and clearly nearer than the next. */
export function matchDescriptors(from: readonly Descriptor[], to: readonly Descriptor[]): Correspondence[] {
  const backDistances = new Int32Array(to.length).fill(NO_MATCH)
  const backMatches = new Int32Array(to.length)
  const matches = from.map((descriptor, index) => {
    let [match, least, next] = [-1, NO_MATCH, NO_MATCH]
    for (let other = 0; other < to.length; other++) {
      const distance = distanceBetween(descriptor, to[other]!)
      // Records the nearest `from` for each `to` in the same pass. It is final only when all of
      // `from` is done, so the mutual check has to wait until after the `map`.
      if (distance < backDistances[other]!) {
        backDistances[other] = distance
        backMatches[other] = index
      }
      // Must come before `least` changes, so that a beaten best becomes the second best. Distances
      // 40, 30, 35 leave `least` at 30 and `next` at 35.
      next = Math.min(next, Math.max(least, distance))
      if (distance < least) match = other
      least = Math.min(least, distance)
    }
    // 30 against 35 is refused, as 0.8 × 35 = 28; against 40 it passes, as the limit is 32. With a
    // single candidate `next` stays 257 and only `MAX_DISTANCE` decides.
    return least < MAX_DISTANCE && least < 0.8 * next ? match : -1
  })
  return matches.flatMap((match, index) =>
    match >= 0 && backMatches[match] === index ? [{ p: from[index]!.point, q: to[match]!.point }] : [],
  )
}
