import type { Bounds } from '../../../document/geometry/bounds.ts'
import {
  effectiveStrokePosition,
  exactPathBounds,
  isMiterJoin,
  pathFillRule,
} from '../../../document/paths/path-bounds.ts'
import { countPathVertices } from '../../../document/paths/path-model.ts'
import { OutlineRasters } from './outline-rasters.ts'
import type { ContentRaster, PixelGrid, ShapeRasterInput, ShapeRasters } from './raster-types.ts'

/** The pictures of shapes that are drawn from a path. */
export class ShapeRasterCache implements ShapeRasters {
  readonly #rasters: OutlineRasters

  constructor(gl: WebGL2RenderingContext) {
    this.#rasters = new OutlineRasters(gl)
  }

  get(key: string, input: ShapeRasterInput, grid?: PixelGrid, seen?: Bounds): ContentRaster | null {
    const { path, cap, join, strokePosition } = input
    if (countPathVertices(path) < 2) return null
    const describe = () => {
      const bounds = input.gradientBounds ?? exactPathBounds(path)
      const position = effectiveStrokePosition(path, strokePosition)
      return bounds && { path, bounds, position, fillRule: pathFillRule(path), isMitered: isMiterJoin(cap, join) }
    }
    return this.#rasters.get(key, input, grid, describe, seen)
  }

  evict(key: string): void {
    this.#rasters.evict(key)
  }

  clear(): void {
    this.#rasters.clear()
  }
}
