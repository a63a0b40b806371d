import type { Project } from '../../../document/records/document-types.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import { beginLayerAt, firstInPoint, lastOutPoint, layerSourceRange } from './source-range.ts'

export type LayerEdge = 'in' | 'out'

/**
 * Moves one end of a layer, as far as its medium reaches; at least a frame stays. The medium keeps its place in the
 * composition.
 */
export function trimLayerEdge(layer: Layer, project: Project, edge: LayerEdge, target: number, frame: number): void {
  const range = layerSourceRange(layer, project)
  if (edge === 'out') {
    layer.outPoint = Math.max(
      layer.inPoint + frame,
      Math.min(target, range ? lastOutPoint(layer, range, frame) : Infinity),
    )
    return
  }
  const earliest = range ? firstInPoint(layer, range, frame) : -Infinity
  const inPoint = Math.min(Math.max(earliest, target), layer.outPoint - frame)
  if (inPoint !== layer.inPoint) beginLayerAt(layer, inPoint)
}
