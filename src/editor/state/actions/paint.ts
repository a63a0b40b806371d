import type { Layer } from '../../../document/records/layer-types.ts'
import { shapePropsOf } from '../../../document/records/value-predicates.ts'
import type { Paint } from '../../../document/records/value-types.ts'
import { applyRunStyle, type StylePatch, uniformRunStyle } from '../../../document/text/style-runs.ts'
import { styleRunsAt } from '../../../document/text/style-snapshots.ts'
import { findActiveLayer } from '../document-lookups.ts'
import type { PaintSlot } from '../editor-store-types.ts'
import { changeLayer } from '../layer-change.ts'
import {
  layerStrokeWidthAt,
  type PaintKind,
  paintMemoryKind,
  type PaintSide,
  rememberPaint,
  rememberStrokeWidth,
} from '../new-layer-styles.ts'
import { paintSlotOfPath } from '../properties/matching-properties.ts'
import { editShownText } from '../properties/shown-keyframe.ts'
import { getState } from '../store-state.ts'
import { copyRecord, plainRecord } from '../working-copy.ts'
import { NEW_STROKE_WIDTH } from './property-values.ts'
import { textStyleActions, wholeTextRange } from './text-styles.ts'

interface PaintActions {
  /** Null leaves the layer's plain colour. A stroke without a width gets one when it is painted. */
  setLayerPaint: (layerId: string, slot: PaintSlot, paint: Paint | null) => void
  /** Lets a value of the whole layer be seen: a gradient, and styles of single characters, give way to it. */
  uncoverProperty: (layerId: string, path: string) => void
}

const MEMORY_OF_SLOT: Readonly<Record<PaintSlot, readonly [PaintKind, PaintSide]>> = {
  fill: ['shape', 'fill'],
  stroke: ['shape', 'stroke'],
  color: ['solid', 'fill'],
  textFill: ['text', 'fill'],
  textStroke: ['text', 'stroke'],
}

type PaintMember = 'fillPaint' | 'strokePaint' | 'colorPaint'

/** Where a layer keeps the paint of a slot; null when it has no such slot. */
function paintHolder(layer: Layer, slot: PaintSlot): [Partial<Record<PaintMember, Paint>>, PaintMember] | null {
  const { props } = layer
  const shape = shapePropsOf(layer)
  if (slot === 'color') return props.type === 'solid' ? [props.solid, 'colorPaint'] : null
  if (slot === 'fill' || slot === 'stroke') return shape && [shape, `${slot}Paint`]
  return props.type === 'text' ? [props.text, slot === 'textFill' ? 'fillPaint' : 'strokePaint'] : null
}

export function paintOfSlot(layer: Layer, slot: PaintSlot): Paint | null {
  const holder = paintHolder(layer, slot)
  return holder?.[0][holder[1]] ?? null
}

function writePaint(layer: Layer, slot: PaintSlot, paint: Paint | null) {
  const holder = paintHolder(layer, slot)
  if (!holder) return
  const [record, member] = holder
  if (paint) record[member] = copyRecord(paint)
  else delete record[member]
  if (paint?.type !== 'none') giveStrokeWidth(layer, slot)
}

function giveStrokeWidth(layer: Layer, slot: PaintSlot) {
  const shape = shapePropsOf(layer)
  if (slot === 'stroke' && shape && layerStrokeWidthAt(layer, getState().currentTime) === 0) {
    shape.strokeWidth.value = NEW_STROKE_WIDTH
  }
  if (slot !== 'textStroke' || layer.props.type !== 'text') return
  const { text } = layer.props
  const { start, end } = wholeTextRange(text)
  const runs = plainRecord(text.styleRuns)
  if (uniformRunStyle(runs, start, end, 'strokeWidth')) return
  text.styleRuns = applyRunStyle(runs, start, end, { strokeWidth: NEW_STROKE_WIDTH })
}

function rememberSlotPaint(layer: Layer, slot: PaintSlot, paint: Paint | null) {
  if (!paintMemoryKind(layer)) return
  rememberPaint(...MEMORY_OF_SLOT[slot], paint)
  const isNewStroke = slot === 'stroke' && paint?.type !== 'none'
  if (isNewStroke && layerStrokeWidthAt(layer, getState().currentTime) === 0) {
    rememberStrokeWidth('shape', NEW_STROKE_WIDTH)
  }
}

function setLayerPaint(layerId: string, slot: PaintSlot, paint: Paint | null) {
  const target = findActiveLayer(getState().project, layerId)
  if (!target || !paintHolder(target, slot)) return
  rememberSlotPaint(target, slot, paint)
  changeLayer(layerId, (layer) => {
    if (layer.props.type !== 'text') return writePaint(layer, slot, paint)
    editShownText(layer.props.text, () => writePaint(layer, slot, paint))
  })
}

/** What single characters can have in place of a value of their text. */
const CHARACTER_STYLES: Readonly<Record<string, StylePatch>> = {
  'props.text.fontSize': { fontSize: null },
  'props.text.letterSpacing': { tracking: null },
  'props.text.fill': { fill: null, fillPaint: null },
}

function uncoverProperty(layerId: string, path: string) {
  const layer = findActiveLayer(getState().project, layerId)
  const slot = paintSlotOfPath(path)
  if (layer && slot && paintOfSlot(layer, slot)) setLayerPaint(layerId, slot, null)
  const own = CHARACTER_STYLES[path]
  if (layer?.props.type !== 'text' || !own) return
  const runs = styleRunsAt(layer.props.text, getState().currentTime) ?? []
  const isCovered = runs.some((run) => Object.keys(own).some((key) => run[key as keyof StylePatch] !== undefined))
  if (isCovered) textStyleActions.setTextRangeStyle(layerId, own)
}

export const paintActions: PaintActions = { setLayerPaint, uncoverProperty }
