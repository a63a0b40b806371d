import { isLayerActiveAt } from '../geometry/draw-rules.ts'
import type { Layer } from '../records/layer-types.ts'
import { mediumOf } from '../records/value-predicates.ts'

/** Whether both were one layer before a cut: the halves keep its name and medium, while copies get names of their own. */
function isPieceOf(other: Layer, layer: Layer): boolean {
  const assetId = mediumOf(layer)?.assetId
  return other.name === layer.name && assetId !== undefined && mediumOf(other)?.assetId === assetId
}

/** A layer and all that was cut from the same one. */
export function piecesOf(layer: Layer, layers: readonly Layer[]): Layer[] {
  return layers.filter((other) => other === layer || isPieceOf(other, layer))
}

/** What is heard at a time by those who follow a layer's sound: they go on with the pieces that were cut from it. */
export function heardPieceOf(layer: Layer, layers: readonly Layer[], t: number): Layer {
  if (isLayerActiveAt(layer, t)) return layer
  return layers.find((other) => isLayerActiveAt(other, t) && isPieceOf(other, layer)) ?? layer
}
