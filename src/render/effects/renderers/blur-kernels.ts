import type { BlurProfile } from '../../../document/effects/effect-types.ts'

/** The weights of a blur on one axis, for any size in pixels. They change smoothly with the size. */
export interface BlurKernel {
  /** From the middle pixel outward; with their mirror image they add up to 1. */
  weights: (size: number) => number[]
  /** In square pixels. */
  variance: (size: number) => number
}

export function kernelOf(profile: BlurProfile | undefined): BlurKernel {
  if (!profile) return GAUSSIAN
  if (profile.kind === 'disc') return DISC
  return profile.kind === 'boxes' ? boxes(profile.count) : cutBell(profile.side)
}

/** The weights of the size that has this variance. */
export function weightsOfVariance(kernel: BlurKernel, variance: number): number[] {
  // No kernel is less than a third as wide as its size.
  let [low, high] = [0, 3 * Math.sqrt(variance) + 1]
  for (let step = 0; step < 20; step++) {
    const middle = (low + high) / 2
    if (kernel.variance(middle) < variance) low = middle
    else high = middle
  }
  return kernel.weights(low)
}

const series = (last: number, valueAt: (index: number) => number) =>
  Array.from({ length: last + 1 }, (_unused, index) => valueAt(index))

function normalized(weights: number[]): number[] {
  while (weights.at(-1) === 0) weights.pop()
  const total = 2 * weights.reduce((sum, weight) => sum + weight) - weights[0]!
  return weights.map((weight) => weight / total)
}

const varianceOf = (weights: readonly number[]) => weights.reduce((sum, weight, at) => sum + 2 * weight * at * at, 0)

/** Its size is twice its sigma. It ends at three sigma, where the outermost pixels set in softly. */
function gaussianWeights(size: number): number[] {
  const sigma = size / 2
  // A bell that is narrower than a pixel would fall between the pixels.
  if (sigma < 0.6) return normalized([1 - sigma ** 2, sigma ** 2 / 2])
  const reach = 3 * sigma
  return normalized(series(Math.ceil(reach), (at) => Math.exp(-0.5 * (at / sigma) ** 2) * Math.min(1, reach + 1 - at)))
}

const GAUSSIAN: BlurKernel = { weights: gaussianWeights, variance: (size) => varianceOf(gaussianWeights(size)) }

/** Boxes after each other, each reaching as far as the size. The outermost pixels lie partly in them. */
function boxes(count: number): BlurKernel {
  const box = (size: number) => normalized(series(Math.ceil(size), (at) => Math.min(1, size + 1 - at)))
  const shares = Array.from({ length: Math.ceil(count) }, (_unused, index) => Math.min(1, count - index))
  const all = (size: number) => shares.map((share) => box(share * size))
  return {
    variance: (size) => all(size).reduce((sum, weights) => sum + varianceOf(weights), 0),
    weights: (size) => all(size).reduce(convolved),
  }
}

function convolved(a: readonly number[], b: readonly number[]): number[] {
  return series(a.length + b.length - 2, (at) => {
    let sum = 0
    for (let i = 1 - b.length; i < b.length; i++) sum += b[Math.abs(i)]! * (a[Math.abs(at - i)] ?? 0)
    return sum
  })
}

/** A kernel that is known at even steps from its middle to its end, which lies as far out as its size. */
function throughPoints(points: readonly number[]): BlurKernel {
  const side = points.length - 1
  const weights = (size: number) => {
    // Each point is shared among the pixels between it and its neighbours.
    const spread = Math.max(1, size / side)
    return normalized(
      series(Math.ceil(size + spread), (at) => {
        let sum = 0
        for (let i = -side; i <= side; i++) {
          sum += points[Math.abs(i)]! * Math.max(0, 1 - Math.abs(at - (i / side) * size) / spread)
        }
        return sum
      }),
    )
  }
  return { weights, variance: (size) => varianceOf(weights(size)) }
}

/** Its sigma is a half. */
const bell = (at: number) => Math.exp(-2 * at * at)

const cutBell = (side: number) => throughPoints(series(side, (i) => bell(i / side)))

const DISC_STEPS = 24

/** The bell within a circle, summed up along one axis: across a straight edge both blur alike. */
const DISC = throughPoints(
  series(DISC_STEPS, (i) => {
    const at = i / DISC_STEPS
    const step = Math.sqrt(1 - at * at) / DISC_STEPS
    return bell(at) * series(DISC_STEPS - 1, (j) => bell((j + 0.5) * step) * step).reduce((sum, part) => sum + part)
  }),
)
