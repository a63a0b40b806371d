import type { Affine2D } from '../../../document/records/geometry-types.ts'
import { actsAsAdjustmentLayer } from '../../../document/records/value-predicates.ts'
import type { LayerJob, LayerState } from '../../content/raster/layer-job.ts'
import type { EngineContext } from './engine-context.ts'

/** A key for caches that keep one picture a layer, and one for each copy of a nested composition. */
export function rasterKey({ scope }: EngineContext, { layer, spliced }: LayerState): string {
  return `${scope.path}${spliced?.path ?? ''}${layer.id}`
}

/** Flattened to a line or a point. */
export function isDegenerate([a, b, c, d]: Affine2D): boolean {
  return !(Math.abs(a * d - b * c) >= 1e-9)
}

/** The space that effects work in: the layer's own, or the whole composition's for adjustment layers. */
export function effectSpaceMatrix({ state, comp }: LayerJob): Affine2D {
  return actsAsAdjustmentLayer(state.layer) ? [1, 0, 0, 1, comp.width / 2, comp.height / 2] : state.matrix
}
