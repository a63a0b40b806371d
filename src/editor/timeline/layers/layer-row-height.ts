import type { Layer } from '../../../document/records/layer-types.ts'
import type { EditorStoreState } from '../../state/editor-store-types.ts'
import { producesAudio } from './layer-facts.ts'
import { listLayerProperties } from './layer-property-list.ts'

/** A layer's own line, with the border below it. */
export const LAYER_LINE_HEIGHT = 27
export const PROPERTY_ROW_HEIGHT = 24

interface MeasuredRows {
  assets: EditorStoreState['project']['assets']
  filters: EditorStoreState['revealFilters'][string] | undefined
  count: number
}

/** Asked by every row that was never in view, at every change of the store. */
const measured = new WeakMap<Layer, MeasuredRows>()

function countPropertyRows({ project: { assets }, revealFilters }: EditorStoreState, layer: Layer): number {
  const filters = revealFilters[layer.id]
  const known = measured.get(layer)
  if (known?.assets === assets && known.filters === filters) return known.count
  const list = listLayerProperties(layer, producesAudio(layer, assets), filters)
  const count = list.reduce((sum, { settings }) => sum + 1 + settings.length, 0)
  measured.set(layer, { assets, filters, count })
  return count
}

const expandedSets = new WeakMap<readonly string[], ReadonlySet<string>>()

function isExpanded({ expandedLayerIds }: EditorStoreState, layerId: string): boolean {
  let ids = expandedSets.get(expandedLayerIds)
  if (!ids) expandedSets.set(expandedLayerIds, (ids = new Set(expandedLayerIds)))
  return ids.has(layerId)
}

/** In pixels, as the layer is drawn first: with the settings of all its modifiers when it is expanded. */
export function layerRowHeight(state: EditorStoreState, layer: Layer): number {
  return LAYER_LINE_HEIGHT + (isExpanded(state, layer.id) ? countPropertyRows(state, layer) * PROPERTY_ROW_HEIGHT : 0)
}
