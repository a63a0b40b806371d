/*
 * Measures a grid in two passes, down and up the columns first and then along the rows. The column
 * pass leaves in each node the squared distance to the nearest match in its own column, and the
 * row pass turns these squares in place into distances across the whole grid. The rows share one
 * set of buffers, so they are measured one after another.
 */
import type { Steps } from '../../../base/cooperative-tasks.ts'

const NONE = 1e20
const STEP_ROWS = 32

/** For each node of a grid the exact distance, in nodes, to the nearest one with the value. */
export function* distancesTo(flags: Uint8Array, value: number, columns: number, rows: number): Steps<Float32Array> {
  const distances = squaredInColumns(flags, value, columns, rows)
  const envelope = new RowEnvelope(columns)
  for (let row = 0; row < rows; row++) {
    if (row % STEP_ROWS === 0) yield
    envelope.measure(distances.subarray(row * columns, (row + 1) * columns))
  }
  return distances
}

function squaredInColumns(flags: Uint8Array, value: number, columns: number, rows: number): Float32Array {
  const distances = new Float32Array(columns * rows)
  // Infinity plus 1 stays Infinity, so nodes with no match above them need no case of their own.
  const counts = new Float32Array(columns).fill(Infinity)
  for (let node = 0, row = 0; row < rows; row++) {
    for (let column = 0; column < columns; column++, node++) {
      counts[column] = flags[node] === value ? 0 : counts[column]! + 1
      distances[node] = counts[column]!
    }
  }
  counts.fill(Infinity)
  for (let row = rows - 1; row >= 0; row--) {
    for (let column = 0, node = row * columns; column < columns; column++, node++) {
      const below = flags[node] === value ? 0 : counts[column]! + 1
      counts[column] = below
      const nearest = Math.min(below, distances[node]!)
      // Infinity becomes NONE here, which keeps Infinity minus Infinity, and so NaN, out of the
      // row pass.
      distances[node] = Math.min(NONE, nearest * nearest)
    }
  }
  return distances
}

/** The lowest of the parabolas that stand over the columns of one row. */
class RowEnvelope {
  readonly #values: Float64Array
  readonly #peaks: Int32Array
  /** Where each parabola begins to be the lowest. */
  readonly #starts: Float64Array

  constructor(columns: number) {
    this.#values = new Float64Array(columns)
    this.#peaks = new Int32Array(columns)
    this.#starts = new Float64Array(columns + 1)
  }

  /** Replaces the squares within columns by distances in all directions. */
  measure(row: Float32Array): void {
    const values = this.#values
    const peaks = this.#peaks
    const starts = this.#starts
    let count = 0
    // The row is overwritten below while the squares at the peaks are still read, hence the copy.
    values.set(row)
    for (let column = 0; column < row.length; column++) {
      const value = values[column]!
      if (value >= NONE) continue
      let start = -Infinity
      // A peak whose successor takes over no later than it began itself is lowest nowhere and is
      // dropped. With squares 0 at column 0 and 4 at column 4, the second begins at (4 + 16) / 8 =
      // 2.5, so column 3 already belongs to it.
      while (count > 0) {
        const peak = peaks[count - 1]!
        start = (value + column * column - values[peak]! - peak * peak) / (2 * (column - peak))
        if (start > starts[count - 1]!) break
        count--
        start = -Infinity
      }
      peaks[count] = column
      starts[count++] = start
    }
    // Happens only when the whole grid has no match, since one match gives its column a finite
    // square in every row.
    if (count === 0) {
      row.fill(Math.sqrt(NONE))
      return
    }
    // Stops the search below at the last parabola; the extra entry of the array is for this.
    starts[count] = Infinity
    for (let column = 0, at = 0; column < row.length; column++) {
      while (starts[at + 1]! < column) at++
      const peak = peaks[at]!
      row[column] = Math.sqrt((column - peak) * (column - peak) + values[peak]!)
    }
  }
}
