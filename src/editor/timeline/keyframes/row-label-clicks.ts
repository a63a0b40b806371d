/*
 * Decides what a click on a property's label does: select the row, extend or toggle the selection,
 * finish a property pick or open the modifier menu. A row with keyframes is selected through its
 * keyframes, while one without them is kept in a separate list of rows, so the functions here
 * handle both forms. An anchor row, remembered between clicks, is where a Shift+click range
 * starts. State is read from the store at the time of the event.
 */
import type { MouseEvent } from 'react'
import { applyPropertyPick } from '../../properties/formulas/property-picks.ts'
import { allowedModifierKinds } from '../../../document/effects/parameter-rules.ts'
import { openModifierMenu } from '../../properties/modifiers/modifier-menu.tsx'
import { findActiveLayer } from '../../state/document-lookups.ts'
import type { KeyframeRef, PropertyRowRef } from '../../state/editor-store-types.ts'
import { editorStore, type EditorState } from '../../state/editor-store.ts'
import { groupByProperty } from '../../state/properties/keyframe-refs.ts'
import { getPropertyAtPath } from '../../state/properties/property-access.ts'
import {
  getRowSelectionAnchor,
  isSamePropertyRow,
  mergeKeyframeRefs,
  mergePropertyRowRefs,
  propertyRowKey,
  propertyRowsBetween,
  refsFromElements,
  setRowSelectionAnchor,
} from '../../state/selection-records.ts'
import { timelineTracks } from '../element-markers.ts'
import { selectedIdsOf } from '../../state/properties/keyframe-set.ts'

const store = () => editorStore.getState()

function propertyOf({ project }: EditorState, { layerId, path }: PropertyRowRef) {
  const layer = findActiveLayer(project, layerId)
  return layer && getPropertyAtPath(layer, path)
}

function keyframeRefs(row: PropertyRowRef): KeyframeRef[] {
  // Copies all fields of the row into each reference, so callers pass an object with just the
  // layer and the path. A missing layer or property gives an empty list.
  return (propertyOf(store(), row)?.keyframes ?? []).map(({ id }) => ({ ...row, kfId: id }))
}

/** Whether all keyframes of a property are selected, or the row itself when it has only modifiers. */
export function isRowSelected(state: EditorState, row: PropertyRowRef): boolean {
  const { keyframes = [], modifiers } = propertyOf(state, row) ?? {}
  if (keyframes.length > 0) {
    const ids = selectedIdsOf(state.selectedKeyframes, row.layerId, row.path)
    // The count rules out partly selected properties cheaply: with 2 of 3 keyframes selected the
    // ids aren't compared at all.
    return ids.size >= keyframes.length && keyframes.every(({ id }) => ids.has(id))
  }
  return (
    !!modifiers?.length &&
    state.selectedLayerIds.includes(row.layerId) &&
    state.selectedPropertyRows.some((selected) => isSamePropertyRow(selected, row))
  )
}

function selectAlone(row: PropertyRowRef) {
  const refs = keyframeRefs(row)
  // Also called with an empty list, so that selecting a row without keyframes doesn't leave those
  // of other rows selected.
  store().selectKeyframes(refs, false, true)
  if (refs.length === 0) store().setSelectedPropertyRows([row])
}

function toggle(row: PropertyRowRef) {
  const refs = keyframeRefs(row)
  const { selectedKeyframes, selectedPropertyRows, selectKeyframes, setSelectedPropertyRows } = store()
  const isSelected = isRowSelected(store(), row)
  if (refs.length === 0) {
    // The row is taken out first in either case, so adding it can't leave it in the list twice.
    const others = selectedPropertyRows.filter((other) => !isSamePropertyRow(other, row))
    // A property with only some keyframes selected doesn't count as selected, so the first toggle
    // completes it and the next one removes all of its keyframes.
    setSelectedPropertyRows(isSelected ? others : [...others, row])
  } else if (isSelected) selectKeyframes(selectedKeyframes.filter((ref) => !isSamePropertyRow(ref, row)))
  else selectKeyframes(mergeKeyframeRefs(selectedKeyframes, refs))
}

