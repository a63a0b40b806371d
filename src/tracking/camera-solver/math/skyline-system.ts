import { runStepsSync } from '../../../base/cooperative-tasks.ts'
import { factorSkylineRows } from '../../../render/content/puppet/skyline-cholesky.ts'

/** Symmetric equations whose rows are kept only from their first entry that isn't zero up to the diagonal. */
export class SkylineSystem {
  /** The entry of a row and a column is `values[offsets[row] + column]`. */
  readonly offsets: Int32Array
  readonly values: Float64Array
  readonly rightSide: Float64Array
  readonly #firstColumns: Int32Array
  readonly #rowStarts: Int32Array

  constructor(firstColumns: Int32Array) {
    const rowStarts = new Int32Array(firstColumns.length + 1)
    firstColumns.forEach((first, row) => (rowStarts[row + 1] = rowStarts[row]! + row - first + 1))
    this.#firstColumns = firstColumns
    this.#rowStarts = rowStarts
    this.offsets = firstColumns.map((first, row) => rowStarts[row]! - first)
    this.values = new Float64Array(rowStarts.at(-1)!)
    this.rightSide = new Float64Array(firstColumns.length)
  }

  /** Replaces the right side by the solution and spoils the values. False when they aren't positive definite. */
  choleskySolve(): boolean {
    const { offsets, values, rightSide: x } = this
    const first = this.#firstColumns
    if (!runStepsSync(factorSkylineRows(first, this.#rowStarts, values))) return false
    for (let row = 0; row < x.length; row++) {
      const at = offsets[row]!
      for (let column = first[row]!; column < row; column++) x[row]! -= values[at + column]! * x[column]!
      x[row]! /= values[at + row]!
    }
    for (let row = x.length - 1; row >= 0; row--) {
      const at = offsets[row]!
      x[row]! /= values[at + row]!
      for (let column = first[row]!; column < row; column++) x[column]! -= values[at + column]! * x[row]!
    }
    return x.every(Number.isFinite)
  }
}
