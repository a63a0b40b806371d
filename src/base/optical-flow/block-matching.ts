/*
 * Estimates how far each block of 8 by 8 pixels moved from one image to another. The work goes
 * from the smallest images of two pyramids to the largest: a wide search at the start, then at
 * each level a few likely motions, the best of which is improved in steps of one pixel. A median
 * over neighbouring cells cleans each level before it guides the next. Once both directions are
 * matched, comparing them gives the reliability of each cell.
 */
import { BLOCK_CENTER, BLOCK_SIZE, createFlowGrid, sampleFlowGrid, type FlowGrid } from './flow-grid.ts'
import type { LumaImage } from './luma-image.ts'

/**
 * Cost for each pixel of a block and each pixel of distance from the predicted motion. A full
 * block pays 0.25 * 64 = 16 for being one pixel off, so a different motion must fit better by more
 * than that.
 */
const MOTION_PENALTY = 0.25
/**
 * Gives 13 * 13 = 169 motions to try for a block.
 */
const SEARCH_RADIUS = 6
/**
 * A pass moves by at most one pixel along each axis, so refining reaches at most 16 pixels from
 * where it began.
 */
const MAX_REFINEMENTS = 16

/** Finds where one block of an image went in another. One matcher serves all blocks of a level. */
class BlockMatcher {
  readonly #a: LumaImage
  readonly #b: LumaImage
  #left = 0
  #top = 0
  #right = 0
  #bottom = 0
  #predictedX = 0
  #predictedY = 0
  #penalty = 0
  #cost = Infinity
  x = 0
  y = 0

  constructor(a: LumaImage, b: LumaImage) {
    this.#a = a
    this.#b = b
  }

  /** The motion most like the predicted one wins among those that fit alike. */
  start(column: number, row: number, predictedX: number, predictedY: number) {
    this.#left = column * BLOCK_SIZE
    this.#top = row * BLOCK_SIZE
    // Blocks at the right and bottom edge may be cut off. The penalty below counts the pixels they
    // really have, so it keeps its proportion to the difference.
    this.#right = Math.min(this.#a.width, this.#left + BLOCK_SIZE)
    this.#bottom = Math.min(this.#a.height, this.#top + BLOCK_SIZE)
    this.#penalty = MOTION_PENALTY * (this.#right - this.#left) * (this.#bottom - this.#top)
    this.#predictedX = predictedX
    this.#predictedY = predictedY
    this.#cost = Infinity
    this.x = 0
    this.y = 0
  }

