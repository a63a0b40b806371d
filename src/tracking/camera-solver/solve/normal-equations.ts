/*
 * Builds and solves the damped least-squares equations for a step of cameras, an optional shared
 * focal length and points. The constructor lays out the sparse storage once; `linearize` then
 * fills it from the current cameras and points, `solveCameras` damps a copy and solves it for the
 * cameras, and `movePoints` derives the point changes from that answer. They must run in that
 * order, though `solveCameras` can be repeated with another damping after one `linearize`. Slopes
 * and small products pass through module-level scratch arrays, which the next measurement or
 * product overwrites.
 */
import { SkylineSystem } from '../math/skyline-system.ts'
import type { AdjustOptions, Bundle, Camera } from './bundle.ts'

/** How an observation's x (first) and y (second) change with 3 turns, 3 moves of the camera, and the log focal. */
const slopesX = new Float64Array(7)
const slopesY = new Float64Array(7)
const FOCAL = 6

/**
 * The equations of one Gauss-Newton step of a bundle. The points, which far outnumber the cameras, are eliminated
 * through their 3 × 3 blocks (the Schur complement), so only the cameras' system is ever factored.
 */
export class NormalEquations {
  /** The first parameter of each camera, or -1 for a fixed one. */
  readonly cameraColumns: Int32Array
  /** The last parameter, or -1. */
  readonly focalColumn: number
  readonly #bundle: Bundle
  readonly #options: AdjustOptions
  readonly #cameraWidth: number
  /**
   * Holds the undamped sums from `linearize`. It stays untouched by solving, so that another
   * damping can start from it.
   */
  readonly #cameraSystem: SkylineSystem
  /**
   * The working copy: damped, reduced by the points, then overwritten by the solution, which
   * `movePoints` reads from its right side.
   */
  readonly #reduced: SkylineSystem
  /** For each point: xx, xy, xz, yy, yz and zz of its block, then its right side. */
  readonly #pointBlocks: Float64Array
  /** The same six of the damped block's inverse. */
  readonly #pointInverses: Float64Array
  /** A coupling ties a point to one camera parameter with three numbers. Those of a point ascend by parameter. */
  readonly #couplingStarts: Int32Array
  readonly #couplingColumns: Int32Array
  readonly #couplings: Float64Array

  constructor(bundle: Bundle, options: AdjustOptions) {
    const { pointStarts, cameraOf } = bundle
    const width = options.hasFixedCenters ? 3 : 6
    let size = 0
    this.#bundle = bundle
    this.#options = options
    this.#cameraWidth = width
    // Free cameras get consecutive blocks. With a width of 6, the flags true, false, false give
    // -1, 0, 6 and a size of 12; a free focal length then takes column 12.
    this.cameraColumns = Int32Array.from(options.fixedCameras, (isFixed) => (isFixed ? -1 : (size += width) - width))
    this.focalColumn = options.hasFreeFocal ? size++ : -1

    const freePoints = options.hasFixedPoints ? 0 : pointStarts.length - 1
    const starts = new Int32Array(freePoints + 1)
    // An upper bound: fixed cameras add no couplings, so the tail can stay unused. Without free
    // points it is empty.
    const columns = new Int32Array(freePoints && width * cameraOf.length + freePoints)
    // At first a camera's row reaches back to the start of its own block: with a width of 6, row 8
    // starts at column 6. The focal row starts at 0 because it couples with all cameras.
    const firstColumns = new Int32Array(size).map((_, row) => (row === this.focalColumn ? 0 : row - (row % width)))
    for (let point = 0, end = 0; point < freePoints; point++) {
      for (let seen = pointStarts[point]!; seen < pointStarts[point + 1]!; seen++) {
        const column = this.cameraColumns[cameraOf[seen]!]!
        for (let k = 0; column >= 0 && k < width; k++) {
          columns[end++] = column + k
          // Eliminating a point ties together the cameras that see it, so their rows must reach
          // back to the point's lowest column. That is its first entry, as observations ascend by
          // camera.
          firstColumns[column + k] = Math.min(firstColumns[column + k]!, columns[starts[point]!]!)
        }
      }
      // The focal column is the highest, so adding it last keeps the point's columns ascending.
      if (options.hasFreeFocal) columns[end++] = this.focalColumn
      starts[point + 1] = end
    }
    this.#couplingStarts = starts
    this.#couplingColumns = columns
    this.#couplings = new Float64Array(3 * starts[freePoints]!)
    this.#pointBlocks = new Float64Array(9 * freePoints)
    this.#pointInverses = new Float64Array(6 * freePoints)
    this.#cameraSystem = new SkylineSystem(firstColumns)
    // Both systems share one profile, which lets `solveCameras` copy the values straight across.
    this.#reduced = new SkylineSystem(firstColumns)
  }

