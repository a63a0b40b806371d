import type { Steps } from '../../../base/cooperative-tasks.ts'

/** A sparse symmetric matrix. Row i has the columns `cols` from `rowStart[i]` on, without its diagonal. */
interface SparseMatrix {
  diag: Float64Array
  rowStart: Int32Array
  cols: Int32Array
  values: Float64Array
}

/** L of L·Lᵀ, with its rows in an order that keeps them short: each begins at its first entry that isn't zero. */
export interface SkylineFactor {
  /** Which row of the matrix stands at each place. */
  order: Int32Array
  first: Int32Array
  rowStart: Int32Array
  values: Float64Array
  /** For both right-hand sides of a solution. */
  scratchX: Float64Array
  scratchY: Float64Array
}

const MAX_ENTRIES = 6_000_000
/** Multiplications between two steps. */
const STEP_WORK = 1_000_000

/** Null when the factor would be too large or the matrix isn't positive definite. */
export function* factorSkylineCholesky(matrix: SparseMatrix): Steps<SkylineFactor | null> {
  const { diag, rowStart: starts, cols, values: entries } = matrix
  const count = diag.length
  const order = reverseCuthillMcKee(matrix)
  const place = new Int32Array(count)
  order.forEach((row, k) => (place[row] = k))
  const first = new Int32Array(count)
  const rowStart = new Int32Array(count + 1)
  for (let k = 0; k < count; k++) {
    const row = order[k]!
    let least = k
    for (let e = starts[row]!; e < starts[row + 1]!; e++) least = Math.min(least, place[cols[e]!]!)
    first[k] = least
    rowStart[k + 1] = rowStart[k]! + k - least + 1
    if (rowStart[k + 1]! > MAX_ENTRIES) return null
  }
  const values = new Float64Array(rowStart[count]!)
  for (let k = 0; k < count; k++) {
    const row = order[k]!
    const offset = rowStart[k]! - first[k]!
    values[offset + k] = diag[row]!
    for (let e = starts[row]!; e < starts[row + 1]!; e++) {
      const column = place[cols[e]!]!
      if (column < k) values[offset + column]! += entries[e]!
    }
  }
  const isDefinite = yield* factorSkylineRows(first, rowStart, values)
  const scratch = () => new Float64Array(count)
  return isDefinite ? { order, first, rowStart, values, scratchX: scratch(), scratchY: scratch() } : null
}

/** Turns the lower triangle in `values` into its factor. False when the matrix is not positive definite. */
export function* factorSkylineRows(first: Int32Array, rowStart: Int32Array, values: Float64Array): Steps<boolean> {
  let work = 0
  for (let k = 0; k < first.length; k++) {
    const firstK = first[k]!
    const rowK = rowStart[k]! - firstK
    for (let j = firstK; j <= k; j++) {
      const rowJ = rowStart[j]! - first[j]!
      let sum = values[rowK + j]!
      for (let t = Math.max(firstK, first[j]!); t < j; t++) sum -= values[rowK + t]! * values[rowJ + t]!
      if (j < k) values[rowK + j] = sum / values[rowJ + j]!
      else if (sum > 0) values[rowK + j] = Math.sqrt(sum)
      else return false
    }
    work += ((k - firstK) * (k - firstK)) / 2
    if (work > STEP_WORK) {
      work = 0
      yield
    }
  }
  return true
}

/** Solves for two right-hand sides at once; all vectors are in the matrix's own order. */
export function solveSkylineCholesky(
  { order, first, rowStart, values, scratchX, scratchY }: SkylineFactor,
  bx: Float64Array,
  by: Float64Array,
  outX: Float64Array,
  outY: Float64Array,
): void {
  const count = order.length
  for (let k = 0; k < count; k++) {
    const row = rowStart[k]! - first[k]!
    let x = bx[order[k]!]!
    let y = by[order[k]!]!
    for (let t = first[k]!; t < k; t++) {
      const value = values[row + t]!
      x -= value * scratchX[t]!
      y -= value * scratchY[t]!
    }
    scratchX[k] = x / values[row + k]!
    scratchY[k] = y / values[row + k]!
  }
  for (let k = count - 1; k >= 0; k--) {
    const row = rowStart[k]! - first[k]!
    const x = scratchX[k]! / values[row + k]!
    const y = scratchY[k]! / values[row + k]!
    for (let t = first[k]!; t < k; t++) {
      const value = values[row + t]!
      scratchX[t]! -= value * x
      scratchY[t]! -= value * y
    }
    outX[order[k]!] = x
    outY[order[k]!] = y
  }
}

/** Neighbours come close to each other, group by group, so that rows of a mesh are short. */
function reverseCuthillMcKee({ diag, rowStart, cols }: SparseMatrix): Int32Array {
  const count = diag.length
  const degree = (row: number) => rowStart[row + 1]! - rowStart[row]!
  const order = new Int32Array(count)
  const isPlaced = new Uint8Array(count)
  let placed = 0
  for (let row = 0; row < count; row++) {
    if (isPlaced[row]) continue
    const start = farthestRow(row, rowStart, cols, isPlaced, degree)
    isPlaced[start] = 1
    order[placed++] = start
    for (let at = placed - 1; at < placed; at++) {
      const from = placed
      const taken = order[at]!
      for (let e = rowStart[taken]!; e < rowStart[taken + 1]!; e++) {
        if (isPlaced[cols[e]!]) continue
        isPlaced[cols[e]!] = 1
        order[placed++] = cols[e]!
      }
      order.subarray(from, placed).sort((a, b) => degree(a) - degree(b) || a - b)
    }
  }
  return order.reverse()
}

/** Of the rows with the most steps between them and the given one, that with the fewest neighbours. */
function farthestRow(
  row: number,
  rowStart: Int32Array,
  cols: Int32Array,
  isPlaced: Uint8Array,
  degree: (row: number) => number,
): number {
  const isSeen = isPlaced.slice()
  isSeen[row] = 1
  let level = [row]
  for (;;) {
    const next: number[] = []
    for (const taken of level) {
      for (let e = rowStart[taken]!; e < rowStart[taken + 1]!; e++) {
        if (isSeen[cols[e]!]) continue
        isSeen[cols[e]!] = 1
        next.push(cols[e]!)
      }
    }
    if (next.length === 0) return level.reduce((best, other) => (degree(other) < degree(best) ? other : best))
    level = next
  }
}
