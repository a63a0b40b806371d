import { SCALE_PATH, scaleLinkKey } from '../scale-links.ts'
import { getState, setState } from '../store-state.ts'

interface RowExpansionActions {
  /** Shows or hides a layer's properties, and those of the whole selection with it. */
  toggleExpanded: (layerId: string) => void
  /** Expands the layers to the given properties; hides them again when they show just these. */
  revealProperties: (layerIds: readonly string[], paths: readonly string[]) => void
  /** Expands the layers to all that is animated; hides it again. */
  revealAnimated: (layerIds: readonly string[]) => void
  collapseLayers: (layerIds: readonly string[]) => void
  toggleScaleLink: (layerId: string, path?: string) => void
}

/** `paths` is the filter of the expanded layers; without one they show everything. */
function setExpanded(layerIds: readonly string[], isExpanded: boolean, paths?: readonly string[]) {
  setState((draft) => {
    for (const id of layerIds) {
      const index = draft.expandedLayerIds.indexOf(id)
      if (isExpanded && index < 0) draft.expandedLayerIds.push(id)
      if (!isExpanded && index >= 0) draft.expandedLayerIds.splice(index, 1)
      if (isExpanded && paths) draft.revealFilters[id] = [...paths]
      else if (Object.hasOwn(draft.revealFilters, id)) delete draft.revealFilters[id]
    }
  })
}

function reveal(layerIds: readonly string[], paths?: readonly string[]) {
  const { expandedLayerIds, revealFilters } = getState()
  const wanted = paths?.join('|') ?? ''
  const isShown = layerIds.every(
    (id) => expandedLayerIds.includes(id) && (revealFilters[id]?.join('|') ?? '') === wanted,
  )
  setExpanded(layerIds, !isShown, paths)
}

export const rowExpansionActions: RowExpansionActions = {
  toggleExpanded(layerId) {
    const { selectedLayerIds, expandedLayerIds } = getState()
    const targets = selectedLayerIds.includes(layerId) ? selectedLayerIds : [layerId]
    setExpanded(targets, !expandedLayerIds.includes(layerId))
  },
  revealProperties: (layerIds, paths) => reveal(layerIds, paths),
  revealAnimated: (layerIds) => reveal(layerIds),
  collapseLayers: (layerIds) => setExpanded(layerIds, false),
  toggleScaleLink(layerId, path = SCALE_PATH) {
    const key = scaleLinkKey(layerId, path)
    const { scaleUnlinkedIds } = getState()
    const isUnlinked = scaleUnlinkedIds.includes(key)
    setState({
      scaleUnlinkedIds: isUnlinked ? scaleUnlinkedIds.filter((other) => other !== key) : [...scaleUnlinkedIds, key],
    })
  },
}
