import type { Layer } from '../../../document/records/layer-types.ts'
import { isCameraLayer } from '../../../document/records/three-d-switch.ts'
import { getActiveComp } from '../../state/document-lookups.ts'
import { editorStore } from '../../state/editor-store.ts'
import { roundToFrame } from '../../state/time-functions.ts'
import { collectSnapTimes, nearestSnapDelta, SNAP_DISTANCE } from '../snap-times.ts'
import { activeLayers, isRowLocked, rowTargets } from './layer-facts.ts'

export type BarDragMode = 'move' | 'trim-in' | 'trim-out'

interface DraggedLayer {
  id: string
  inPoint: number
  outPoint: number
  markerTimes: readonly number[]
}

/** The layers as they were when the drag began; the grabbed one comes first. */
interface BarDrag {
  mode: BarDragMode
  layers: readonly DraggedLayer[]
}

/** A selected layer takes along all others that are selected and can be moved. */
export function beginBarDrag(mode: BarDragMode, layerId: string): BarDrag {
  const state = editorStore.getState()
  const layers = activeLayers(state)
  const targets = new Set(rowTargets(layerId, state))
  const isDragged = (layer: Layer) => targets.has(layer.id) && !isCameraLayer(layer) && !isRowLocked(layer, layers)
  const dragged = layers.filter(isDragged).map(({ id, inPoint, outPoint, markers = [] }) => ({
    id,
    inPoint,
    outPoint,
    markerTimes: markers.map(({ time }) => time),
  }))
  return { mode, layers: dragged.toSorted((a, b) => Number(b.id === layerId) - Number(a.id === layerId)) }
}

function draggedTimes({ mode, layers }: BarDrag, delta: number): number[] {
  const times = layers.flatMap(({ inPoint, outPoint, markerTimes }) => {
    if (mode === 'move') return [inPoint, outPoint, ...markerTimes]
    return mode === 'trim-in' ? inPoint : outPoint
  })
  return times.map((time) => time + delta)
}

function snappedDelta(drag: BarDrag, delta: number, pxPerSec: number): number {
  const times = draggedTimes(drag, delta)
  const targets = collectSnapTimes({
    excludeLayerIds: new Set(drag.layers.map(({ id }) => id)),
    includePlayhead: true,
    rulerTicksNear: { times, pxPerSec },
  })
  return delta + (nearestSnapDelta(times, targets, SNAP_DISTANCE / pxPerSec) ?? 0)
}

/**
 * Puts the layers where a drag of `delta` seconds since its start has them. The grabbed one lands on a frame, and the
 * others keep their distance to it.
 */
export function applyBarDrag(drag: BarDrag, delta: number, pxPerSec: number, isSnapping: boolean): void {
  const { project, moveLayersInTime, trimLayers } = editorStore.getState()
  const fps = getActiveComp(project)?.fps ?? 30
  const [grabbed] = drag.layers
  if (!grabbed) return
  const edge = drag.mode === 'trim-out' ? 'outPoint' : 'inPoint'
  const wanted = isSnapping ? snappedDelta(drag, delta, pxPerSec) : delta
  const shift = roundToFrame(grabbed[edge] + wanted, fps) - grabbed[edge]
  if (drag.mode === 'move') {
    moveLayersInTime(drag.layers.map(({ id, inPoint }) => ({ id, targetIn: inPoint + shift })))
  } else {
    const targets = drag.layers.map((layer) => ({ id: layer.id, target: layer[edge] + shift }))
    trimLayers(targets, drag.mode === 'trim-in' ? 'in' : 'out')
  }
}
