import { applyAffine2D } from '../../../document/geometry/affine-2d.ts'
import type { Affine2D } from '../../../document/records/geometry-types.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import type { LayerJob } from '../../content/raster/layer-job.ts'
import { setTextureFilter } from '../../gpu/texture-filter.ts'
import type { Drawing } from '../passes/drawing.ts'
import { texturedDrawing } from '../passes/textured-passes.ts'
import type { ContentRaster, Loadable } from '../raster/raster-types.ts'
import { bufferMatrix, footprintOf, inverseForPass, quadOf } from './buffer-space.ts'
import type { EngineContext } from './engine-context.ts'

const ORIGIN: Vec2 = { x: 0, y: 0 }

/** Notes that the frame can be drawn again when the content is there. */
export function readyRaster<Raster extends object>(engine: EngineContext, raster: Loadable<Raster>): Raster | null {
  if (raster !== 'pending') return raster
  engine.frameIncomplete = true
  return null
}

interface RasterOptions {
  isNearest?: boolean
}

/** A picture of a layer's content, where the layer lies. */
export function contentDrawing(
  engine: EngineContext,
  { state }: LayerJob,
  { texture, width, height, center = ORIGIN }: ContentRaster,
  filter: RasterOptions = {},
): Drawing {
  const toBuffer = bufferMatrix(engine.scope, movedTo(state.matrix, center))
  const region = footprintOf(engine.scope, toBuffer, { center: ORIGIN, width, height })
  setTextureFilter(engine.gl, texture, filter)
  const drawing = texturedDrawing(texture, {
    toLayer: inverseForPass(toBuffer),
    width,
    height,
    region,
    isPremultiplied: true,
  })
  return { ...drawing, quad: quadOf(toBuffer, { width, height }) }
}

/** The same matrix with a point of the layer as its origin. */
function movedTo(matrix: Affine2D, point: Vec2): Affine2D {
  if (point.x === 0 && point.y === 0) return matrix
  const { x, y } = applyAffine2D(matrix, point)
  return [matrix[0], matrix[1], matrix[2], matrix[3], x, y]
}
