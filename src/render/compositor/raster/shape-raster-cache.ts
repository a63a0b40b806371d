import {
  effectiveStrokePosition,
  exactPathBounds,
  isMiterJoin,
  pathFillRule,
} from '../../../document/paths/path-bounds.ts'
import { countPathVertices } from '../../../document/paths/path-model.ts'
import { maxMiterRatio, strokeBoundsWidth } from '../../../document/paths/stroke-geometry.ts'
import { uploadImageTexture } from '../gpu/texture-uploads.ts'
import { canvasPathOf } from './canvas-paths.ts'
import { context2D, fittingScale, prepareRaster } from './raster-canvas.ts'
import { snapRasterScale } from './raster-scale.ts'
import { RasterStore } from './raster-store.ts'
import type { ContentRaster, ShapeRasterInput, ShapeRasters } from './raster-types.ts'
import { paintShape, strokeContours } from './shape-painting.ts'

/** The pictures of shapes that are drawn from a path, one for each key. */
export class ShapeRasterCache implements ShapeRasters {
  readonly #gl: WebGL2RenderingContext
  readonly #store: RasterStore<ContentRaster>
  readonly #canvas = new OffscreenCanvas(1, 1)
  readonly #scratch = new OffscreenCanvas(1, 1)

  constructor(gl: WebGL2RenderingContext) {
    this.#gl = gl
    this.#store = new RasterStore(gl)
  }

  get(key: string, input: ShapeRasterInput, scale = 1): ContentRaster | null {
    if (countPathVertices(input.path) < 2) return null
    const source = { input, scale: snapRasterScale(scale) }
    return this.#store.find(key, source) ?? this.#paint(key, source)
  }

  #paint(key: string, source: { input: ShapeRasterInput; scale: number }): ContentRaster | null {
    const { input } = source
    const { path, strokeWidth, cap, join } = input
    const bounds = exactPathBounds(path)
    if (!bounds) return null
    const { minX, minY, maxX, maxY } = bounds
    const contours = strokeContours(path, fittingScale(source.scale, maxX - minX, maxY - minY))
    const miter = isMiterJoin(cap, join)
      ? Math.max(1, ...contours.map(({ points, closed }) => maxMiterRatio(points, closed)))
      : 1
    const position = effectiveStrokePosition(path, input.strokePosition)
    const margin = Math.ceil((strokeBoundsWidth(strokeWidth, position) / 2) * miter) + 2
    const width = Math.max(2, Math.ceil(maxX - minX) + 2 * margin)
    const height = Math.max(2, Math.ceil(maxY - minY) + 2 * margin)

    const canvas = context2D(this.#canvas)
    prepareRaster(canvas, width, height, fittingScale(source.scale, width, height))
    canvas.translate(margin - minX, margin - minY)
    const outline = {
      path: canvasPathOf(path),
      fillRule: pathFillRule(path),
      contours,
      bounds: { x: minX, y: minY, w: Math.max(1e-4, maxX - minX), h: Math.max(1e-4, maxY - minY) },
      position,
    }
    paintShape(canvas, context2D(this.#scratch), outline, input)

    const bytes = this.#canvas.width * this.#canvas.height * 4
    return this.#store.replace(key, source, bytes, (texture) => {
      uploadImageTexture(this.#gl, texture, this.#canvas)
      const center = { x: minX - margin + width / 2, y: minY - margin + height / 2 }
      return { texture, width, height, center }
    })
  }

  evict(key: string): void {
    this.#store.evict(key)
  }

  clear(): void {
    this.#store.clear()
  }
}
