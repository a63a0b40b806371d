import { shapeOutline } from '../../../document/paths/shape-outlines.ts'
import { maxMiterRatio, strokeBoundsWidth } from '../../../document/paths/stroke-geometry.ts'
import { uploadImageTexture } from '../gpu/texture-uploads.ts'
import { canvasPathOf } from './canvas-paths.ts'
import { context2D, fittingScale, prepareRaster } from './raster-canvas.ts'
import { snapRasterScale } from './raster-scale.ts'
import { RasterStore } from './raster-store.ts'
import type { ContentRaster, GradientShapes, GradientShapeSpec } from './raster-types.ts'
import { paintShape, strokeContours } from './shape-painting.ts'

/** The pictures of primitive shapes and solids that need a painter, one for each key. */
export class GradientShapeCache implements GradientShapes {
  readonly #gl: WebGL2RenderingContext
  readonly #store: RasterStore<ContentRaster>
  readonly #canvas = new OffscreenCanvas(1, 1)
  readonly #scratch = new OffscreenCanvas(1, 1)

  constructor(gl: WebGL2RenderingContext) {
    this.#gl = gl
    this.#store = new RasterStore(gl)
  }

  get(key: string, spec: GradientShapeSpec, scale = 1): ContentRaster {
    const source = { spec, scale: snapRasterScale(scale) }
    return this.#store.find(key, source) ?? this.#paint(key, source)
  }

  #paint(key: string, source: { spec: GradientShapeSpec; scale: number }): ContentRaster {
    const { spec } = source
    const { w, h, strokeWidth, strokePosition: position = 'center', cap, join } = spec
    const path = shapeOutline({ ...spec, size: { x: w, y: h } })!
    const contours = strokeContours(path, fittingScale(source.scale, w, h))
    const isMitered = join ? join === 'miter' : cap !== undefined && cap !== 'round'
    const miter = isMitered ? maxMiterRatio(contours[0]!.points, true) : 1
    const margin = Math.ceil((strokeBoundsWidth(strokeWidth, position) / 2) * miter) + 2
    const width = Math.max(2, Math.ceil(w) + 2 * margin)
    const height = Math.max(2, Math.ceil(h) + 2 * margin)

    const canvas = context2D(this.#canvas)
    prepareRaster(canvas, width, height, fittingScale(source.scale, width, height))
    canvas.translate(width / 2, height / 2)
    const outline = {
      path: canvasPathOf(path),
      fillRule: 'nonzero' as const,
      contours,
      bounds: { x: -w / 2, y: -h / 2, w: Math.max(1e-4, w), h: Math.max(1e-4, h) },
      position,
    }
    paintShape(canvas, context2D(this.#scratch), outline, spec)

    const bytes = this.#canvas.width * this.#canvas.height * 4
    return this.#store.replace(key, source, bytes, (texture) => {
      uploadImageTexture(this.#gl, texture, this.#canvas)
      return { texture, width, height }
    })
  }

  evict(key: string): void {
    this.#store.evict(key)
  }

  clear(): void {
    this.#store.clear()
  }
}
