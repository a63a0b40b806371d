/*
 * Sets and clears the paints of shapes, solids and texts, and takes away whatever hides a plain
 * value. A slot is resolved by paintHolder to a record and the member in it, which reading,
 * writing and deleting share. setLayerPaint first notes the paint for new layers, then writes it,
 * and both steps give an invisible stroke a width. uncoverProperty works from the styles shown at
 * a given time, and makes no change when nothing covers the value. Texts are edited through
 * helpers that take a callback, since what is shown may come from a keyframe.
 */
import type { Layer, StyleRun } from '../../../document/records/layer-types.ts'
import { shapePropsOf } from '../../../document/records/value-predicates.ts'
import type { Paint } from '../../../document/records/value-types.ts'
import { applyRunStyle, type StylePatch, uniformRunStyle } from '../../../document/text/style-runs.ts'
import { styleSnapshotAt } from '../../../document/text/style-snapshots.ts'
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
import { editTextStyle, NEW_STROKE_WIDTH } from './property-values.ts'
import { wholeTextRange } from './text-styles.ts'

interface PaintActions {
  /** Null leaves the layer's plain colour. A stroke without a width gets one when it is painted. */
  setLayerPaint: (layerId: string, slot: PaintSlot, paint: Paint | null) => void
  /** Lets a value of the whole layer be seen at a time: a gradient, and styles of single characters, give way to it. */
  uncoverProperty: (layerId: string, path: string, time: number) => void
}

/**
 * Says under which kind and side rememberPaint files a slot; the order of each pair is that of its
 * first two arguments.
 */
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
  // Gives back the record together with the member's name and not the paint itself, so that
  // writePaint can also assign to it or delete it.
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
  // Copied, so that the layer doesn't share a record with the caller or with what was remembered.
  if (paint) record[member] = copyRecord(paint)
  else delete record[member]
  // Holds for null too: going back to the plain colour also shows the stroke, so it needs a width
  // just as a gradient does. A paint of type "none" leaves the width as it is.
  if (paint?.type !== 'none') giveStrokeWidth(layer, slot)
}

function giveStrokeWidth(layer: Layer, slot: PaintSlot) {
  const shape = shapePropsOf(layer)
  // The width is measured at the playhead, but the plain value is what gets written.
  if (slot === 'stroke' && shape && layerStrokeWidthAt(layer, getState().currentTime) === 0) {
    shape.strokeWidth.value = NEW_STROKE_WIDTH
  }
  if (slot !== 'textStroke' || layer.props.type !== 'text') return
  const { text } = layer.props
  const { start, end } = wholeTextRange(text)
  const runs = plainRecord(text.styleRuns)
  // A width other than zero that the whole text shares is kept. With any other answer, the new
  // width is laid over the text from start to end.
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
  // Works on the layer as it was before the change, where a width of 0 still tells that the stroke
  // is new. The check above keeps a slot that the layer lacks from being remembered.
  rememberSlotPaint(target, slot, paint)
  changeLayer(layerId, (layer) => {
    if (layer.props.type !== 'text') return writePaint(layer, slot, paint)
    editShownText(layerId, layer.props.text, () => writePaint(layer, slot, paint))
  })
}

/** What single characters can have in place of a value of their text. */
const CHARACTER_STYLES: Readonly<Record<string, StylePatch>> = {
  'props.text.fontSize': { fontSize: null },
  'props.text.letterSpacing': { tracking: null },
  'props.text.fill': { fill: null, fillPaint: null },
}

function uncoverProperty(layerId: string, path: string, time: number) {
  const slot = paintSlotOfPath(path)
  // A path without character styles gives an empty record, so isOwn finds nothing and just the
  // paint can be in the way.
  const own = CHARACTER_STYLES[path] ?? {}
  const isOwn = (run: StyleRun) => Object.keys(own).some((key) => run[key as keyof StylePatch] !== undefined)
  const present = findActiveLayer(getState().project, layerId)
  // The snapshot at the time goes before the text's own record, since those are the runs that are
  // seen then.
  const shown =
    present?.props.type === 'text' ? (styleSnapshotAt(present.props.text, time) ?? present.props.text) : null
  const runs = shown?.styleRuns ?? []
  const isPainted = present && slot && (shown ? shown.fillPaint : paintOfSlot(present, slot))
  // Leaves before changeLayer, so asking for a value that is already visible makes no edit.
  if (!isPainted && !runs.some(isOwn)) return
  changeLayer(layerId, (layer) =>
    editTextStyle(layer, path, time, () => {
      if (isPainted) writePaint(layer, slot, null)
      if (layer.props.type !== 'text') return
      // Reaches to the furthest end of the runs: with runs that end at 4 and 9 the range is 0 to
      // 9. The extra 0 keeps Math.max from giving -Infinity when there are no runs.
      layer.props.text.styleRuns = applyRunStyle(runs, 0, Math.max(0, ...runs.map(({ end }) => end)), own)
    }),
  )
}

export const paintActions: PaintActions = { setLayerPaint, uncoverProperty }
