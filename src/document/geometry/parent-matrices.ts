import type { Composition } from '../records/document-types.ts'
import { defaultTransform } from '../records/layer-factory.ts'
import type { Layer } from '../records/layer-types.ts'
import type { Affine2D, Mat4 } from './geometry-types.ts'
import { composeLayerMatrix2D, layerWorldMatrix } from './layer-matrices.ts'

const UNMOVED = defaultTransform({ x: 0, y: 0 })

/** From a layer's own transform to the composition, as its parents are at the time; null without a parent. */
export function parentMatrix2D(comp: Composition, layer: Layer, time: number): Affine2D | null {
  if (!layer.parentId) return null
  return composeLayerMatrix2D(comp, { ...layer, transform: UNMOVED }, time, new Set([layer.id]), true)
}

/** The same in space. */
export function parentWorldMatrixOrNull(comp: Composition, layer: Layer, time: number): Mat4 | null {
  if (!layer.parentId) return null
  return layerWorldMatrix(comp, { ...layer, transform: UNMOVED }, time, new Set([layer.id]), true)
}