  linearize(cameras: readonly Camera[], points: Float64Array): void {
    const { pointStarts, cameraOf, u, v } = this.#bundle
    const { huber, hasFixedPoints } = this.#options
    for (const sums of [this.#cameraSystem.values, this.#cameraSystem.rightSide, this.#pointBlocks, this.#couplings]) {
      sums.fill(0)
    }
    for (let point = 0, coupling = 0; point < pointStarts.length - 1; point++) {
      for (let seen = pointStarts[point]!; seen < pointStarts[point + 1]!; seen++) {
        const column = this.cameraColumns[cameraOf[seen]!]!
        // A fixed camera has no columns of its own, but its observations still shape the points
        // and the focal length.
        const width = column < 0 ? 0 : this.#cameraWidth
        if (measureSlopes(cameras[cameraOf[seen]!]!, points, 3 * point)) {
          // The slope by the log focal is the projected place itself.
          const errorX = slopesX[FOCAL]! - u[seen]!
          const errorY = slopesY[FOCAL]! - v[seen]!
          // Beyond the limit the weight falls with the distance: with a `huber` of 2, an error of
          // 10 pixels weighs 0.2.
          const weight = Math.min(1, huber / Math.sqrt(errorX * errorX + errorY * errorY))
          this.#addToCamera(column, width, weight, errorX, errorY)
          if (!hasFixedPoints) this.#addToPoint(point, coupling, width, weight, errorX, errorY)
        }
        // Advances even when the point is behind the camera, or later couplings would no longer
        // match the columns laid out in the constructor. The skipped slots stay zero.
        coupling += width
      }
      if (this.focalColumn >= 0) coupling++
    }
  }

  #addToCamera(column: number, width: number, weight: number, errorX: number, errorY: number): void {
    const { offsets, values, rightSide } = this.#cameraSystem
    for (let i = 0; i < width; i++) {
      const x = weight * slopesX[i]!
      const y = weight * slopesY[i]!
      const at = offsets[column + i]! + column
      // The matrix is symmetric, so only the lower triangle is stored.
      for (let j = 0; j <= i; j++) values[at + j]! += x * slopesX[j]! + y * slopesY[j]!
      rightSide[column + i]! -= x * errorX + y * errorY
    }
    const row = this.focalColumn
    if (row < 0) return
    const x = weight * slopesX[FOCAL]!
    const y = weight * slopesY[FOCAL]!
    for (let j = 0; j < width; j++) values[offsets[row]! + column + j]! += x * slopesX[j]! + y * slopesY[j]!
    values[offsets[row]! + row]! += x * slopesX[FOCAL]! + y * slopesY[FOCAL]!
    rightSide[row]! -= x * errorX + y * errorY
  }

