import type { Layer } from '../../../document/records/layer-types.ts'
import { isCameraLayer } from '../../../document/records/three-d-switch.ts'
import { getActiveComp } from '../../state/document-lookups.ts'
import { editorStore } from '../../state/editor-store.ts'
import { roundToFrame } from '../../state/time-functions.ts'
import { outerTimes, snapStep } from '../snap-times.ts'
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

function snappedDelta({ mode, layers }: BarDrag, delta: number, pxPerSec: number): number {
  const moved = (times: readonly number[]) => times.map((time) => time + delta)
  const options = { excludeLayerIds: new Set(layers.map(({ id }) => id)), includePlayhead: true }
  const ends = layers.map(({ inPoint, outPoint }) => {
    if (mode === 'move') return [inPoint, outPoint]
    return [mode === 'trim-in' ? inPoint : outPoint]
  })
  const [grabbed = []] = ends
  const markers = mode === 'move' ? layers.flatMap(({ markerTimes }) => markerTimes) : []
  const others = [...grabbed.slice(1), ...outerTimes(ends.flat()), ...markers]
  return delta + snapStep(moved(grabbed.slice(0, 1)), moved(others), pxPerSec, options)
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
