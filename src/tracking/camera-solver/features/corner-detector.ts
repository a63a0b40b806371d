/*
 * Finds well-spread corners in a luma image. Gradient products go into summed-area tables, from
 * which the corner strength around a pixel takes a few lookups whatever the box size. Local maxima
 * of that strength are sorted, weak ones are dropped, and the rest are accepted greedily as long
 * as they keep their distance. The tables and responses are reused by each detection, so one
 * detector handles one image at a time and only its own size.
 */
import type { Point2 } from '../math/three-space.ts'
import type { LumaImage } from './image-pyramid.ts'

/** Half the side of the box over which gradients are summed. */
const WINDOW = 2
/** Corners weaker than this share of the strongest are noise. */
const QUALITY = 0.001

interface CornerOptions {
  maxFeatures: number
  minDistance: number
  border: number
  isFree?: (x: number, y: number) => boolean
}

/** Shi-Tomasi corners in pictures of one size. */
export class CornerDetector {
  readonly #width: number
  readonly #height: number
  /** Summed-area tables of gx², gx·gy and gy², interleaved. */
  readonly #sums: Float64Array
  readonly #responses: Float32Array

  constructor(width: number, height: number) {
    this.#width = width
    this.#height = height
    // The extra first row and column stay zero, so that sums starting at the picture's edge need
    // no special case.
    this.#sums = new Float64Array(3 * (width + 1) * (height + 1))
    this.#responses = new Float32Array(width * height)
  }

  /** Pixel centres, strongest first. */
  detect(image: LumaImage, options: CornerOptions): Point2[] {
    const margin = Math.min(options.border, this.#width >> 2, this.#height >> 2)
    this.#sumGradients(image)
    // Peaks are compared with all eight neighbours, so responses are needed one pixel further out.
    // A margin of at least 3 keeps the 5 × 5 boxes inside the table.
    this.#measureResponses(margin - 1)
    const responses = this.#responses
    // Equal responses are ordered by position, which makes the result repeatable.
    const peaks = this.#findPeaks(margin, options.isFree).sort((a, b) => responses[b]! - responses[a]! || a - b)
    // With no peaks the callback never runs, so the missing `peaks[0]` does no harm.
    const strong = peaks.filter((peak) => responses[peak]! >= QUALITY * responses[peaks[0]!]!)
    return this.#spreadOut(strong, options)
  }

  #sumGradients({ width, height, data }: LumaImage): void {
    const sums = this.#sums
    const stride = 3 * (width + 1)
    for (let y = 0; y < height; y++) {
      const [row, above, below] = [y * width, Math.max(0, y - 1) * width, Math.min(height - 1, y + 1) * width]
      let [xx, xy, yy] = [0, 0, 0]
      for (let x = 0, at = (y + 1) * stride + 3; x < width; x++, at += 3) {
        // Central difference; at the edge the pixel itself stands in for the missing neighbour.
        const gx = 0.5 * (data[row + Math.min(width - 1, x + 1)]! - data[row + Math.max(0, x - 1)]!)
        const gy = 0.5 * (data[below + x]! - data[above + x]!)
        // The running sum of this row plus the table entry above gives the sum of the whole
        // rectangle up to here.
        sums[at] = sums[at - stride]! + (xx += gx * gx)
        sums[at + 1] = sums[at + 1 - stride]! + (xy += gx * gy)
        sums[at + 2] = sums[at + 2 - stride]! + (yy += gy * gy)
      }
    }
  }

  #measureResponses(margin: number): void {
    const [width, height, sums] = [this.#width, this.#height, this.#sums]
    const stride = 3 * (width + 1)
    const boxSide = 2 * WINDOW + 1
    const box = (at: number) =>
      sums[at]! - sums[at + 3 * boxSide]! - sums[at + boxSide * stride]! + sums[at + boxSide * (stride + 3)]!
    for (let y = margin; y < height - margin; y++) {
      for (let x = margin; x < width - margin; x++) {
        // Table entry of the box's top left corner. The box covers x - 2 to x + 2 and y - 2 to y +
        // 2.
        const at = (y - WINDOW) * stride + 3 * (x - WINDOW)
        this.#responses[y * width + x] = smallerEigenvalue(box(at), box(at + 1), box(at + 2))
      }
    }
  }

  /** Of two equal neighbours, the one that comes first in the picture is the peak. */
  #findPeaks(margin: number, isFree: CornerOptions['isFree']): number[] {
    const [width, responses] = [this.#width, this.#responses]
    const peaks: number[] = []
    for (let y = margin; y < this.#height - margin; y++) {
      for (let x = margin; x < width - margin; x++) {
        const at = y * width + x
        const value = responses[at]!
        // The small threshold keeps flat areas out, where the table differences leave only
        // rounding noise.
        let isPeak = value > 1e-9 && value > responses[at - 1]! && value >= responses[at + 1]!
        for (let side = -1; isPeak && side <= 1; side++) {
          isPeak = value > responses[at - width + side]! && value >= responses[at + width + side]!
        }
        if (isPeak && (!isFree || isFree(x + 0.5, y + 0.5))) peaks.push(at)
      }
    }
    return peaks
  }

  #spreadOut(peaks: readonly number[], { maxFeatures, minDistance }: CornerOptions): Point2[] {
    // The two spare columns stay empty, so a step left or right from an outer cell can't land in a
    // used cell of another row.
    const columns = Math.ceil(this.#width / minDistance) + 2
    const cells = new Map<number, Point2[]>()
    // Cells are `minDistance` wide, so any corner that is too near lies in the same cell or one of
    // its eight neighbours.
    const around = [-columns, 0, columns].flatMap((row) => [row - 1, row, row + 1])
    const corners: Point2[] = []
    for (const peak of peaks) {
      if (corners.length >= maxFeatures) break
      const [x, y] = [(peak % this.#width) + 0.5, Math.floor(peak / this.#width) + 0.5]
      const cell = Math.floor(y / minDistance) * columns + Math.floor(x / minDistance)
      const isNear = (other: Point2) => (other[0] - x) ** 2 + (other[1] - y) ** 2 < minDistance ** 2
      // Peaks come strongest first, so of two close ones the stronger stays.
      if (around.some((step) => cells.get(cell + step)?.some(isNear))) continue
      cells.set(cell, [...(cells.get(cell) ?? []), [x, y]])
      corners.push([x, y])
    }
    return corners
  }
}

/** Of the symmetric matrix [a b; b c]. */
export function smallerEigenvalue(a: number, b: number, c: number): number {
  // An edge has gradients in one direction only: a = 4, b = c = 0 gives 2 - 2 = 0. A corner with a
  // = c = 4, b = 0 gives 4.
  return (a + c) / 2 - Math.sqrt(((a - c) * (a - c)) / 4 + b * b)
}
