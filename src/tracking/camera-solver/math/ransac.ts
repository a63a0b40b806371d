import { seededRandom } from '../../../render/content/particles/seeded-random.ts'
import type { Matrix3, Point2 } from './three-space.ts'

/** Where one feature is seen in two views. */
export interface Correspondence {
  p: Point2
  q: Point2
}

interface TwoViewModel {
  sampleSize: number
  /** How often the best model is fitted anew to all that agree with it. */
  refits: number
  estimate: (pairs: readonly Correspondence[]) => Matrix3 | null
  squaredError: (matrix: Matrix3, pair: Correspondence) => number
}

export interface RansacOptions {
  threshold: number
  maxIterations: number
  seed: number
}

export interface Consensus {
  matrix: Matrix3
  inliers: Correspondence[]
}

/** Enough samples to have drawn one without an outlier 99 times in 100. */
function iterationsNeeded(inlierShare: number, sampleSize: number): number {
  const clean = inlierShare ** sampleSize
  if (clean <= 1e-9) return Infinity
  return Math.max(30, Math.ceil(Math.log(0.01) / Math.log(Math.max(1e-12, 1 - clean))))
}

function bestSampledModel(model: TwoViewModel, pairs: readonly Correspondence[], options: RansacOptions) {
  const random = seededRandom(options.seed)
  const limit = options.threshold ** 2
  let best: { matrix: Matrix3; count: number; sum: number } | null = null
  for (let done = 0, iterations = options.maxIterations; done < iterations; done++) {
    const sample = new Set<number>()
    while (sample.size < model.sampleSize) sample.add(Math.floor(random() * pairs.length))
    const matrix = model.estimate([...sample].map((index) => pairs[index]!))
    if (!matrix) continue
    let [count, sum] = [0, 0]
    for (const pair of pairs) {
      const error = model.squaredError(matrix, pair)
      if (!(error < limit)) continue
      count++
      sum += error
    }
    if (best && (count < best.count || (count === best.count && sum >= best.sum))) continue
    best = { matrix, count, sum }
    iterations = Math.min(iterations, iterationsNeeded(count / pairs.length, model.sampleSize))
  }
  return best && best.matrix
}

/** The model that most pairs agree with. Equal seeds give equal answers. */
export function ransac(
  model: TwoViewModel,
  pairs: readonly Correspondence[],
  options: RansacOptions,
): Consensus | null {
  if (pairs.length < model.sampleSize) return null
  const consensusOf = (matrix: Matrix3): Consensus => ({
    matrix,
    inliers: pairs.filter((pair) => model.squaredError(matrix, pair) < options.threshold ** 2),
  })
  const sampled = bestSampledModel(model, pairs, options)
  if (!sampled) return null
  let best = consensusOf(sampled)
  for (let pass = 0; pass < model.refits && best.inliers.length >= model.sampleSize; pass++) {
    const matrix = model.estimate(best.inliers)
    if (!matrix) break
    best = consensusOf(matrix)
  }
  return best
}

/** Moves points to a mean of zero and a mean distance of √2, which keeps linear estimates well conditioned. */
export function hartleyNormalize(points: readonly Point2[]): Matrix3 {
  let [x, y, distance] = [0, 0, 0]
  for (const point of points) {
    x += point[0] / points.length
    y += point[1] / points.length
  }
  for (const point of points) distance += Math.sqrt((point[0] - x) ** 2 + (point[1] - y) ** 2) / points.length
  const scale = distance > 1e-12 ? Math.SQRT2 / distance : 1
  return [scale, 0, -scale * x, 0, scale, -scale * y, 0, 0, 1]
}
