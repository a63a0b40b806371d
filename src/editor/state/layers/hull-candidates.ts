import { isMediaSizedLayer } from '../../../document/paths/path-guides.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import { isCameraLayer, isPictureLayer } from '../../../document/records/three-d-switch.ts'
import { isConnectorOrHull } from '../../../document/records/value-predicates.ts'

/** Whether a convex hull can enclose the layer. */
export function canFeedHull(layer: Layer, hullId: string): boolean {
  if (layer.id === hullId || layer.adjustment || isCameraLayer(layer)) return false
  return layer.type === 'shape' || isMediaSizedLayer(layer)
}

/** Whether a connector can run to the layer. */
export function canFeedConnector(layer: Layer, connectorId: string): boolean {
  return layer.id !== connectorId && !isConnectorOrHull(layer) && isPictureLayer(layer)
}

function slotsOf({ props }: Layer, type: 'convexHull' | 'connector'): readonly string[] | null {
  return props.type === type ? (props.shape.layerIds ?? []) : null
}

function freeLayers(
  comp: Composition,
  slots: readonly string[] | null,
  slotIndex: number,
  fits: (layer: Layer) => boolean,
): Layer[] {
  const taken = slots?.filter((_, index) => index !== slotIndex) ?? []
  return slots ? comp.layers.filter((layer) => fits(layer) && !taken.includes(layer.id)) : []
}

/** What may stand in one slot of a hull: nothing that stands in another. */
export function hullCandidates(comp: Composition, hull: Layer, slotIndex: number): Layer[] {
  return freeLayers(comp, slotsOf(hull, 'convexHull'), slotIndex, (layer) => canFeedHull(layer, hull.id))
}

/** The same for the slots of a connector. */
export function connectorSourceCandidates(comp: Composition, connector: Layer, slotIndex: number): Layer[] {
  return freeLayers(comp, slotsOf(connector, 'connector'), slotIndex, (layer) => canFeedConnector(layer, connector.id))
}