/** Adds all rows from the one that was clicked last to this one. */
function extendTo(row: PropertyRowRef) {
  const key = propertyRowKey(row.layerId, row.path)
  const anchor = getRowSelectionAnchor()
  const tracks = timelineTracks()
  // Without an anchor or the tracks element, or when no rows are found between, only the clicked
  // row is added.
  const between = anchor !== null && tracks ? propertyRowsBetween(tracks, anchor, key) : []
  const refs = keyframeRefs(row)
  const own = { keyframes: refs, rows: refs.length > 0 ? [] : [row] }
  const found = between.length > 0 ? refsFromElements(between) : own
  // Both lists are read before either is written, so the rows merged below are those from before
  // the keyframe selection changed.
  const { selectedKeyframes, selectedPropertyRows, selectKeyframes, setSelectedPropertyRows } = store()
  selectKeyframes(mergeKeyframeRefs(selectedKeyframes, found.keyframes))
  setSelectedPropertyRows(mergePropertyRowRefs(selectedPropertyRows, found.rows))
  // An existing anchor stays in place, so several Shift+clicks in a row all extend from the same
  // one.
  if (anchor === null) setRowSelectionAnchor(key)
}

interface LabelRow extends PropertyRowRef {
  allowModifiers: boolean
  isSelectable: boolean
}

/**
 * The order of the checks matters. Playback blocks everything, Alt opens the modifiers even during
 * a pick, and a pick comes before the test for selectable rows, so such a pick can also take a row
 * that can't be selected. Toggling and plain selection then move the anchor to this row.
 */
export function clickRowLabel(event: MouseEvent, { layerId, path, allowModifiers, isSelectable }: LabelRow): void {
  const { isPlaying, propPickTarget: pick } = store()
  const row = { layerId, path }
  if (isPlaying) return
  if (event.altKey && allowModifiers) return openModifiersOf(event, row)
  if (pick) return applyPropertyPick(pick, row)
  if (!isSelectable) return
  if (event.shiftKey) return extendTo(row)
  if (event.ctrlKey || event.metaKey) toggle(row)
  else selectAlone(row)
  setRowSelectionAnchor(propertyRowKey(layerId, path))
}

export function openModifiersOf(event: MouseEvent, row: PropertyRowRef, others: readonly PropertyRowRef[] = []): void {
  const { project } = store()
  const layer = findActiveLayer(project, row.layerId)
  const modifiers = propertyOf(store(), row)?.modifiers ?? []
  // No menu opens for a layer that can't be found, since the allowed kinds depend on it.
  if (layer) openModifierMenu(event, row.layerId, row.path, modifiers, allowedModifierKinds(layer, row.path), others)
}

/** The properties that are selected as a whole. */
function selectedRows(state: EditorState): PropertyRowRef[] {
  // Dropping the ids leaves one entry for each property with a selected keyframe; the filter then
  // removes those that are only partly selected.
  const keyed = groupByProperty(state.selectedKeyframes).map(({ layerId, path }) => ({ layerId, path }))
  return [...keyed, ...state.selectedPropertyRows].filter((row) => isRowSelected(state, row))
}

/** The menu of modifiers for all selected rows; a row that isn't one of them is selected first. */
export function openRowMenu(event: MouseEvent, { layerId, path, isSelectable }: LabelRow): void {
  const row = { layerId, path }
  // The rows handed over include the clicked one, as it is itself selected.
  if (isRowSelected(store(), row)) return openModifiersOf(event, row, selectedRows(store()))
  if (isSelectable) {
    selectAlone(row)
    setRowSelectionAnchor(propertyRowKey(layerId, path))
  }
  // A row that can't be selected still gets its menu, for itself alone, and the selection stays as
  // it was.
  openModifiersOf(event, row)
}