  /** Whether this motion fits better than the best so far, which it then replaces. */
  test(x: number, y: number): boolean {
    // The penalty alone can already rule a motion out, which saves reading the pixels. Otherwise
    // the difference gets only what is left of the best cost as its limit.
    const penalty = this.#penalty * (Math.abs(x - this.#predictedX) + Math.abs(y - this.#predictedY))
    if (penalty >= this.#cost) return false
    const cost = penalty + this.#difference(x, y, this.#cost - penalty)
    // Equal cost loses, so among equals the motion tested first stays.
    if (cost >= this.#cost) return false
    this.#cost = cost
    this.x = x
    this.y = y
    return true
  }

  searchAround() {
    // The centre is taken once, because `test` overwrites `x` and `y` whenever it finds something
    // better.
    const { x, y } = this
    for (let dy = -SEARCH_RADIUS; dy <= SEARCH_RADIUS; dy++) {
      for (let dx = -SEARCH_RADIUS; dx <= SEARCH_RADIUS; dx++) this.test(x + dx, y + dy)
    }
  }

  refine() {
    for (let pass = 0; pass < MAX_REFINEMENTS; pass++) {
      // The centre stays put within a pass and moves to the best neighbour for the next one.
      const { x, y } = this
      let isBetter = false
      for (let dy = -1; dy <= 1; dy++) {
        for (let dx = -1; dx <= 1; dx++) if ((dx !== 0 || dy !== 0) && this.test(x + dx, y + dy)) isBetter = true
      }
      if (!isBetter) return
    }
  }

  /** Stops after a row once the limit is reached. */
  #difference(x: number, y: number, limit: number): number {
    const { data, width, alpha } = this.#a
    const { data: other, width: otherWidth, height: otherHeight, alpha: otherAlpha } = this.#b
    let sum = 0
    for (let row = this.#top; row < this.#bottom; row++) {
      const from = row * width
      // Rows and columns beyond the other image count as its edge, so a block may move partly out
      // of the picture.
      const to = Math.min(otherHeight - 1, Math.max(0, row + y)) * otherWidth
      for (let column = this.#left; column < this.#right; column++) {
        const at = to + Math.min(otherWidth - 1, Math.max(0, column + x))
        sum += Math.abs(data[from + column]! - other[at]!)
        if (alpha && otherAlpha) sum += Math.abs(alpha[from + column]! - otherAlpha[at]!)
      }
      // A partial sum is enough here: it has reached the limit, and further rows can't lower it.
      if (sum >= limit) return sum
    }
    return sum
  }
}

/** `guide` is the motion found in images of half the size. */
function matchBlocks(a: LumaImage, b: LumaImage, guide: FlowGrid | null): FlowGrid {
  const grid = createFlowGrid(Math.ceil(a.width / BLOCK_SIZE), Math.ceil(a.height / BLOCK_SIZE))
  const { width, height, vx, vy } = grid
  const matcher = new BlockMatcher(a, b)
  const testKnown = (from: FlowGrid, cell: number, scale: number) =>
    matcher.test(Math.round(from.vx[cell]! * scale), Math.round(from.vy[cell]! * scale))

  for (let row = 0, cell = 0; row < height; row++) {
    for (let column = 0; column < width; column++, cell++) {
      const guideCell = guide ? clampedCell(guide, column >> 1, row >> 1) : -1
      // Without a guide the prediction is the cell to the left, or the one above in the first
      // column. The very first cell has neither: index -1 reads as undefined and becomes 0.
      const before = column > 0 ? cell - 1 : row > 0 ? cell - width : -1
      // A motion of 3 pixels in the half-sized images is one of 6 here. Two columns and two rows
      // share one guide cell, hence the shifts by one.
      if (guide) matcher.start(column, row, 2 * guide.vx[guideCell]!, 2 * guide.vy[guideCell]!)
      else matcher.start(column, row, vx[before] ?? 0, vy[before] ?? 0)
      matcher.test(0, 0)
      if (guide) for (const near of cellAndNeighbours(guide, column >> 1, row >> 1)) testKnown(guide, near, 2)
      // Only cells to the left and in the row above are asked, as the others of this grid are not
      // matched yet.
      if (column > 0) testKnown(grid, cell - 1, 1)
      if (row > 0) testKnown(grid, cell - width, 1)
      if (row > 0 && column + 1 < width) testKnown(grid, cell - width + 1, 1)
      // The wide search is needed only at the coarsest level; later levels start from doubled
      // motions.
      if (!guide) matcher.searchAround()
      matcher.refine()
      vx[cell] = matcher.x
      vy[cell] = matcher.y
    }
  }
  return grid
}

function clampedCell({ width, height }: FlowGrid, column: number, row: number): number {
  return Math.min(height - 1, Math.max(0, row)) * width + Math.min(width - 1, Math.max(0, column))
}

function cellAndNeighbours(grid: FlowGrid, column: number, row: number): number[] {
  return [
    clampedCell(grid, column, row),
    clampedCell(grid, column - 1, row),
    clampedCell(grid, column + 1, row),
    clampedCell(grid, column, row - 1),
    clampedCell(grid, column, row + 1),
  ]
}

/** Takes out single cells that moved unlike all around them. */
function medianFilterFlow(grid: FlowGrid): FlowGrid {
  // The result goes into a new grid, so that filtered cells don't influence their neighbours.
  // Horizontal and vertical motion get their medians separately and may come from different cells.
  const { width, height } = grid
  const filtered = createFlowGrid(width, height)
  const around: number[] = []
  const median = (values: Float32Array) => {
    const sorted = around.map((cell) => values[cell]!).sort((a, b) => a - b)
    // Inner cells have five values and take the third. A cell at an edge with four takes the upper
    // of the two in the middle.
    return sorted[sorted.length >> 1]!
  }
  for (let row = 0, cell = 0; row < height; row++) {
    for (let column = 0; column < width; column++, cell++) {
      around.length = 0
      around.push(cell)
      if (column > 0) around.push(cell - 1)
      if (column + 1 < width) around.push(cell + 1)
      if (row > 0) around.push(cell - width)
      if (row + 1 < height) around.push(cell + width)
      filtered.vx[cell] = median(grid.vx)
      filtered.vy[cell] = median(grid.vy)
    }
  }
  return filtered
}

/** From the coarsest level to the finest, each guided by the one before. */
export function matchPyramids(a: readonly LumaImage[], b: readonly LumaImage[]): FlowGrid {
  // Needs at least one level, and in `b` a level for each one of `a`.
  let grid: FlowGrid | null = null
  for (let level = a.length - 1; level >= 0; level--) {
    grid = medianFilterFlow(matchBlocks(a[level]!, b[level]!, grid))
  }
  return grid!
}

/** Motion that the way back doesn't undo counts little. */
export function measureReliability(grid: FlowGrid, opposite: FlowGrid): void {
  const back = { vx: 0, vy: 0, reliability: 0 }
  for (let row = 0, cell = 0; row < grid.height; row++) {
    for (let column = 0; column < grid.width; column++, cell++) {
      const vx = grid.vx[cell]!
      const vy = grid.vy[cell]!
      const x = column * BLOCK_SIZE + BLOCK_CENTER
      // Looks up the way back where the block's centre arrived, not where it started.
      sampleFlowGrid(opposite, x + vx, row * BLOCK_SIZE + BLOCK_CENTER + vy, back)
      // Perfectly opposite motions add up to zero and give 1. A gap of 2 pixels gives 1 / (1 + 4 /
      // 4) = 0.5, one of 6 pixels 0.1.
      grid.reliability[cell] = 1 / (1 + ((vx + back.vx) ** 2 + (vy + back.vy) ** 2) / 4)
    }
  }
}
