import { homographyPoint, homographyRansac, transferError } from '../math/homography.ts'
import type { Correspondence } from '../math/ransac.ts'
import { mat3Det, mat3Inverse, type Matrix3, type Point2 } from '../math/three-space.ts'
import type { CornerDetector } from './corner-detector.ts'
import { computeDescriptors, DESCRIPTOR_BORDER, matchDescriptors } from './descriptors.ts'
import { buildPyramid, createLumaImage, type ImagePyramid, type LumaImage, sampleBilinear } from './image-pyramid.ts'
import { trackPointFB } from './lucas-kanade.ts'

const MIN_CORRELATION = 0.85
/** Pixels. A point nearer to an edge has part of its window outside the picture. */
const EDGE = 6

/** How the whole picture moved from one frame to the next, and back. */
interface GlobalMotion {
  forward: Matrix3
  backward: Matrix3
}

/** Null unless many pairs, spread over the picture, agree on a motion that a camera can make in one frame. */
function globalHomography(pairs: readonly Correspondence[], { width, height }: LumaImage): GlobalMotion | null {
  const found = pairs.length >= 12 ? homographyRansac(pairs, { threshold: 3, maxIterations: 300, seed: 719 }) : null
  const backward = found && mat3Inverse(found.matrix)
  if (!backward) return null
  const kept = found.inliers.filter(({ p, q }) => transferError(backward, { p: q, q: p }) <= 3 ** 2)
  if (kept.length < Math.max(12, 0.4 * pairs.length)) return null
  const span = (axis: 0 | 1) => Math.max(...kept.map(({ p }) => p[axis])) - Math.min(...kept.map(({ p }) => p[axis]))
  if (span(0) < 0.2 * width || span(1) < 0.2 * height) return null
  const forward = found.matrix
  const areaScale = mat3Det(forward) / ((forward[6] * width) / 2 + (forward[7] * height) / 2 + forward[8]) ** 3
  return areaScale > 0.15 && areaScale < 6 ? { forward, backward } : null
}

/** Zero-mean normalised cross-correlation of 5 × 5 samples, two pixels apart. */
function patchNcc(first: LumaImage, p: Point2, second: LumaImage, q: Point2): number {
  let [sumA, sumB, squaresA, squaresB, products] = [0, 0, 0, 0, 0]
  for (let dy = -4; dy <= 4; dy += 2) {
    for (let dx = -4; dx <= 4; dx += 2) {
      const a = sampleBilinear(first, p[0] + dx, p[1] + dy)
      const b = sampleBilinear(second, q[0] + dx, q[1] + dy)
      sumA += a
      sumB += b
      squaresA += a * a
      squaresB += b * b
      products += a * b
    }
  }
  const [spreadA, spreadB] = [squaresA - sumA ** 2 / 25, squaresB - sumB ** 2 / 25]
  return Math.min(spreadA, spreadB) <= 1e-6 ? -1 : (products - (sumA * sumB) / 25) / Math.sqrt(spreadA * spreadB)
}

/** Draws `image` as it would look had the motion not happened. */
function warpBack(image: LumaImage, h: Matrix3, { width, height, data }: LumaImage): void {
  for (let y = 0.5, out = 0; y < height; y++) {
    for (let x = 0.5; x < width; x++) {
      const w = h[6] * x + h[7] * y + h[8]
      const u = (h[0] * x + h[1] * y + h[2]) / w
      const v = (h[3] * x + h[4] * y + h[5]) / w
      data[out++] = u >= 0.5 && v >= 0.5 && u < width - 0.5 && v < height - 0.5 ? sampleBilinear(image, u, v) : 0
    }
  }
}

/**
 * Follows points from frame to frame. When many are lost at once, as in a fast pan, it finds the motion of the whole
 * picture, takes it out and tries again.
 */
export class GlobalMotionFallback {
  readonly #corners: CornerDetector
  #aligned: ImagePyramid = []

  constructor(corners: CornerDetector) {
    this.#corners = corners
  }

  track(previous: ImagePyramid, current: ImagePyramid, points: readonly Point2[]): (Point2 | null)[] {
    // A search that fails takes the longest, so a sample of the points goes first.
    const step = Math.max(1, Math.floor(points.length / 120))
    const sample = points.filter((_, index) => index % step === 0)
    const sampled = sample.map((point) => trackPointFB(previous, current, point))
    const pairs = sampled.flatMap((q, index) => (q ? [{ p: sample[index]!, q }] : []))
    const findMotion = () =>
      globalHomography(pairs, current[0]!) ??
      globalHomography(this.#recognisedPairs(previous, current, points), current[0]!)
    const isHopeless = points.length >= 16 && pairs.length < 0.4 * sample.length
    let motion = isHopeless ? findMotion() : null
    const direct = points.map((point, index) => {
      if (index % step === 0) return sampled[index / step] ?? null
      return motion ? null : trackPointFB(previous, current, point)
    })
    const survivors = direct.filter(Boolean).length
    if (!motion && (points.length < 16 || survivors >= 0.75 * points.length)) return direct
    if (!isHopeless) motion = findMotion()
    if (motion) return this.#trackAligned(previous, current[0]!, points, direct, motion)
    // So few survivors are chance matches, as across a cut.
    return survivors < 0.15 * points.length ? direct.fill(null) : direct
  }

  #recognisedPairs(previous: ImagePyramid, current: ImagePyramid, points: readonly Point2[]): Correspondence[] {
    const length = Math.min(240, points.length)
    const some = Array.from({ length }, (_, index) => points[Math.floor((index * points.length) / length)]!)
    const corners = this.#corners.detect(current[0]!, { maxFeatures: 700, minDistance: 5, border: DESCRIPTOR_BORDER })
    return matchDescriptors(computeDescriptors(previous, some), computeDescriptors(current, corners))
  }

  #trackAligned(
    previous: ImagePyramid,
    current: LumaImage,
    points: readonly Point2[],
    direct: readonly (Point2 | null)[],
    { forward, backward }: GlobalMotion,
  ): (Point2 | null)[] {
    const { width, height } = current
    const aligned = this.#aligned[0] ?? createLumaImage(width, height)
    warpBack(current, forward, aligned)
    this.#aligned = buildPyramid(aligned, 2, this.#aligned)
    const reach = Math.max(8, 0.03 * Math.max(width, height))
    return points.map((point, index) => {
      const first = direct[index]
      const again = trackPointFB(previous, this.#aligned, point)
      let winner: Point2 | null = null
      let best = MIN_CORRELATION
      for (const candidate of [first && homographyPoint(backward, ...first), again]) {
        if (!candidate || Math.hypot(candidate[0] - point[0], candidate[1] - point[1]) > reach) continue
        const place = homographyPoint(forward, ...candidate)
        if (!place || Math.min(...place, width - place[0], height - place[1]) < EDGE) continue
        const correlation = patchNcc(previous[0]!, point, aligned, candidate)
        if (correlation > best) [winner, best] = [place, correlation]
      }
      return winner
    })
  }
}
