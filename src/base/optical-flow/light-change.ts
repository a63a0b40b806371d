import { matchPyramids } from './block-matching.ts'
import { BLOCK_SIZE } from './flow-grid.ts'
import type { LumaImage } from './luma-image.ts'

/** Where things move, smaller changes than this may come from them instead of from the light. */
const STEADY_LIGHT = 0.03
const LARGEST_LIGHT_CHANGE = 2
const DARK_LEVEL = 8
/** Pixels of the smallest images that a whole picture may pan by, and at most as a part of its sides. */
const LONGEST_PAN = 6
const MOST_OF_SIDE = 1 / 3

interface Pan {
  x: number
  y: number
}

const STILL: Pan = { x: 0, y: 0 }

/** Visits what both images show after such a pan. */
function forShared(a: LumaImage, b: LumaImage, { x, y }: Pan, visit: (value: number, other: number) => void) {
  const right = Math.min(a.width, b.width - x)
  const bottom = Math.min(a.height, b.height - y)
  for (let row = Math.max(0, -y); row < bottom; row++) {
    for (let column = Math.max(0, -x); column < right; column++) {
      visit(a.data[row * a.width + column]!, b.data[(row + y) * b.width + column + x]!)
    }
  }
}

/** From -1 to 1, whatever the light. */
function likeness(a: LumaImage, b: LumaImage, pan: Pan): number {
  let count = 0
  let sum = 0
  let otherSum = 0
  let squares = 0
  let otherSquares = 0
  let products = 0
  forShared(a, b, pan, (value, other) => {
    count++
    sum += value
    otherSum += other
    squares += value * value
    otherSquares += other * other
    products += value * other
  })
  const spread = (squares - sum ** 2 / count) * (otherSquares - otherSum ** 2 / count)
  return spread > 1 ? (products - (sum * otherSum) / count) / Math.sqrt(spread) : 0
}

function bestPan(a: LumaImage, b: LumaImage, start: Pan, reach: number): Pan {
  let best = start
  let highest = likeness(a, b, start)
  for (let y = start.y - reach; y <= start.y + reach; y++) {
    for (let x = start.x - reach; x <= start.x + reach; x++) {
      if (Math.abs(x) > a.width * MOST_OF_SIDE || Math.abs(y) > a.height * MOST_OF_SIDE) continue
      const found = likeness(a, b, { x, y })
      if (found > highest) [best, highest] = [{ x, y }, found]
    }
  }
  return best
}

/**
 * How much brighter the second image is as a whole. Most of what both show decides, so that a lamp or a passing car
 * doesn't count.
 */
function lightChange(a: LumaImage, b: LumaImage, pan: Pan): number {
  const ratios: number[] = []
  forShared(a, b, pan, (value, other) => {
    if (Math.max(value, other) >= DARK_LEVEL) ratios.push((other + 1) / (value + 1))
  })
  ratios.sort((x, y) => x - y)
  const [low = 1, change = 1, high = 1] = [0.1, 0.5, 0.9].map((part) => ratios[Math.floor(part * ratios.length)])
  const isSeenEverywhere = low > 1 || high < 1
  if (Math.abs(change - 1) < STEADY_LIGHT && !isSeenEverywhere) return 1
  return Math.min(LARGEST_LIGHT_CHANGE, Math.max(1 / LARGEST_LIGHT_CHANGE, change))
}

function dimmed(image: LumaImage, change: number): LumaImage {
  return { ...image, data: image.data.map((value) => value / change) }
}

/** How much two images differ on average once what moves was followed from one to the other. */
function remainingDifference(a: LumaImage, b: LumaImage): number {
  const { vx, vy, width: columns } = matchPyramids([a], [b])
  let sum = 0
  let count = 0
  for (let y = 0; y < a.height; y++) {
    for (let x = 0; x < a.width; x++) {
      const cell = Math.floor(y / BLOCK_SIZE) * columns + Math.floor(x / BLOCK_SIZE)
      const [toX, toY] = [x + vx[cell]!, y + vy[cell]!]
      if (toX < 0 || toY < 0 || toX >= b.width || toY >= b.height) continue
      sum += Math.abs(a.data[y * a.width + x]! - b.data[toY * b.width + toX]!)
      count++
    }
  }
  return sum / count
}

/**
 * The second pyramid in the light of the first, so that the same thing looks alike in both where a film flickers or its
 * exposure changes. What a moving camera brings into view may be brighter, too: then the light stays as it is.
 */
export function inSameLight(a: readonly LumaImage[], b: readonly LumaImage[]): readonly LumaImage[] {
  const [smallest, otherSmallest] = [a.at(-1)!, b.at(-1)!]
  if (lightChange(smallest, otherSmallest, STILL) === 1) return b
  const [finer, otherFiner] = [a.at(-2) ?? smallest, b.at(-2) ?? otherSmallest]
  const scale = finer === smallest ? 1 : 2
  const { x, y } = bestPan(smallest, otherSmallest, STILL, LONGEST_PAN)
  const pan = bestPan(finer, otherFiner, { x: scale * x, y: scale * y }, 1)
  const change = lightChange(finer, otherFiner, pan)
  if (change === 1) return b
  // Darker images differ less.
  const difference = remainingDifference(smallest, dimmed(otherSmallest, change)) * Math.sqrt(change)
  return difference < remainingDifference(smallest, otherSmallest) ? b.map((image) => dimmed(image, change)) : b
}
