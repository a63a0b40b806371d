import { applyAffine2D } from '../../../document/geometry/affine-2d.ts'
import { boundsOfPoints, rectOfBounds } from '../../../document/geometry/bounds.ts'
import { flattenPathToPolylines } from '../../../document/paths/flatten.ts'
import { pathFillRule } from '../../../document/paths/path-bounds.ts'
import type { Affine2D } from '../../../document/records/geometry-types.ts'
import type { PathValue, Vec2 } from '../../../document/records/value-types.ts'
import { touchedPixels } from '../../gpu/pixel-rect.ts'
import type { Canvas2D } from './canvas-paths.ts'

// Canvases round the heights of edges to quarters of a pixel, so that what moves slowly goes in steps. Here each pixel
// is as opaque as much of it lies within the path.

/** Of curves, in pixels. */
const TOLERANCE = 0.02
const WHITE = 0xffffff
/** Pixels that are filled at a time, in memory that is used again for the next ones. */
const BAND_PIXELS = 2 ** 16

/** Replaces what the canvas holds round a path by its inside in white. */
export function fillExactly(canvas: Canvas2D, path: PathValue, pathToCanvas: Affine2D, opacity = 1): void {
  const lines = flattenPathToPolylines(path, inPathUnits(TOLERANCE, pathToCanvas))
  const outlines = lines.map(({ points }) => points)
  fillOutlinesExactly(canvas, outlines, pathToCanvas, { isEvenOdd: pathFillRule(path) === 'evenodd', opacity })
}

/** So many pixels of the canvas in units of the path. */
export function inPathUnits(pixels: number, [a, b, c, d]: Affine2D): number {
  return pixels / Math.max(1e-6, Math.hypot(a, b), Math.hypot(c, d))
}

/** The same for closed outlines of straight lines. */
export function fillOutlinesExactly(
  canvas: Canvas2D,
  lines: readonly (readonly Vec2[])[],
  linesToCanvas: Affine2D,
  { isEvenOdd = false, opacity = 1 } = {},
): void {
  const outlines = lines.map((points) => points.map((point) => applyAffine2D(linesToCanvas, point)))
  const { width, height } = canvas.canvas
  const all = outlines.flat()
  const box = all.length > 0 && touchedPixels(rectOfBounds(boundsOfPoints(all)), width, height)
  if (!box) return
  const rows = Math.min(box.h, Math.ceil(BAND_PIXELS / box.w))
  const winding = new WindingSums(box.w, rows)
  const band = new ImageData(box.w, rows)
  const pixels = new Uint32Array(band.data.buffer)
  for (let top = box.y; top < box.y + box.h; top += rows) {
    for (const points of outlines) {
      let before = points.at(-1)!
      for (const point of points) {
        winding.addEdge(before.x - box.x, before.y - top, point.x - box.x, point.y - top)
        before = point
      }
    }
    winding.take(pixels, isEvenOdd, 255 * opacity)
    canvas.putImageData(band, box.x, top, 0, 0, box.w, box.y + box.h - top)
  }
}

/** For each pixel, by how much the path winds more often round it than round the one to its left. */
class WindingSums {
  readonly #width: number
  readonly #height: number
  readonly #steps: Float32Array

  constructor(width: number, height: number) {
    this.#width = width
    this.#height = height
    this.#steps = new Float32Array((width + 2) * height)
  }

  addEdge(x0: number, y0: number, x1: number, y1: number): void {
    if (!Number.isFinite(x0 + y0 + x1 + y1) || y0 === y1) return
    if (y0 > y1) this.#addDown(x1, y1, x0, y0, -1)
    else this.#addDown(x0, y0, x1, y1, 1)
  }

  #addDown(x0: number, y0: number, x1: number, y1: number, sign: number): void {
    const slope = (x1 - x0) / (y1 - y0)
    const [top, bottom] = [Math.max(0, y0), Math.min(this.#height, y1)]
    let y = top
    while (y < bottom) {
      const row = Math.floor(y)
      const next = Math.min(row + 1, bottom)
      this.#addInRow(row, x0 + (y - y0) * slope, x0 + (next - y0) * slope, sign * (next - y))
      y = next
    }
  }

  /** An edge within a row of pixels; all to its right lies on its other side. */
  #addInRow(row: number, from: number, to: number, rise: number): void {
    const [left, right] = from < to ? [from, to] : [to, from]
    const width = this.#width
    const first = row * (width + 2)
    const steps = this.#steps
    if (right <= 0) steps[first]! += rise
    if (right <= 0 || left >= width) return
    const run = right - left
    const inside = Math.max(0, left)
    // What lies to the left of the picture counts for all of the row.
    if (left < 0) steps[first]! += (rise * -left) / run
    let at = inside
    do {
      const column = Math.floor(at)
      const next = Math.min(column + 1, right)
      const share = run > 1e-9 ? (rise * (next - at)) / run : rise
      const covered = column + 1 - (at + next) / 2
      steps[first + column]! += share * covered
      steps[first + column + 1]! += share * (1 - covered)
      at = next
    } while (at < right && at < width)
  }

  /** Begins anew with what is added afterwards. */
  take(pixels: Uint32Array, isEvenOdd: boolean, opaque: number): void {
    const width = this.#width
    const steps = this.#steps
    for (let row = 0; row < this.#height; row++) {
      const first = row * (width + 2)
      const end = (row + 1) * width
      let turns = 0
      let color = WHITE
      for (let pixel = row * width, at = first; pixel < end; pixel++, at++) {
        const step = steps[at]!
        // Most pixels are like the one to their left.
        if (step !== 0) {
          turns += step
          const times = Math.abs(turns)
          const covered = isEvenOdd ? 1 - Math.abs(1 - (times % 2)) : Math.min(1, times)
          color = (Math.round(covered * opaque) << 24) | WHITE
        }
        pixels[pixel] = color
      }
    }
    steps.fill(0)
  }
}
