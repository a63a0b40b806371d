import type { KeyframeRef } from '../state/editor-store-types.ts'
import { editorStore } from '../state/editor-store.ts'
import { listPinnedGroupIds } from '../state/properties/pinned-groups.ts'
import { listLayerKeyframeRefs } from '../state/properties/property-access.ts'
import { getSelectionScope, setSelectionScope } from '../state/selection-scope.ts'
import { keyframeKey } from '../state/selection-records.ts'
import { activeComp, effectOwner, graphKeyframes, isWorkingInGraph, selectedLayers } from './command-targets.ts'

function selectKeyframes(refs: readonly KeyframeRef[], isInverse: boolean) {
  const { selectedKeyframes, selectKeyframes: select } = editorStore.getState()
  const selected = new Set(isInverse ? selectedKeyframes.map(keyframeKey) : [])
  select(
    refs.filter((ref) => !selected.has(keyframeKey(ref))),
    false,
    true,
  )
}

/** Of the layers whose keyframes are selected; without any, the inverse is that of the selected layers. */
function selectAllKeyframes(isInverse: boolean): boolean {
  const shown = graphKeyframes()
  if (shown) {
    selectKeyframes(shown, isInverse)
    return true
  }
  const { selectedKeyframes } = editorStore.getState()
  const owners = new Set(selectedKeyframes.map(({ layerId }) => layerId))
  const layers = owners.size
    ? (activeComp()?.layers.filter(({ id }) => owners.has(id)) ?? [])
    : isInverse
      ? selectedLayers()
      : []
  const refs = layers.flatMap(listLayerKeyframeRefs)
  if (refs.length) selectKeyframes(refs, isInverse)
  return refs.length > 0
}

function selectAllEffects(isInverse: boolean): boolean {
  const { selectedEffectIds, selectEffects } = editorStore.getState()
  const owner = effectOwner()
  const ids = owner ? [...listPinnedGroupIds(owner), ...owner.effects.map(({ id }) => id)] : []
  if (ids.length) selectEffects(isInverse ? ids.filter((id) => !selectedEffectIds.includes(id)) : ids)
  return ids.length > 0
}

function selectAllLayers(isInverse: boolean): boolean {
  const { selectedLayerIds, selectLayers } = editorStore.getState()
  const ids = activeComp()?.layers.map(({ id }) => id) ?? []
  selectLayers(isInverse ? ids.filter((id) => !selectedLayerIds.includes(id)) : ids)
  return true
}

/** Without selected layers there are no effects or keyframes to choose from, and layers come first. */
function selectLayersInstead(isInverse: boolean): boolean {
  if (editorStore.getState().selectedLayerIds.length > 0) return false
  setSelectionScope('layers')
  return selectAllLayers(isInverse)
}

/** Everything of the kind that was worked on last, or what isn't selected of it. Answers whether there was any. */
export function selectAll(isInverse: boolean): boolean {
  const { activeTool } = editorStore.getState()
  // The pen selects the points of its path.
  if (activeTool === 'pen' && !isWorkingInGraph()) return false
  switch (getSelectionScope()) {
    case 'keyframes':
      return selectAllKeyframes(isInverse) || selectLayersInstead(isInverse)
    case 'effects':
      return selectAllEffects(isInverse) || selectLayersInstead(isInverse)
    case 'layers':
      return selectAllLayers(isInverse)
    default:
      // These panels select their own.
      return false
  }
}
