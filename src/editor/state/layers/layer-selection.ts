import type { Composition } from '../../../document/records/document-types.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import { isCameraLayer } from '../../../document/records/three-d-switch.ts'
import { uneditableLayerIds } from '../selection-cleanup.ts'
import { plainRecord } from '../working-copy.ts'

export interface StackEntry {
  layer: Layer
  /** In the composition's list of layers. */
  index: number
}

/**
 * The layers among the given ids whose place and time may change, in the order of the ids: no cameras, none that are
 * locked or muted by others. On a working copy, the layers can be changed.
 */
export function movableLayers(comp: Composition, layerIds: Iterable<string>): StackEntry[] {
  const layers = plainRecord(comp.layers)
  const locked = uneditableLayerIds({ layers })
  return [...new Set(layerIds)].flatMap((id) => {
    const index = locked.has(id) ? -1 : layers.findIndex((layer) => layer.id === id)
    return index < 0 || isCameraLayer(layers[index]!) ? [] : { layer: comp.layers[index]!, index }
  })
}

export type StaggerOrder = 'asc' | 'desc' | 'random'

/**
 * Of a cut layer the later pieces lie above. Those that still do play on in their order, in the places that they share;
 * others were arranged by hand.
 */
function withPiecesAsCut<Entry extends StackEntry>(downwards: readonly Entry[]): Entry[] {
  const places = new Map<string, Entry[]>()
  for (const { cutGroup } of downwards.map(({ layer }) => layer)) {
    if (!cutGroup || places.has(cutGroup)) continue
    const pieces = downwards.filter(({ layer }) => layer.cutGroup === cutGroup)
    const isAsCut = pieces.every(({ layer }, index) => index === 0 || layer.inPoint < pieces[index - 1]!.layer.inPoint)
    places.set(cutGroup, isAsCut ? pieces.reverse() : pieces)
  }
  return downwards.map((entry) => places.get(entry.layer.cutGroup ?? '')?.shift() ?? entry)
}

/** From the top of the stack down, upwards, or shuffled. */
export function staggerOrder<Entry extends StackEntry>(entries: readonly Entry[], order: StaggerOrder): Entry[] {
  const ordered = [...entries].sort((a, b) => a.index - b.index)
  if (order !== 'random') return order === 'desc' ? ordered.reverse() : withPiecesAsCut(ordered)
  for (let last = ordered.length - 1; last > 0; last--) {
    const other = Math.floor(Math.random() * (last + 1))
    ;[ordered[last], ordered[other]] = [ordered[other]!, ordered[last]!]
  }
  return ordered
}
