import { isCameraLayer } from '../../../document/geometry/three-d-switch.ts'
import { isMediaSizedLayer } from '../../../document/paths/path-guides.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import type { Layer } from '../../../document/records/layer-types.ts'

/** Whether a convex hull can enclose the layer. */
export function canFeedHull(layer: Layer, hullId: string): boolean {
  if (layer.id === hullId || layer.adjustment || isCameraLayer(layer)) return false
  return layer.type === 'shape' || isMediaSizedLayer(layer)
}

function slotsOf({ props }: Layer): readonly string[] | null {
  return props.type === 'convexHull' ? (props.shape.layerIds ?? []) : null
}

/** What may stand in one slot of a hull: nothing that stands in another. */
export function hullCandidates(comp: Composition, hull: Layer, slotIndex: number): Layer[] {
  const slots = slotsOf(hull)
  const taken = slots?.filter((_, index) => index !== slotIndex) ?? []
  return slots ? comp.layers.filter((layer) => canFeedHull(layer, hull.id) && !taken.includes(layer.id)) : []
}

/** Whether a hull whose slots are all filled could take another layer. */
export function hasHullCandidates(comp: Composition, hull: Layer): boolean {
  const slots = slotsOf(hull)
  return slots !== null && slots.every(Boolean) && hullCandidates(comp, hull, slots.length).length > 0
}
