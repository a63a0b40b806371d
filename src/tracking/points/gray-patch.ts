import type { Vec2 } from '../../document/records/value-types.ts'

/** Whole pixels of the source. */
export interface PixelBox {
  x: number
  y: number
  width: number
  height: number
}

/** Brightness from 0 to 255, row by row. */
export interface GrayPatch extends PixelBox {
  data: Float64Array
}

export function boxAround(center: Vec2, width: number, height: number): PixelBox {
  return { x: Math.round(center.x - width / 2), y: Math.round(center.y - height / 2), width, height }
}

export function grayPatchOf(box: PixelBox, rgba: Uint8ClampedArray): GrayPatch {
  const data = new Float64Array(box.width * box.height)
  for (let i = 0; i < data.length; i++) {
    data[i] = 0.299 * rgba[4 * i]! + 0.587 * rgba[4 * i + 1]! + 0.114 * rgba[4 * i + 2]!
  }
  return { ...box, data }
}

/** A copy of the square whose corner is at (left, top) of the patch. */
export function squareOf(patch: GrayPatch, left: number, top: number, side: number): Float64Array {
  const square = new Float64Array(side * side)
  for (let row = 0; row < side; row++) {
    const start = (top + row) * patch.width + left
    square.set(patch.data.subarray(start, start + side), row * side)
  }
  return square
}

/** Answers the sum over any square of a picture, given by its corner, in four reads. */
export function summedAreaTable(values: Float64Array, width: number, height: number) {
  const stride = width + 1
  const table = new Float64Array(stride * (height + 1))
  for (let y = 0; y < height; y++) {
    let rowSum = 0
    for (let x = 0; x < width; x++) {
      rowSum += values[y * width + x]!
      table[(y + 1) * stride + x + 1] = table[y * stride + x + 1]! + rowSum
    }
  }
  return function boxSum(left: number, top: number, side: number): number {
    const above = top * stride + left
    const below = above + side * stride
    return table[below + side]! - table[below]! - table[above + side]! + table[above]!
  }
}

/** Where the parabola through three values one pixel apart peaks, from the middle one: -0.5 to 0.5. */
export function parabolicPeakOffset(before: number, middle: number, after: number): number {
  const curvature = before - 2 * middle + after
  if (!(Math.abs(curvature) > 1e-9)) return 0
  return Math.min(0.5, Math.max(-0.5, (0.5 * (before - after)) / curvature))
}
