import type { Layer } from '../../../document/records/layer-types.ts'
import { startDragAutoScroll, type DragAutoScroller } from '../../kit/drag-auto-scroll.ts'
import { getActiveComp } from '../../state/document-lookups.ts'
import { editorStore } from '../../state/editor-store.ts'
import { LAYER_ROW_SELECTOR, timelineTracks } from '../element-markers.ts'

export interface LayerReorder {
  /** The layers that are dragged. */
  ids: ReadonlySet<string>
  /** The row above which they would land; the number of rows for the end. Null before the first move. */
  dropIndex: number | null
}

/** The row above which something dropped at this height would land, or the number of rows. */
export function insertionIndexAt(clientY: number): number {
  const rows = [...(timelineTracks()?.querySelectorAll(LAYER_ROW_SELECTOR) ?? [])]
  const index = rows.findIndex((row) => {
    const { top, height } = row.getBoundingClientRect()
    return top + height / 2 > clientY
  })
  return index < 0 ? rows.length : index
}

/** An index within a block of dragged rows names its top. */
function outOfBlock(index: number, layers: readonly Pick<Layer, 'id'>[], ids: ReadonlySet<string>): number {
  const isDragged = (at: number) => ids.has(layers[at]!.id)
  let top = index
  while (top > 0 && top < layers.length && isDragged(top - 1) && isDragged(top)) top--
  return top
}

function draggedIds(layerId: string): ReadonlySet<string> {
  const { selectedLayerIds } = editorStore.getState()
  return new Set(selectedLayerIds.includes(layerId) ? selectedLayerIds : [layerId])
}

const activeLayers = () => getActiveComp(editorStore.getState().project)?.layers ?? []

/** The drag of layers up and down the stack. Rows report the pointer; `show` hears what to draw. */
export function createLayerReorder(show: (reorder: LayerReorder | null) => void) {
  let present: LayerReorder | null = null
  let scroller: DragAutoScroller | null = null
  let lastY = 0

  function update(next: LayerReorder | null) {
    if (next?.ids === present?.ids && next?.dropIndex === present?.dropIndex) return
    present = next
    show(next)
  }

  function move(clientY: number) {
    if (!present) return
    lastY = clientY
    scroller?.update(0, clientY)
    update({ ...present, dropIndex: outOfBlock(insertionIndexAt(clientY), activeLayers(), present.ids) })
  }

  function start(layerId: string) {
    const tracks = timelineTracks()
    scroller?.stop()
    scroller = tracks && startDragAutoScroll(tracks, () => move(lastY), { axes: 'y' })
    update({ ids: draggedIds(layerId), dropIndex: null })
  }

  /** Leaves the layers where they are. */
  function cancel() {
    scroller?.stop()
    scroller = null
    update(null)
  }

  function end(isDropped: boolean) {
    const ended = present
    cancel()
    if (isDropped && ended && ended.dropIndex !== null) dropLayers(ended.ids, ended.dropIndex)
  }

  return { start, move, end, cancel }
}

function dropLayers(ids: ReadonlySet<string>, dropIndex: number) {
  const { reorderLayer, reorderLayers, selectedLayerIds } = editorStore.getState()
  const layers = activeLayers()
  const above = layers.slice(0, dropIndex).filter(({ id }) => ids.has(id)).length
  const target = dropIndex - above
  if (ids.size > 1) return reorderLayers(selectedLayerIds, target)
  const [id] = ids
  if (id !== undefined && layers.findIndex((layer) => layer.id === id) !== target) reorderLayer(id, target)
}
