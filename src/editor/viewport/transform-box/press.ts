import { withFrameMemory } from '../../../document/evaluation/frame-memory.ts'
import { hitTestLayers, isFadedOut, isMaskedAt, isSeenThrough } from '../../../document/layers/hit-test.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import { isLayerLockedInComp } from '../../../document/records/solo-and-lock.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import { editorStore } from '../../state/editor-store.ts'
import type { BoxDrag, DragScene } from '../drawing/box-drag.ts'
import { TextCarets } from '../drawing/text-carets.ts'
import { createAnchorDrag } from './anchor-drag.ts'
import { findGrabbedAnchor, findGrabbedPart } from './grabbed-part.ts'
import { createMarqueeDrag } from './marquee-drag.ts'
import { createMoveDrag } from './move-drag.ts'
import { createRotateDrag } from './rotate-drag.ts'
import { createScaleDrag } from './scale-drag.ts'
import { findBoxes } from './shown-boxes.ts'

interface BoxPress {
  point: Vec2
  shiftKey: boolean
  altKey: boolean
  isDoubleClick: boolean
}

/**
 * The topmost layer under the pointer; only a selected one while others can't be selected in the picture. A grade or a
 * stencil that isn't selected leaves the pointer to what is seen through it, and so does what a mask has cut away.
 */
export function layerUnder(scene: DragScene, point: Vec2): Layer | null {
  const { comp, project, time } = scene
  const { directCanvasSelection, selectedLayerIds } = editorStore.getState()
  return withFrameMemory(() => {
    const top = hitTestLayers(comp, project, point, time, directCanvasSelection ? undefined : selectedLayerIds)
    if (!top || !directCanvasSelection) return top
    const isPassed = selectedLayerIds.includes(top.id) ? isMaskedAt : isSeenThrough
    return isPassed(top, comp, project, point, time) ? layerSeenThrough(scene, top, point) : top
  })
}

/** The layer itself where nothing lies below it. */
function layerSeenThrough({ comp, project, time }: DragScene, layer: Layer, point: Vec2): Layer {
  const seen = comp.layers.filter((other) => !isSeenThrough(other, comp, project, point, time)).map(({ id }) => id)
  return hitTestLayers(comp, project, point, time, seen) ?? layer
}

/** The selected layers' boxes, as far as they can be changed. */
export function freeBoxes({ comp, project, time }: DragScene) {
  const selected = new Set(editorStore.getState().selectedLayerIds)
  const layers = comp.layers.filter((layer) => selected.has(layer.id) && !isLayerLockedInComp(layer, comp))
  return findBoxes(comp, project, layers, time)
}

/** What a press begins; "taken" when it is done with, null when it means nothing here. */
type PressAnswer = BoxDrag | 'taken' | null

export function pressWithAnchorTool(scene: DragScene, { point }: BoxPress): PressAnswer {
  const { selectLayers, selectedLayerIds } = editorStore.getState()
  const grabbed = findGrabbedAnchor(freeBoxes(scene), point, scene.scale)
  if (grabbed) return createAnchorDrag(scene, grabbed) ?? 'taken'
  const hit = layerUnder(scene, point)
  if (!hit) return null
  if (!selectedLayerIds.includes(hit.id)) selectLayers([hit.id])
  const [box] = findBoxes(scene.comp, scene.project, [hit], scene.time)
  return (box && createAnchorDrag(scene, box)) ?? 'taken'
}

export function pressWithSelectTool(scene: DragScene, press: BoxPress): PressAnswer {
  const { point, shiftKey, altKey } = press
  const { directCanvasSelection, showBoxControls, selectLayers, selectedLayerIds } = editorStore.getState()
  const grabbed = showBoxControls ? findGrabbedPart(freeBoxes(scene), point, scene.scale) : null
  if (grabbed) {
    const { part, box, handle, angle } = grabbed
    const drag =
      part === 'scale' ? createScaleDrag(scene, box, handle, point) : createRotateDrag(scene, box, angle, point)
    return drag ?? 'taken'
  }
  const hit = layerUnder(scene, point)
  if (!hit) return directCanvasSelection ? createMarqueeDrag(scene, point, shiftKey) : null
  const { comp, project, time } = scene
  const isPassed = directCanvasSelection && hit.visible && isSeenThrough(hit, comp, project, point, time)
  const seen = isPassed ? layerSeenThrough(scene, hit, point) : hit
  if (press.isDoubleClick) {
    if (openContent(scene, seen, point)) return 'taken'
    if (isFadedOut(hit, comp, time) && openContent(scene, hit, point)) return 'taken'
  }
  const isSelected = selectedLayerIds.includes(hit.id)
  if (shiftKey) selectLayers([hit.id], 'toggle')
  else if (!isSelected) selectLayers([hit.id])
  return shiftKey && isSelected ? 'taken' : createMoveDrag(point, scene.scale, altKey)
}

/** A double click goes to the word under it in a text, or into a drawn path. */
function openContent({ comp, time }: DragScene, layer: Layer, point: Vec2): boolean {
  const { id, props } = layer
  const { setActiveTool, enterTextEdit, selectLayers, setPenTarget, setPenDrawing } = editorStore.getState()
  if (props.type === 'text') {
    setActiveTool('text')
    enterTextEdit(id, TextCarets.of(comp, layer, time)?.wordAt(point) ?? undefined)
    return true
  }
  if (props.type !== 'shape' || props.shape.kind !== 'path' || !props.shape.path) return false
  selectLayers([id])
  setActiveTool('pen')
  setPenTarget({ layerId: id, path: 'props.shape.path' })
  setPenDrawing(false)
  return true
}
