import type { Steps } from '../../../base/cooperative-tasks.ts'
import { FIRST_DIFFUSION_DITHER_TYPE } from '../../effects/shaders/screening-shaders.ts'

/**
 * Shares of the error by type: those of the cells that follow in the same row, then of the cells below, from two before
 * to two after, in each of the next rows. What a row sums up to beyond the divisor's rest is lost on purpose.
 */
interface Kernel {
  divisor: number
  next: readonly number[]
  below: readonly (readonly number[])[]
}

const ERROR_DIFFUSION_KERNELS: readonly Kernel[] = [
  { divisor: 16, next: [7], below: [[0, 3, 5, 1, 0]] },
  {
    divisor: 8,
    next: [1, 1],
    below: [
      [0, 1, 1, 1, 0],
      [0, 0, 1, 0, 0],
    ],
  },
  {
    divisor: 48,
    next: [7, 5],
    below: [
      [3, 5, 7, 5, 3],
      [1, 3, 5, 3, 1],
    ],
  },
  {
    divisor: 42,
    next: [8, 4],
    below: [
      [2, 4, 8, 4, 2],
      [1, 2, 4, 2, 1],
    ],
  },
  { divisor: 32, next: [8, 4], below: [[2, 4, 8, 4, 2]] },
  {
    divisor: 32,
    next: [5, 3],
    below: [
      [2, 4, 5, 4, 2],
      [0, 2, 3, 2, 0],
    ],
  },
  { divisor: 16, next: [4, 3], below: [[1, 2, 3, 2, 1]] },
  { divisor: 4, next: [2], below: [[0, 1, 1, 0, 0]] },
]

interface DitherGrid {
  /** RGBA with straight alpha, row by row. Dithered in place; alpha stays. */
  bytes: Uint8Array
  width: number
  height: number
  /** The number of the first row in the layer. Even rows run forwards, odd ones back. */
  firstRow: number
}

interface DitherSettings {
  type: number
  /** Values of each channel. */
  levels: number
  isMonochrome: boolean
}

interface Share {
  /** Cells along the way, and rows further on. */
  ahead: number
  down: number
  weight: number
}

function sharesOf(type: number): Share[] {
  const index = Math.min(
    ERROR_DIFFUSION_KERNELS.length - 1,
    Math.max(0, Math.round(type) - FIRST_DIFFUSION_DITHER_TYPE),
  )
  const { divisor, next, below } = ERROR_DIFFUSION_KERNELS[index]!
  const shares = next.map((weight, k) => ({ ahead: k + 1, down: 0, weight }))
  below.forEach((row, r) => row.forEach((weight, k) => shares.push({ ahead: k - 2, down: r + 1, weight })))
  return shares.filter(({ weight }) => weight > 0).map((share) => ({ ...share, weight: share.weight / divisor }))
}

const CELLS_A_STEP = 65536
/** Cells on both sides that take errors without being shown. */
const MARGIN = 2
/** Less can't be seen, and has no colour. */
const INVISIBLE_ALPHA = 0.003 * 255

/** Reduces a picture to few levels, and passes what each cell loses on to those that follow. */
export function* diffuseDitherGrid(grid: DitherGrid, { type, levels, isMonochrome }: DitherSettings): Steps<void> {
  const { bytes, width, height, firstRow } = grid
  const shares = sharesOf(type)
  const steps = Math.max(2, levels) - 1
  const channels = isMonochrome ? 1 : 3
  // Errors of the current row and the two after it.
  let errors = [0, 1, 2].map(() => new Float32Array((width + 2 * MARGIN) * channels))
  const rowsAStep = Math.max(1, Math.floor(CELLS_A_STEP / width))
  for (let row = 0; row < height; row++) {
    if (row % rowsAStep === 0) yield row / height
    const direction = (firstRow + row) % 2 === 0 ? 1 : -1
    const targets = shares.map(({ ahead, down, weight }) => ({ offset: ahead * direction * channels, down, weight }))
    const ownErrors = errors[0]!
    for (let k = 0; k < width; k++) {
      const column = direction === 1 ? k : width - 1 - k
      const at = (row * width + column) * 4
      // Errors end there: however much lies round a layer, its pattern is the same.
      if (bytes[at + 3]! <= INVISIBLE_ALPHA) {
        bytes.fill(0, at, at + 3)
        continue
      }
      const place = (column + MARGIN) * channels
      for (let channel = 0; channel < channels; channel++) {
        const own = (isMonochrome ? lumaAt(bytes, at) : bytes[at + channel]!) / 255
        const value = Math.min(1, Math.max(0, own + ownErrors[place + channel]!))
        const level = Math.floor(value * steps + 0.5) / steps
        const byte = Math.round(level * 255)
        if (isMonochrome) bytes.fill(byte, at, at + 3)
        else bytes[at + channel] = byte
        const error = value - level
        if (error === 0) continue
        for (const { offset, down, weight } of targets) errors[down]![place + channel + offset]! += error * weight
      }
    }
    errors = [errors[1]!, errors[2]!, ownErrors.fill(0)]
  }
}

function lumaAt(bytes: Uint8Array, at: number): number {
  return 0.299 * bytes[at]! + 0.587 * bytes[at + 1]! + 0.114 * bytes[at + 2]!
}
