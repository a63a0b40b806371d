import { isLayerActiveAt } from '../geometry/draw-rules.ts'
import type { Layer } from '../records/layer-types.ts'
import { mediumOf } from '../records/value-predicates.ts'

/** Whether both were one layer before a cut, and still have its medium. */
function isPieceOf(other: Layer, layer: Layer): boolean {
  const isCutOff = layer.cutGroup !== undefined && other.cutGroup === layer.cutGroup
  return isCutOff && mediumOf(other)?.assetId === mediumOf(layer)?.assetId
}

/** A layer and all that was cut from the same one. */
export function piecesOf(layer: Layer, layers: readonly Layer[]): Layer[] {
  return layers.filter((other) => other === layer || isPieceOf(other, layer))
}

/** What those who follow a layer find at a time: they go on with the pieces that were cut from it. */
export function activePieceOf(layer: Layer, layers: readonly Layer[], t: number): Layer {
  if (layer.cutGroup === undefined || isLayerActiveAt(layer, t)) return layer
  return layers.find((other) => isLayerActiveAt(other, t) && isPieceOf(other, layer)) ?? layer
}
