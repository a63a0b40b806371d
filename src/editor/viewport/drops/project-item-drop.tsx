import { useEffect } from 'react'
import { createStore } from '../../../base/observable-store.ts'
import { staticProperty } from '../../../document/layers/layer-factory.ts'
import { addProjectItem } from '../../commands/drops/dropped-layers.ts'
import {
  draggedProjectItems,
  hasDragType,
  PROJECT_ITEM_DRAG_TYPE,
  readProjectItemDrag,
  type ProjectItemRef,
} from '../../kit/drag-data.ts'
import { useEditor } from '../../kit/use-editor.ts'
import { useStore } from '../../kit/use-store.ts'
import { useInteractionLocked } from '../../services/interaction-lock.ts'
import { getActiveComp } from '../../state/document-lookups.ts'
import { editorStore } from '../../state/editor-store.ts'
import { placeOnWholePixels } from '../../state/layers/pixel-places.ts'
import { isModalOpen } from '../../state/modal-gate.ts'
import { setSelectionScope } from '../../state/selection-scope.ts'
import { runInUndoBatch } from '../../state/undo-history.ts'
import { compPointOf } from '../overlay-geometry.ts'
import type { OverlayProps, ViewOverlayProps } from '../overlay-types.ts'
import { ProjectDropPreview } from './project-drop-preview.tsx'
import { snapDropPreview, type DropPreview } from './snap-drop-preview.ts'

const preview = createStore<{ shown: DropPreview | null }>({ shown: null })
const clearPreview = () => {
  if (preview.get().shown) preview.set({ shown: null })
}

/** The layers lie in the order of the items, with their middles at one place. */
function addAt(items: readonly ProjectItemRef[], { position }: DropPreview): string[] {
  const { updateLayer, selectLayers, project } = editorStore.getState()
  return runInUndoBatch(() => {
    const added = items.toReversed().flatMap((item) => addProjectItem(item) ?? [])
    for (const id of added) {
      updateLayer(id, (layer) => {
        layer.transform.position = staticProperty({ ...layer.transform.position.value, ...position })
        placeOnWholePixels(layer, getActiveComp(project)!, project)
      })
    }
    if (added.length > 0) selectLayers(added.toReversed())
    return added
  })
}

/** Takes compositions and media that are dragged from the project panel into the picture. */
export function ProjectItemDrop({ scale, compId, containerRef }: ViewOverlayProps) {
  const isLocked = useInteractionLocked()
  const isCropping = useEditor(({ compCrop }) => compCrop !== null)
  useEffect(() => {
    const area = containerRef.current
    if (!area || isLocked || isCropping) return
    const watchers = new AbortController()
    const { signal } = watchers
    const previewAt = (event: DragEvent, items: readonly ProjectItemRef[]) => {
      const frame = area.querySelector('.checkerboard')
      return frame && snapDropPreview(compPointOf(frame, scale, event), items, scale)
    }
    function over(event: DragEvent) {
      if (!hasDragType(event.dataTransfer, PROJECT_ITEM_DRAG_TYPE) || isModalOpen()) return
      event.preventDefault()
      const shown = previewAt(event, draggedProjectItems())
      const isEmpty = !shown || shown.sources.length === 0
      event.dataTransfer!.dropEffect = isEmpty ? 'none' : 'copy'
      preview.set({ shown: isEmpty ? null : shown })
    }
    function drop(event: DragEvent) {
      clearPreview()
      const items = readProjectItemDrag(event.dataTransfer)
      if (items.length === 0 || isModalOpen()) return
      event.preventDefault()
      event.stopPropagation()
      const place = previewAt(event, items)
      if (
        !place ||
        addAt(
          place.sources.map(({ item }) => item),
          place,
        ).length === 0
      )
        return
      setSelectionScope('layers')
      area!.focus({ preventScroll: true })
    }
    area.addEventListener('dragover', over, { signal })
    area.addEventListener('drop', drop, { signal })
    area.addEventListener(
      'dragleave',
      ({ relatedTarget }) => {
        if (!(relatedTarget instanceof Node && area.contains(relatedTarget))) clearPreview()
      },
      { signal },
    )
    for (const name of ['dragend', 'drop', 'blur'] as const) window.addEventListener(name, clearPreview, { signal })
    window.addEventListener('keydown', ({ key }) => key === 'Escape' && clearPreview(), { signal, capture: true })
    return () => {
      watchers.abort()
      clearPreview()
    }
  }, [containerRef, scale, compId, isLocked, isCropping])
  return null
}

/** Where what is being dragged will lie. */
export function ProjectItemDropPreview(props: OverlayProps) {
  const shown = useStore(preview, (state) => state.shown)
  return shown && <ProjectDropPreview preview={shown} {...props} />
}
