import { applyAffine2D } from '../../../document/geometry/affine-2d.ts'
import { boundsOfPoints, rectOfBounds } from '../../../document/geometry/bounds.ts'
import { flattenPathToPolylines } from '../../../document/paths/flatten.ts'
import { pathFillRule } from '../../../document/paths/path-bounds.ts'
import type { Affine2D } from '../../../document/records/geometry-types.ts'
import type { PathValue } from '../../../document/records/value-types.ts'
import { touchedPixels } from '../../gpu/pixel-rect.ts'
import type { Canvas2D } from './canvas-paths.ts'

// Canvases round the heights of edges to quarters of a pixel, so that what moves slowly goes in steps. Here each pixel
// is as opaque as much of it lies within the path.

/** Of curves, in pixels. */
const TOLERANCE = 0.02
const WHITE = 0xffffff

/** Replaces what the canvas holds round a path by its inside in white. */
export function fillExactly(canvas: Canvas2D, path: PathValue, pathToCanvas: Affine2D, opacity = 1): void {
  const [a, b, c, d] = pathToCanvas
  const scale = Math.max(1e-6, Math.hypot(a, b), Math.hypot(c, d))
  const outlines = flattenPathToPolylines(path, TOLERANCE / scale).map(({ points }) =>
    points.map((point) => applyAffine2D(pathToCanvas, point)),
  )
  const { width, height } = canvas.canvas
  const all = outlines.flat()
  const box = all.length > 0 && touchedPixels(rectOfBounds(boundsOfPoints(all)), width, height)
  if (!box) return
  const winding = new WindingSums(box.w, box.h)
  for (const points of outlines) {
    let before = points.at(-1)!
    for (const point of points) {
      winding.addEdge(before.x - box.x, before.y - box.y, point.x - box.x, point.y - box.y)
      before = point
    }
  }
  const picture = new ImageData(box.w, box.h)
  winding.draw(new Uint32Array(picture.data.buffer), pathFillRule(path) === 'evenodd', 255 * opacity)
  canvas.putImageData(picture, box.x, box.y)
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

  draw(pixels: Uint32Array, isEvenOdd: boolean, opaque: number): void {
    const width = this.#width
    for (let row = 0; row < this.#height; row++) {
      let turns = 0
      for (let column = 0; column < width; column++) {
        turns += this.#steps[row * (width + 2) + column]!
        const times = Math.abs(turns)
        const covered = isEvenOdd ? 1 - Math.abs(1 - (times % 2)) : Math.min(1, times)
        pixels[row * width + column] = (Math.round(covered * opaque) << 24) | WHITE
      }
    }
  }
}
