import type { Layer } from '../../../document/records/layer-types.ts'
import { isShapeLike } from '../../../document/records/value-predicates.ts'
import type { Color } from '../../../document/records/value-types.ts'
import { findActiveLayer } from '../../state/document-lookups.ts'
import { editorStore } from '../../state/editor-store.ts'
import type { EditorStoreState, PaintSlot } from '../../state/editor-store-types.ts'
import { setPaintOnSelection } from '../../state/multi-edit/paint-edits.ts'
import { setTextStyleOnSelection } from '../../state/multi-edit/text-edits.ts'
import { runInUndoBatch } from '../../state/undo-history.ts'
import {
  isTextSlot,
  paintColorOf,
  paintTypeOf,
  runPaintKey,
  selectedTextRange,
  setLayerPaintColor,
} from '../../properties/color/layer-paint.ts'

export type PaintSide = EditorStoreState['paintTarget']

interface PaintedSlot {
  layer: Layer
  slot: PaintSlot
}

function slotFor(layer: Layer, side: PaintSide): PaintSlot | null {
  if (isShapeLike(layer)) return side
  if (layer.type === 'text') return side === 'fill' ? 'textFill' : 'textStroke'
  return layer.type === 'solid' && side === 'fill' ? 'color' : null
}

/** The last selected layer that has such a paint. */
function paintedSlot(
  { project, selectedLayerIds }: Pick<EditorStoreState, 'project' | 'selectedLayerIds'>,
  side: PaintSide,
): PaintedSlot | null {
  for (const id of selectedLayerIds.toReversed()) {
    const layer = findActiveLayer(project, id)
    const slot = layer && slotFor(layer, side)
    if (slot) return { layer, slot }
  }
  return null
}

export interface ShownSide {
  color: Color
  isNone: boolean
  target: PaintedSlot | null
}

/** The paint of the selection, or what new layers will have. */
export function shownSide(state: EditorStoreState, side: PaintSide, time: number): ShownSide {
  const target = paintedSlot(state, side)
  const own = target && paintColorOf(target.layer, target.slot, time)
  return {
    target,
    color: own ?? (side === 'fill' ? state.currentColor : state.currentStroke),
    isNone: target ? paintTypeOf(target.layer, target.slot) === 'none' : state.armedNone[side],
  }
}

export function commitSideColor(side: PaintSide, color: Color, time: number): void {
  const state = editorStore.getState()
  const target = paintedSlot(state, side)
  runInUndoBatch(() => {
    if (side === 'fill') state.setCurrentColor(color)
    else state.setCurrentStroke(color)
    if (state.armedNone[side]) state.setArmedNone(side, false)
    if (target) setLayerPaintColor({ layerId: target.layer.id, prop: target.slot, color, time, forceSolid: true })
  })
}

/** Takes the paint away, or gives the colour for new layers in its place. */
export function toggleSidePaint(side: PaintSide, isNone: boolean, time: number): void {
  const state = editorStore.getState()
  const target = paintedSlot(state, side)
  state.setArmedNone(side, isNone)
  if (!target) return
  const { layer, slot } = target
  if (!isNone) {
    const color = side === 'fill' ? state.currentColor : state.currentStroke
    return setLayerPaintColor({ layerId: layer.id, prop: slot, color, time, forceSolid: true })
  }
  runInUndoBatch(() => {
    setPaintOnSelection(layer.id, slot, { type: 'none' })
    const range = selectedTextRange(layer.id) ?? undefined
    if (isTextSlot(slot)) setTextStyleOnSelection(layer.id, { [runPaintKey(slot)]: null }, range)
  })
}
