import type { Triple } from '../../../document/records/tracking-types.ts'
import { mat3Column, mat3FromColumns, mat3Identity, type Matrix3 } from './three-space.ts'
import { vec3Cross, vec3Dot, vec3Length, vec3Normalize } from './three-space.ts'

/** The tangent of the Jacobi rotation that makes `coupling` vanish. */
function jacobiTangent(first: number, second: number, coupling: number): number {
  const ratio = (second - first) / (2 * coupling)
  return ratio === 0 ? 1 : Math.sign(ratio) / (Math.abs(ratio) + Math.sqrt(ratio * ratio + 1))
}

/** Turns two rows or columns, which start at `p` and `q` and have `count` entries `step` apart. */
function turn(m: Float64Array, p: number, q: number, step: number, count: number, tangent: number): void {
  const cos = 1 / Math.sqrt(tangent * tangent + 1)
  const sin = tangent * cos
  for (let at = 0; at < count * step; at += step) {
    const a = m[p + at]!
    const b = m[q + at]!
    m[p + at] = cos * a - sin * b
    m[q + at] = sin * a + cos * b
  }
}

/** Cyclic Jacobi: leaves the eigenvalues on the diagonal of `a` and their vectors in the columns of `vectors`. */
function diagonalize(a: Float64Array, n: number, vectors: Float64Array): void {
  vectors.fill(0)
  for (let k = 0; k < n; k++) vectors[k * n + k] = 1
  for (let sweep = 0, hasTurned = true; hasTurned && sweep < 100; sweep++) {
    hasTurned = false
    for (let p = 0; p < n; p++) {
      for (let q = p + 1; q < n; q++) {
        const [first, second, coupling] = [a[p * n + p]!, a[q * n + q]!, a[p * n + q]!]
        if (!(Math.abs(coupling) > 1e-15 * (Math.abs(first) + Math.abs(second)))) continue
        const tangent = jacobiTangent(first, second, coupling)
        turn(a, p, q, n, n, tangent)
        turn(a, p * n, q * n, 1, n, tangent)
        turn(vectors, p, q, n, n, tangent)
        hasTurned = true
      }
    }
  }
}

/** Of a symmetric matrix, smallest value first. */
export function symmetricEigen(matrix: Matrix3): { values: Triple; vectors: [Triple, Triple, Triple] } {
  const [a, vectors] = [Float64Array.from(matrix), new Float64Array(9)]
  diagonalize(a, 3, vectors)
  const [i, j, k] = [0, 1, 2].sort((p, q) => a[4 * p]! - a[4 * q]!) as Triple
  return {
    values: [a[4 * i]!, a[4 * j]!, a[4 * k]!],
    vectors: [mat3Column(vectors, i), mat3Column(vectors, j), mat3Column(vectors, k)],
  }
}

/** One-sided Jacobi; the values descend. U stays a basis when the matrix has rank two. */
export function svd3(matrix: Matrix3): { u: Matrix3; s: Triple; v: Matrix3 } {
  const [a, v] = [Float64Array.from(matrix), Float64Array.from(mat3Identity())]
  for (let sweep = 0, hasTurned = true; hasTurned && sweep < 60; sweep++) {
    hasTurned = false
    for (let p = 0; p < 3; p++) {
      for (let q = p + 1; q < 3; q++) {
        const [left, right] = [mat3Column(a, p), mat3Column(a, q)]
        const [first, second, coupling] = [vec3Dot(left, left), vec3Dot(right, right), vec3Dot(left, right)]
        if (!(Math.abs(coupling) > 1e-15 * Math.sqrt(first * second))) continue
        const tangent = jacobiTangent(first, second, coupling)
        turn(a, p, q, 3, 3, tangent)
        turn(v, p, q, 3, 3, tangent)
        hasTurned = true
      }
    }
  }
  const size = (column: number) => vec3Length(mat3Column(a, column))
  const unit = (column: number) => vec3Normalize(mat3Column(a, column))
  const [i, j, k] = [0, 1, 2].sort((p, q) => size(q) - size(p)) as Triple
  return {
    u: mat3FromColumns(unit(i), unit(j), size(k) > 1e-12 * size(i) ? unit(k) : vec3Cross(unit(i), unit(j))),
    s: [size(i), size(j), size(k)],
    v: mat3FromColumns(mat3Column(v, i), mat3Column(v, j), mat3Column(v, k)),
  }
}

/** Finds the unit vector that homogeneous equations leave the least error for. Made to be used again and again. */
export class HomogeneousSystem {
  /** Fill it, then call `addRow`. */
  readonly row: Float64Array
  readonly #products: Float64Array
  readonly #vectors: Float64Array
  readonly #solution: Float64Array

  constructor(unknowns: number) {
    this.row = new Float64Array(unknowns)
    this.#solution = new Float64Array(unknowns)
    this.#products = new Float64Array(unknowns * unknowns)
    this.#vectors = new Float64Array(unknowns * unknowns)
  }

  addRow(weight = 1): void {
    const { row } = this
    const products = this.#products
    const n = row.length
    for (let i = 0; i < n; i++) {
      const factor = weight * row[i]!
      for (let j = 0; j < n; j++) products[i * n + j]! += factor * row[j]!
    }
  }

  /** Empties the system. The answer holds until the next call. */
  nullVector(): Float64Array {
    const products = this.#products
    const n = this.row.length
    diagonalize(products, n, this.#vectors)
    let least = 0
    for (let k = 1; k < n; k++) if (products[k * n + k]! < products[least * n + least]!) least = k
    for (let k = 0; k < n; k++) this.#solution[k] = this.#vectors[k * n + least]!
    products.fill(0)
    return this.#solution
  }
}
