import type { Layer } from '../../../document/records/layer-types.ts'
import { isCameraLayer } from '../../../document/records/three-d-switch.ts'
import { getActiveComp } from '../../state/document-lookups.ts'
import { editorStore } from '../../state/editor-store.ts'
import { roundToFrame, snapToRulerStep } from '../../state/time-functions.ts'
import { collectSnapTimes, guidingTimes, nearestSnapDelta, SNAP_DISTANCE } from '../snap-times.ts'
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

/** The ends that the layers snap by. */
function guidingEnds({ mode, layers }: BarDrag): readonly number[] {
  const [grabbed] = layers
  if (mode === 'trim-in') return layers.map(({ inPoint }) => inPoint)
  if (mode === 'trim-out' || !grabbed) return layers.map(({ outPoint }) => outPoint)
  const ends = layers.flatMap(({ inPoint, outPoint }) => [inPoint, outPoint])
  return guidingTimes([grabbed.inPoint, grabbed.outPoint], ends)
}

function snappedDelta(drag: BarDrag, delta: number, pxPerSec: number): number {
  const comp = getActiveComp(editorStore.getState().project)
  if (!comp) return delta
  const ends = guidingEnds(drag).map((time) => time + delta)
  const markers = drag.mode === 'move' ? drag.layers.flatMap(({ markerTimes }) => markerTimes) : []
  const excludeLayerIds = new Set(drag.layers.map(({ id }) => id))
  const reach = SNAP_DISTANCE / pxPerSec
  const targets = collectSnapTimes({ excludeLayerIds, includePlayhead: true })
  const step = nearestSnapDelta([...ends, ...markers.map((time) => time + delta)], targets, reach)
  // Of a song's markers, one on each beat, some are always near to a tick.
  const ticks = ends.map((time) => snapToRulerStep(time, pxPerSec, comp.duration, comp.fps))
  return delta + (nearestSnapDelta(ends, ticks, Math.abs(step ?? reach)) ?? step ?? 0)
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
