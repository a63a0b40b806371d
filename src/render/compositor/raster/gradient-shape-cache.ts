import type { Bounds } from '../../../document/geometry/bounds.ts'
import { shapeOutline } from '../../../document/layers/shape-outlines.ts'
import { isMiterJoin } from '../../../document/paths/path-bounds.ts'
import { OutlineRasters } from './outline-rasters.ts'
import type { ContentRaster, PixelGrid, GradientShapes, GradientShapeSpec } from './raster-types.ts'

/** The pictures of primitive shapes and solids that need a painter. */
export class GradientShapeCache implements GradientShapes {
  readonly #rasters: OutlineRasters

  constructor(gl: WebGL2RenderingContext) {
    this.#rasters = new OutlineRasters(gl)
  }

  get(key: string, spec: GradientShapeSpec, grid?: PixelGrid, seen?: Bounds): ContentRaster | null {
    const { w, h, cap, join, strokePosition: position = 'center' } = spec
    const describe = () => ({
      path: shapeOutline({ ...spec, size: { x: w, y: h } })!,
      bounds: { minX: -w / 2, minY: -h / 2, maxX: w / 2, maxY: h / 2 },
      position,
      fillRule: 'nonzero' as const,
      isMitered: isMiterJoin(cap, join),
    })
    return this.#rasters.get(key, spec, grid, describe, seen)
  }

  evict(key: string): void {
    this.#rasters.evict(key)
  }

  clear(): void {
    this.#rasters.clear()
  }
}
