import { findActiveLayer, getActiveComp } from '../document-lookups.ts'
import type { EditorStoreState, KeyframeRef, PropertyRowRef } from '../editor-store-types.ts'
import { mapColorEditorTarget } from '../properties/matching-properties.ts'
import { keepOnly, leaveMaskEditing, uneditableLayerIds } from '../selection-cleanup.ts'
import { keyframeKey } from '../selection-records.ts'
import { getState, setState } from '../store-state.ts'

/** How ids join a selection; true means "toggle". */
type SelectionMode = 'replace' | 'add' | 'toggle' | boolean

interface SelectionActions {
  selectLayers: (layerIds: readonly string[], mode?: SelectionMode) => void
  selectEffects: (effectIds: readonly string[], mode?: SelectionMode) => void
  /** With `clearsRows`, layers that were selected only through other keyframes or rows leave the selection. */
  selectKeyframes: (refs: readonly KeyframeRef[], toggles?: boolean, clearsRows?: boolean) => void
  clearKeyframeSelection: () => void
  setSelectedPropertyRows: (rows: readonly PropertyRowRef[]) => void
}

function joinSelection(present: readonly string[], ids: readonly string[], mode: SelectionMode): string[] {
  if (mode === 'add') return [...new Set([...present, ...ids])]
  if (mode !== 'toggle' && mode !== true) return [...new Set(ids)]
  let next = [...present]
  for (const id of ids) next = next.includes(id) ? next.filter((other) => other !== id) : [...next, id]
  return next
}

/** A list with the same members is left in place, so that nobody hears of it. */
function sameOr(present: string[], next: string[]): string[] {
  return present.length === next.length && present.every((id, index) => id === next[index]) ? present : next
}

function selectLayers(layerIds: readonly string[], mode: SelectionMode = 'replace') {
  const locked = uneditableLayerIds(getActiveComp(getState().project))
  const free = layerIds.filter((id) => !locked.has(id))
  setState((draft) => {
    draft.batchRename = null
    draft.selectedLayerIds = sameOr(draft.selectedLayerIds, joinSelection(draft.selectedLayerIds, free, mode))
    const selected = new Set(draft.selectedLayerIds)
    retargetColorEditor(draft)
    draft.selectedKeyframes = keepOnly(draft.selectedKeyframes, ({ layerId }) => selected.has(layerId))
    draft.selectedPropertyRows = keepOnly(draft.selectedPropertyRows, ({ layerId }) => selected.has(layerId))
    draft.selectedEffectIds = keepOnly(draft.selectedEffectIds, () => false)
    if (draft.maskEditPrevTool) leaveMaskEditing(draft)
    else if (draft.penTarget && !draft.penDrawing && !selected.has(draft.penTarget.layerId)) draft.penTarget = null
  })
}

/** The open paint editor follows the selection to the first selected layer, or closes. */
function retargetColorEditor(draft: EditorStoreState) {
  const { colorEditor } = getState()
  if (!colorEditor || !('layerId' in colorEditor) || draft.selectedLayerIds.includes(colorEditor.layerId)) return
  const { project } = getState()
  const from = findActiveLayer(project, colorEditor.layerId)
  const to = draft.selectedLayerIds.map((id) => findActiveLayer(project, id)).find((layer) => layer !== null)
  draft.colorEditor = from && to ? mapColorEditorTarget(colorEditor, from, to) : null
}

function selectEffects(effectIds: readonly string[], mode: SelectionMode = 'replace') {
  const comp = getActiveComp(getState().project)
  const locked = uneditableLayerIds(comp)
  const lockedEffects = new Set(
    (comp?.layers ?? []).flatMap(({ id, effects }) => (locked.has(id) ? effects.map((effect) => effect.id) : [])),
  )
  const free = effectIds.filter((id) => !lockedEffects.has(id))
  setState((draft) => {
    draft.batchRename = null
    draft.selectedEffectIds = sameOr(draft.selectedEffectIds, joinSelection(draft.selectedEffectIds, free, mode))
  })
}

function layerIdsOf({ selectedKeyframes, selectedPropertyRows }: EditorStoreState): Set<string> {
  return new Set([...selectedKeyframes, ...selectedPropertyRows].map(({ layerId }) => layerId))
}

function toggleRefs(present: readonly KeyframeRef[], refs: readonly KeyframeRef[]): KeyframeRef[] {
  const next = new Map(present.map((ref) => [keyframeKey(ref), ref]))
  for (const ref of refs) {
    if (!next.delete(keyframeKey(ref))) next.set(keyframeKey(ref), { ...ref })
  }
  return [...next.values()]
}

function selectKeyframes(refs: readonly KeyframeRef[], toggles = false, clearsRows = false) {
  const state = getState()
  const locked = uneditableLayerIds(getActiveComp(state.project))
  const free = refs.filter(({ layerId }) => !locked.has(layerId))
  const before = layerIdsOf(state)
  setState((draft) => {
    draft.selectedKeyframes = toggles ? toggleRefs(state.selectedKeyframes, free) : free.map((ref) => ({ ...ref }))
    if (clearsRows && !toggles) draft.selectedPropertyRows = keepOnly(draft.selectedPropertyRows, () => false)
    const after = layerIdsOf(draft)
    if (clearsRows) draft.selectedLayerIds = keepOnly(draft.selectedLayerIds, (id) => after.has(id) || !before.has(id))
    addToSelection(draft, after)
  })
}

function addToSelection(draft: EditorStoreState, layerIds: Iterable<string>) {
  for (const id of layerIds) {
    if (!draft.selectedLayerIds.includes(id)) draft.selectedLayerIds.push(id)
  }
}

function clearKeyframeSelection() {
  setState((draft) => {
    draft.selectedKeyframes = keepOnly(draft.selectedKeyframes, () => false)
    draft.selectedPropertyRows = keepOnly(draft.selectedPropertyRows, () => false)
  })
}

function setSelectedPropertyRows(rows: readonly PropertyRowRef[]) {
  const locked = uneditableLayerIds(getActiveComp(getState().project))
  setState((draft) => {
    draft.selectedPropertyRows = rows.filter(({ layerId }) => !locked.has(layerId)).map((row) => ({ ...row }))
    addToSelection(
      draft,
      draft.selectedPropertyRows.map(({ layerId }) => layerId),
    )
  })
}

export const selectionActions: SelectionActions = {
  selectLayers,
  selectEffects,
  selectKeyframes,
  clearKeyframeSelection,
  setSelectedPropertyRows,
}
