import { fastFlowVelocity, prepareFastFlowPairRgba } from '../../../base/optical-flow/fast-flow.ts'
import type { FlowGrid } from '../../../base/optical-flow/flow-grid.ts'

/** Small copies of a layer at three times, as bytes of red, green, blue and alpha. */
interface MotionPictures {
  width: number
  height: number
  left: Uint8Array
  current: Uint8Array
  right: Uint8Array
}

interface MotionField {
  width: number
  height: number
  /** Four numbers for every second pixel: the motion as parts of the picture's width and height, and two zeros. */
  vectors: Float32Array<ArrayBuffer>
}

/** Of 255: less counts as transparent. */
const LEAST_ALPHA = 2
/** In pixels: slower parts leave no trail. */
const LEAST_SPEED = 0.25

/** Where each part of a layer moves. What it sweeps over while the shutter is open moves along, `blurFrames` long. */
export function buildTemporalVectors(pictures: MotionPictures, fraction: number, blurFrames: number): MotionField {
  const { width, height, left, right } = pictures
  const motion = prepareFastFlowPairRgba(left, right, width, height, Math.max(width, height))
  const grid = fastFlowVelocity(motion, fraction)
  const vectors = new Float32Array(grid.width * grid.height * 4)
  const alphas = alphasOf(pictures, grid)
  for (let cell = 0; cell < alphas.length; cell++) {
    vectors[cell * 4] = grid.vx[cell]! / width
    vectors[cell * 4 + 1] = grid.vy[cell]! / height
  }
  const trails = new TrailPainter(grid, alphas, vectors)
  for (let cell = 0; cell < alphas.length; cell++) trails.paint(cell, blurFrames)
  return { width: grid.width, height: grid.height, vectors }
}

function alphasOf({ width, height, current }: MotionPictures, grid: FlowGrid): Uint8Array {
  const alphas = new Uint8Array(grid.width * grid.height)
  for (let row = 0, cell = 0; row < grid.height; row++) {
    const y = Math.min(height - 1, 2 * row)
    for (let column = 0; column < grid.width; column++, cell++) {
      alphas[cell] = current[(y * width + Math.min(width - 1, 2 * column)) * 4 + 3]!
    }
  }
  return alphas
}

/** Gives the transparent cells on the way of a covered one its motion; the fastest wins. */
class TrailPainter {
  readonly #grid: FlowGrid
  readonly #alphas: Uint8Array
  readonly #vectors: Float32Array
  /** Of the motion that each cell has been given. */
  readonly #speeds: Float32Array

  constructor(grid: FlowGrid, alphas: Uint8Array, vectors: Float32Array) {
    this.#grid = grid
    this.#alphas = alphas
    this.#vectors = vectors
    this.#speeds = Float32Array.from(alphas, (_, cell) => Math.hypot(grid.vx[cell]!, grid.vy[cell]!))
  }

  paint(cell: number, blurFrames: number) {
    const { width, vx, vy } = this.#grid
    const speed = Math.hypot(vx[cell]!, vy[cell]!)
    if (this.#alphas[cell]! < LEAST_ALPHA || speed < LEAST_SPEED) return
    const column = cell % width
    const row = Math.floor(cell / width)
    const steps = Math.max(2, Math.min(64, Math.ceil(speed * blurFrames)))
    for (let step = 0; step <= steps; step++) {
      // Cells are two pixels wide.
      const along = ((step / steps - 0.5) * blurFrames) / 2
      this.#mark(Math.round(column + vx[cell]! * along), Math.round(row + vy[cell]! * along), cell, speed)
    }
  }

  #mark(column: number, row: number, source: number, speed: number) {
    const { width, height } = this.#grid
    for (let y = Math.max(0, row - 1); y <= Math.min(height - 1, row + 1); y++) {
      for (let x = Math.max(0, column - 1); x <= Math.min(width - 1, column + 1); x++) {
        const cell = y * width + x
        if (this.#alphas[cell]! >= LEAST_ALPHA || this.#speeds[cell]! >= speed) continue
        this.#speeds[cell] = speed
        this.#vectors.copyWithin(cell * 4, source * 4, source * 4 + 2)
      }
    }
  }
}
