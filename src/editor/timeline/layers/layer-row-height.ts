import type { Layer } from '../../../document/records/layer-types.ts'
import type { EditorStoreState } from '../../state/editor-store-types.ts'
import { producesAudio } from './layer-facts.ts'
import { listLayerProperties } from './layer-property-list.ts'

/** A layer's own line, with the border below it. */
export const LAYER_LINE_HEIGHT = 27
const PROPERTY_ROW_HEIGHT = 24

/** In pixels, as the layer is drawn first: with the settings of all its modifiers when it is expanded. */
export function layerRowHeight(state: EditorStoreState, layer: Layer): number {
  if (!state.expandedLayerIds.includes(layer.id)) return LAYER_LINE_HEIGHT
  const list = listLayerProperties(layer, producesAudio(layer, state.project.assets), state.revealFilters[layer.id])
  const count = list.reduce((sum, { settings }) => sum + 1 + settings.length, 0)
  return LAYER_LINE_HEIGHT + count * PROPERTY_ROW_HEIGHT
}
