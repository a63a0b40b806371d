import type { Composition } from '../records/document-types.ts'
import type { Affine2D, Mat4 } from '../records/geometry-types.ts'
import type { Layer } from '../records/layer-types.ts'
import { parentLayerMatrix2D, parentWorldMatrixOf } from './layer-placement.ts'

/** From a layer's own transform to the composition, as its parents are at the time; null without a parent. */
export function parentMatrix2D(comp: Composition, layer: Layer, time: number): Affine2D | null {
  return layer.parentId ? parentLayerMatrix2D(comp, layer, time) : null
}

/** The same in space. */
export function parentWorldMatrixOrNull(comp: Composition, layer: Layer, time: number): Mat4 | null {
  return layer.parentId ? parentWorldMatrixOf(comp, layer, time) : null
}
