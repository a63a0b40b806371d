import type { DragEvent } from 'react'
import { isSameValue } from '../../../base/same-value.ts'
import { readDroppedFiles } from '../../../media/import/dropped-files.ts'
import {
  AUDIO_EFFECT_DRAG_TYPE,
  EFFECT_DRAG_TYPE,
  FILES_DRAG_TYPE,
  hasDragType,
  PROJECT_ITEM_DRAG_TYPE,
  readProjectItemDrag,
  type ProjectItemRef,
} from '../../kit/drag-data.ts'
import { tellOfKeptTracking } from '../../services/feedback/kept-tracking.ts'
import { showStatusMessage } from '../../services/feedback/status-message.ts'
import { findLayer, getActiveComp } from '../../state/document-lookups.ts'
import { editorStore } from '../../state/editor-store.ts'
import { setSelectionScope } from '../../state/selection-scope.ts'
import { runInUndoBatch } from '../../state/undo-history.ts'
import type { TimelineView } from '../timeline-view.ts'
import { insertionIndexAt } from '../tracks/layer-reorder.ts'
import { addDroppedFilesAt, addProjectItemsAt } from '../../commands/drops/dropped-layers.ts'
import { dropEffect, effectTargetAt } from './effect-drop.ts'

/** What shows where a drop would go. */
export interface DropState {
  /** The row above which new layers would stand; the number of rows for the end. */
  insertionIndex: number | null
  /** The layer that would get an effect. */
  effectTarget: string | null
  /** The layers whose source would be replaced. */
  replaceTargets: readonly string[]
  /** Rows show no highlight under the pointer. */
  suppressHover: boolean
  /** Which part of an empty timeline the pointer is over, and how wide it all is. */
  hint: { zone: 'stack' | 'strips'; viewWidth: number } | null
}

export const NO_DROP: DropState = {
  insertionIndex: null,
  effectTarget: null,
  replaceTargets: [],
  suppressHover: false,
  hint: null,
}

function dropStateAt(event: DragEvent<HTMLElement>, labelWidth: number): DropState | null {
  const { dataTransfer, clientX, clientY, currentTarget, altKey } = event
  if (hasDragType(dataTransfer, EFFECT_DRAG_TYPE)) {
    const isAudio = hasDragType(dataTransfer, AUDIO_EFFECT_DRAG_TYPE)
    return { ...NO_DROP, effectTarget: effectTargetAt(clientY, isAudio) }
  }
  const isItem = hasDragType(dataTransfer, PROJECT_ITEM_DRAG_TYPE)
  if (!isItem && !hasDragType(dataTransfer, FILES_DRAG_TYPE)) return null
  const isOverLabels = clientX - currentTarget.getBoundingClientRect().left <= labelWidth
  const replaces = isItem && altKey
  return {
    insertionIndex: replaces ? null : insertionIndexAt(clientY),
    effectTarget: null,
    replaceTargets: replaces ? editorStore.getState().selectedLayerIds : [],
    suppressHover: true,
    hint: { zone: isOverLabels ? 'stack' : 'strips', viewWidth: currentTarget.clientWidth },
  }
}

/** Drops of effects, project items and files onto the track area. `show` hears what to draw. */
export function createTimelineDrops(view: TimelineView, show: (state: DropState) => void) {
  let present = NO_DROP
  function update(next: DropState) {
    if (isSameValue(next, present)) return
    present = next
    show(next)
  }
  const clear = () => update(NO_DROP)

  return {
    onDragOver(event: DragEvent<HTMLElement>) {
      const state = dropStateAt(event, view.geometry.labelWidth)
      if (!state) return
      event.preventDefault()
      event.dataTransfer.dropEffect = 'copy'
      update(state)
    },
    onDragLeave({ currentTarget, relatedTarget }: DragEvent<HTMLElement>) {
      if (!(relatedTarget instanceof Node && currentTarget.contains(relatedTarget))) clear()
    },
    onDrop(event: DragEvent<HTMLElement>) {
      clear()
      takeDrop(event)
    },
  }
}

function takeDrop(event: DragEvent<HTMLElement>) {
  const { dataTransfer, clientY, currentTarget, altKey } = event
  const effectId = dataTransfer.getData(EFFECT_DRAG_TYPE)
  const items = readProjectItemDrag(dataTransfer)
  const files = [...dataTransfer.files]
  if (!effectId && items.length + files.length === 0) return
  event.preventDefault()
  if (effectId) return dropEffect(effectId, clientY)
  setSelectionScope('layers')
  currentTarget.focus({ preventScroll: true })
  if (items.length === 0) return void addDroppedFilesAt(readDroppedFiles(dataTransfer), insertionIndexAt(clientY))
  if (altKey) replaceSources(items)
  else addProjectItemsAt(items, insertionIndexAt(clientY))
}

function replaceSources(items: readonly ProjectItemRef[]) {
  const [item] = items
  const { project, selectedLayerIds, replaceLayerSource } = editorStore.getState()
  if (!item) return
  if (items.length > 1) {
    return showStatusMessage('Nothing was replaced: several items were dragged. Select only one in the Project panel.')
  }
  const selected = getActiveComp(project)?.layers.filter(({ id }) => selectedLayerIds.includes(id))
  const replaced = runInUndoBatch(() => selectedLayerIds.filter((id) => replaceLayerSource(id, item, selected)))
  if (replaced.length === 0) {
    showStatusMessage('Nothing was replaced: only selected, unlocked layers take another source, of their own kind.')
  }
  const comp = getActiveComp(editorStore.getState().project)
  tellOfKeptTracking(replaced.flatMap((layerId) => findLayer(comp, layerId) ?? []))
}
