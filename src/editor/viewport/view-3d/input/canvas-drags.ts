import { interpolateKeyframes } from '../../../../document/evaluation/keyframe-interpolation.ts'
import { quadsOverlap } from '../../../../document/geometry/box-overlap.ts'
import {
  layerViewFrame,
  offsetProjectedPoint,
  planarPoint,
  projectValuePoint,
} from '../../../../document/layers/view-frames.ts'
import { withoutCarried } from '../../../../document/records/layer-lookup.ts'
import type { Layer } from '../../../../document/records/layer-types.ts'
import { isLayerLockedInComp } from '../../../../document/records/solo-and-lock.ts'
import { isCameraLayer } from '../../../../document/records/three-d-switch.ts'
import type { Vec2 } from '../../../../document/records/value-types.ts'
import { SpacePanState } from '../../../kit/space-pan-state.ts'
import { lockDeltaToAxis } from '../../../services/viewport-input-state.ts'
import { editorStore } from '../../../state/editor-store.ts'
import { writeProperties } from '../../../state/write-properties.ts'
import { DRAG_THRESHOLD } from '../../drawing/point-drags.ts'
import { cameraFor, layerOverlayOutline, type ViewedScene } from '../layer-outlines.ts'
import { isShownIn3DView } from '../shown-layers.ts'
import type { View3D } from '../view-3d.ts'
import { orbitView, panView, selectionPivot, zoomView } from '../view-operations.ts'
import { createBoxScale, hitBoxHandle } from './box-scale.ts'

/** Screen pixels: a press alone changes nothing, the least movement does. */
const ANY_WAY = 0.01

/** What a press on the canvas has begun. Points are on the canvas. */
interface View3DDrag {
  /** How far the pointer has to go before anything happens. */
  threshold: number
  move: (point: Vec2, shiftKey: boolean) => void
  /** Released before the threshold. */
  click?: () => void
  /** The document is back as it was already. */
  cancel?: () => void
}

/** Null for a press that begins nothing. */
export function dragForPress(view: View3D, event: PointerEvent): View3DDrag | null {
  const { button, altKey, shiftKey, ctrlKey, metaKey } = event
  const start = view.pointOf(event)
  const isHandTool = !altKey && editorStore.getState().activeTool === 'hand'
  const isHand = button === 0 && (SpacePanState.held || isHandTool)
  if (isHand || button === 1 || (button === 0 && altKey)) {
    return navigationDrag(view, isHand || shiftKey ? 'pan' : ctrlKey || metaKey ? 'zoom' : 'orbit', start)
  }
  const { viewed } = view
  if (button !== 0 || !viewed) return null
  const handle = hitBoxHandle(view, start)
  const scale = handle && createBoxScale(viewed, handle, view.transformable())
  if (scale)
    return { threshold: ANY_WAY, move: (point, isUniform) => writeProperties(scale(point, isUniform), viewed.time) }

  const { selectLayers, selectedLayerIds } = editorStore.getState()
  const hitId = view.scene.pick(viewed, start)
  if (!hitId) return marqueeDrag(view, viewed, start, shiftKey)
  if (shiftKey || !selectedLayerIds.includes(hitId)) selectLayers([hitId], shiftKey ? 'toggle' : 'replace')
  return shiftKey ? null : moveDrag(view, viewed, start)
}

function navigationDrag(view: View3D, mode: 'orbit' | 'pan' | 'zoom', start: Vec2): View3DDrag {
  const pivot = mode === 'orbit' ? selectionPivot(view) : null
  let last = start
  return {
    threshold: ANY_WAY,
    move(point) {
      const [dx, dy] = [point.x - last.x, point.y - last.y]
      last = point
      if (Math.hypot(point.x - start.x, point.y - start.y) >= DRAG_THRESHOLD) SpacePanState.markPanned()
      if (mode === 'orbit') orbitView(view, (navigator) => navigator.orbit(dx, dy, pivot))
      else if (mode === 'pan') panView(view, dx, dy)
      else zoomView(view, 1.006 ** dy)
    },
  }
}

/** Each layer follows the pointer at its own depth. */
function moveDrag(view: View3D, viewed: ViewedScene, start: Vec2): View3DDrag {
  const { comp, time } = viewed
  const items = withoutCarried(comp, view.transformable()).map((layer) => ({
    id: layer.id,
    frame: layerViewFrame(comp, layer, time, cameraFor(viewed, layer)),
    position: interpolateKeyframes(layer.transform.position, time),
  }))
  return {
    threshold: DRAG_THRESHOLD,
    move(point, shiftKey) {
      const way = { x: point.x - start.x, y: point.y - start.y }
      const delta = shiftKey ? lockDeltaToAxis(way.x, way.y) : way
      const edits = items.flatMap(({ id, frame, position }) => {
        const moved = frame && offsetProjectedPoint(frame, position, delta)
        return moved ? { id, path: 'transform.position', value: planarPoint(frame, moved) } : []
      })
      writeProperties(edits, time)
    },
  }
}

/** What a marquee has to touch: the layer's outline, or the point where a camera stands. */
function touchArea(viewed: ViewedScene, layer: Layer): Vec2[] {
  if (!isCameraLayer(layer)) return layerOverlayOutline(viewed, layer)?.outline ?? []
  const frame = layerViewFrame(viewed.comp, layer, viewed.time, viewed.cam)
  const place = frame && projectValuePoint(frame, interpolateKeyframes(layer.transform.position, viewed.time))
  return place ? [place] : []
}

function marqueeDrag(view: View3D, viewed: ViewedScene, start: Vec2, isAdditive: boolean): View3DDrag {
  const { comp, time } = viewed
  const { selectLayers, selectedLayerIds: before } = editorStore.getState()
  const areas = comp.layers
    .filter((layer) => isShownIn3DView(comp, layer, time, view.state.get().display))
    .filter((layer) => layer !== view.viewedCamera && !isLayerLockedInComp(layer, comp))
    .map((layer) => ({ id: layer.id, area: touchArea(viewed, layer) }))
  return {
    threshold: DRAG_THRESHOLD,
    move(point) {
      const min = { x: Math.min(start.x, point.x), y: Math.min(start.y, point.y) }
      const max = { x: Math.max(start.x, point.x), y: Math.max(start.y, point.y) }
      const touched = areas.filter(({ area }) => area.length > 0 && quadsOverlap(area, min, max))
      selectLayers([...(isAdditive ? before : []), ...touched.map(({ id }) => id)])
      view.state.set({ marquee: { ...min, w: max.x - min.x, h: max.y - min.y } })
    },
    click: () => selectLayers(isAdditive ? before : []),
    cancel: () => selectLayers(before),
  }
}