  #addToPoint(point: number, coupling: number, width: number, weight: number, errorX: number, errorY: number): void {
    const blocks = this.#pointBlocks
    const couplings = this.#couplings
    // The point's last slot belongs to the focal length, but only when that is free; otherwise the
    // index goes unused.
    const focalCoupling = this.#couplingStarts[point + 1]! - 1
    for (let axis = 0, at = 9 * point; axis < 3; axis++) {
      // Moving the point is moving the camera the other way.
      const x = -weight * slopesX[3 + axis]!
      const y = -weight * slopesY[3 + axis]!
      // `x` and `y` are already negated, so subtracting adds a positive square to the diagonal.
      // `at` runs through xx, xy, xz, then yy, yz, then zz.
      for (let other = 3 + axis; other < 6; other++) blocks[at++]! -= x * slopesX[other]! + y * slopesY[other]!
      blocks[9 * point + 6 + axis]! -= x * errorX + y * errorY
      // Camera slots belong to one observation and are assigned. The focal slot below is shared by
      // the point's observations and has to be summed.
      for (let k = 0; k < width; k++) couplings[3 * (coupling + k) + axis] = x * slopesX[k]! + y * slopesY[k]!
      if (this.focalColumn >= 0) couplings[3 * focalCoupling + axis]! += x * slopesX[FOCAL]! + y * slopesY[FOCAL]!
    }
  }

  /** The change of every camera parameter, which holds until the next call; null when there is none. */
  solveCameras(damping: number): Float64Array | null {
    const { offsets, values, rightSide } = this.#reduced
    values.set(this.#cameraSystem.values)
    rightSide.set(this.#cameraSystem.rightSide)
    const meanDiagonal = offsets.reduce((sum, at, row) => sum + values[at + row]!, 0) / offsets.length
    // Gives a parameter that hardly affects the errors some damping too. With a mean diagonal of
    // 1000 the floor is 0.001.
    const floor = 1e-6 * Math.max(1e-12, meanDiagonal)
    offsets.forEach((at, row) => (values[at + row]! += damping * Math.max(values[at + row]!, floor)))
    // With fixed points there is nothing to eliminate, and the cameras' system is solved as it
    // stands.
    for (let point = 0; point < this.#couplingStarts.length - 1; point++) {
      this.#invertPoint(point, damping)
      this.#eliminatePoint(point)
    }
    return this.#reduced.choleskySolve() ? rightSide : null
  }

  /** A singular block gets zeros, which hold its point in place. */
  #invertPoint(point: number, damping: number): void {
    const blocks = this.#pointBlocks
    const inverses = this.#pointInverses
    const at = 9 * point
    const floor = 1e-6 * Math.max(1e-12, (blocks[at]! + blocks[at + 3]! + blocks[at + 5]!) / 3)
    // Only the diagonal is damped; the inverses are kept because `movePoints` needs the same
    // damped blocks.
    const xx = damped(blocks[at]!, damping, floor)
    const yy = damped(blocks[at + 3]!, damping, floor)
    const zz = damped(blocks[at + 5]!, damping, floor)
    const xy = blocks[at + 1]!
    const xz = blocks[at + 2]!
    const yz = blocks[at + 4]!
    const determinant = xx * (yy * zz - yz * yz) + xy * (xz * yz - xy * zz) + xz * (xy * yz - xz * yy)
    // The comparison also fails for NaN, so such a block is zeroed as well.
    const scale = determinant > 1e-300 ? 1 / determinant : 0
    // The cofactors divided by the determinant. The inverse is symmetric too, so six numbers hold
    // it.
    inverses[6 * point] = scale * (yy * zz - yz * yz)
    inverses[6 * point + 1] = scale * (xz * yz - xy * zz)
    inverses[6 * point + 2] = scale * (xy * yz - xz * yy)
    inverses[6 * point + 3] = scale * (xx * zz - xz * xz)
    inverses[6 * point + 4] = scale * (xy * xz - xx * yz)
    inverses[6 * point + 5] = scale * (xx * yy - xy * xy)
  }

  /**
   * Subtracts from the cameras' system what the point would absorb: coupling times inverse block
   * times coupling, and the same with the point's right side.
   */
  #eliminatePoint(point: number): void {
    const { offsets, values, rightSide } = this.#reduced
    const blocks = this.#pointBlocks
    const columns = this.#couplingColumns
    const couplings = this.#couplings
    const start = this.#couplingStarts[point]!
    for (let i = start; i < this.#couplingStarts[point + 1]!; i++) {
      multiplySymmetric(this.#pointInverses, 6 * point, couplings[3 * i]!, couplings[3 * i + 1]!, couplings[3 * i + 2]!)
      const x = product[0]!
      const y = product[1]!
      const z = product[2]!
      const row = offsets[columns[i]!]!
      rightSide[columns[i]!]! -= x * blocks[9 * point + 6]! + y * blocks[9 * point + 7]! + z * blocks[9 * point + 8]!
      // Ascending columns make `j <= i` stay within the stored lower triangle.
      for (let j = start, at = 3 * start; j <= i; j++, at += 3) {
        values[row + columns[j]!]! -= x * couplings[at]! + y * couplings[at + 1]! + z * couplings[at + 2]!
      }
    }
  }

  /** Moves the points as the last answer of `solveCameras` asks. */
  movePoints(points: Float64Array): void {
    // This array holds the camera changes only after `solveCameras` has returned an answer; after
    // null it must not be used.
    const step = this.#reduced.rightSide
    const blocks = this.#pointBlocks
    const couplings = this.#couplings
    for (let point = 0; point < this.#couplingStarts.length - 1; point++) {
      // Back-substitution: the point's right side, less what the camera changes already account
      // for, times the inverse block. A zeroed inverse gives no move.
      let x = blocks[9 * point + 6]!
      let y = blocks[9 * point + 7]!
      let z = blocks[9 * point + 8]!
      for (let i = this.#couplingStarts[point]!; i < this.#couplingStarts[point + 1]!; i++) {
        const change = step[this.#couplingColumns[i]!]!
        x -= change * couplings[3 * i]!
        y -= change * couplings[3 * i + 1]!
        z -= change * couplings[3 * i + 2]!
      }
      multiplySymmetric(this.#pointInverses, 6 * point, x, y, z)
      for (let axis = 0; axis < 3; axis++) points[3 * point + axis]! += product[axis]!
    }
  }
}

function damped(diagonal: number, damping: number, floor: number): number {
  // The last term keeps even a zero diagonal positive when there is no damping. A diagonal of 50
  // with a damping of 0.1 becomes about 55.
  return diagonal + damping * Math.max(diagonal, floor) + 1e-12
}

/**
 * Overwritten by each `multiplySymmetric`, so callers read it before the next call.
 */
const product = new Float64Array(3)

function multiplySymmetric(m: Float64Array, at: number, x: number, y: number, z: number): void {
  product[0] = m[at]! * x + m[at + 1]! * y + m[at + 2]! * z
  product[1] = m[at + 1]! * x + m[at + 3]! * y + m[at + 4]! * z
  product[2] = m[at + 2]! * x + m[at + 4]! * y + m[at + 5]! * z
}

/** Fills `slopesX` and `slopesY`. False for a point behind the camera. */
function measureSlopes({ rotation: r, center, focal }: Camera, points: Float64Array, at: number): boolean {
  const dx = points[at]! - center[0]
  const dy = points[at + 1]! - center[1]
  const dz = points[at + 2]! - center[2]
  const depth = r[6] * dx + r[7] * dy + r[8] * dz
  // Written as a negation so that a NaN depth is refused too. The slopes then still hold the
  // previous observation's values, and the caller has to skip them.
  if (!(depth > 1e-9)) return false
  const x = (r[0] * dx + r[1] * dy + r[2] * dz) / depth
  const y = (r[3] * dx + r[4] * dy + r[5] * dz) / depth
  // The turns are small rotations about the camera's own axes, applied after `rotation`. In the
  // middle of the frame, where x and y are 0, a turn about the first axis shifts the image by
  // `-focal` per radian in y and not at all in x.
  slopesX[0] = -focal * x * y
  slopesX[1] = focal * (1 + x * x)
  slopesX[2] = -focal * y
  slopesY[0] = -focal * (1 + y * y)
  slopesY[1] = focal * x * y
  slopesY[2] = focal * x
  for (let axis = 0; axis < 3; axis++) {
    // Moves are along the world's axes. The first term comes from the change in depth, the second
    // from the shift sideways; twice the depth halves the slope.
    slopesX[3 + axis] = (focal / depth) * (x * r[6 + axis]! - r[axis]!)
    slopesY[3 + axis] = (focal / depth) * (y * r[6 + axis]! - r[3 + axis]!)
  }
  slopesX[FOCAL] = focal * x
  slopesY[FOCAL] = focal * y
  return true
}
