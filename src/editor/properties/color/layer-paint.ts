import { interpolateKeyframes } from '../../../document/evaluation/keyframe-interpolation.ts'
import type { Layer, TextProps } from '../../../document/records/layer-types.ts'
import type { AnimatedProperty } from '../../../document/records/property-types.ts'
import type { Color, Paint, PaintType } from '../../../document/records/value-types.ts'
import { uniformRunStyle } from '../../../document/text/style-runs.ts'
import { styleSnapshotAt } from '../../../document/text/style-snapshots.ts'
import type { TextSelection } from '../../../document/text/text-selection.ts'
import { paintOfSlot } from '../../state/actions/paint.ts'
import { findActiveLayer } from '../../state/document-lookups.ts'
import { editorStore } from '../../state/editor-store.ts'
import type { PaintSlot } from '../../state/editor-store-types.ts'
import {
  endGradientsOnSelection,
  setPaintColorOnSelection,
  setPaintOnSelection,
} from '../../state/multi-edit/paint-edits.ts'
import { editTextOnSelection, setTextStyleOnSelection } from '../../state/multi-edit/text-edits.ts'
import { PAINT_SLOT_PATHS } from '../../state/properties/matching-properties.ts'
import { getPropertyAtPath } from '../../state/properties/property-access.ts'
import { isOnlyFaded } from '../../state/properties/value-edits.ts'
import { runInUndoBatch } from '../../state/undo-history.ts'
import { plainRecord } from '../../state/working-copy.ts'
import { panelTime } from '../rows/panel-time.ts'

export type TextSlot = 'textFill' | 'textStroke'

const WHITE: Color = { r: 1, g: 1, b: 1, a: 1 }
/** With it, characters that had a colour of their own take that of their text. */
const NO_OWN_FILL = { fill: null }

export const isTextSlot = (slot: PaintSlot): slot is TextSlot => slot === 'textFill' || slot === 'textStroke'
/** What the characters of a text keep the slot's paint in. */
export const runPaintKey = (slot: TextSlot) => (slot === 'textFill' ? 'fillPaint' : 'strokePaint')

/** Of a text that is keyed, with the style of the text that shows at the time. */
function textAt({ props }: Layer, time: number): TextProps | null {
  if (props.type !== 'text') return null
  const { text } = props
  const style = styleSnapshotAt(text, time)
  if (!style) return text
  const { styleRuns, fillPaint, strokePaint } = style
  const fill = text.fill.keyframes.length > 0 ? text.fill : { ...text.fill, value: style.fill }
  return { ...text, styleRuns, fillPaint, strokePaint, fill }
}

/** The characters that are selected while their text is edited in the picture. */
export function selectedTextRange(layerId: string): TextSelection | null {
  const { textEditLayerId, textEditSelection } = editorStore.getState()
  const isSelected = textEditLayerId === layerId && textEditSelection && textEditSelection.end > textEditSelection.start
  return isSelected ? textEditSelection : null
}

function textRange(layer: Layer, text: TextProps, time: number): TextSelection {
  return selectedTextRange(layer.id) ?? { start: 0, end: interpolateKeyframes(text.content, time).length }
}

/** The paint that is shown for a slot: of the selected characters where they share one. Null is a plain colour. */
export function shownPaint(layer: Layer, slot: PaintSlot): Paint | null {
  if (!isTextSlot(slot)) return paintOfSlot(layer, slot)
  const range = selectedTextRange(layer.id)
  const text = textAt(layer, panelTime())
  const key = runPaintKey(slot)
  const shared = range && uniformRunStyle(text?.styleRuns, range.start, range.end, key)
  return shared ?? text?.[key] ?? null
}

export const paintTypeOf = (layer: Layer, slot: PaintSlot): PaintType => shownPaint(layer, slot)?.type ?? 'solid'

/** The plain colour of a slot; null for a slot that the layer hasn't. */
export function paintColorOf(layer: Layer, slot: PaintSlot, time: number): Color | null {
  if (isTextSlot(slot)) {
    const text = textAt(layer, time)
    if (!text) return null
    const { start, end } = textRange(layer, text, time)
    if (slot === 'textStroke') return uniformRunStyle(text.styleRuns, start, end, 'strokeColor') ?? WHITE
    const shared = uniformRunStyle(text.styleRuns, start, end, 'fill')
    return shared ?? interpolateKeyframes(text.fill, time)
  }
  const property = getPropertyAtPath(layer, PAINT_SLOT_PATHS[slot]) as AnimatedProperty<Color> | null
  return property && interpolateKeyframes(property, time)
}

interface LayerPaintColor {
  layerId: string
  prop: PaintSlot
  color: Color
  time: number
  /** Gives up a gradient, or no paint, for the colour. */
  forceSolid?: boolean
}

/** Colours a slot of a layer, the selected characters of an edited text, and what is selected besides. */
export function setLayerPaintColor({ layerId, prop, color, time, forceSolid = false }: LayerPaintColor): void {
  const layer = findActiveLayer(editorStore.getState().project, layerId)
  if (!layer) return
  const text = isTextSlot(prop) ? textAt(layer, time) : null
  runInUndoBatch(() => {
    if (forceSolid) makeSolid(layer, prop, text)
    if (text && isTextSlot(prop)) colorText(layer, text, prop, color, time)
    else {
      const shown = paintColorOf(layer, prop, time)
      setPaintColorOnSelection(layerId, prop, color, time)
      if (prop !== 'stroke') colorWords(layerId, shown, color)
    }
  })
}

/** Also of the other selected layers, those with a gradient show the plain colour then. */
function makeSolid(layer: Layer, slot: PaintSlot, text: TextProps | null) {
  const key = slot === 'stroke' || slot === 'textStroke' ? 'strokePaint' : 'fillPaint'
  const selected = text && selectedTextRange(layer.id)
  if (selected) {
    // The other characters keep the paint of the text.
    const paint: Paint | null = text[key] ? { type: 'solid' } : null
    return editorStore.getState().setTextRangeStyle(layer.id, { [key]: paint }, selected)
  }
  if (paintTypeOf(layer, slot) === 'solid') endGradientsOnSelection(layer.id, slot)
  else setPaintOnSelection(layer.id, slot, null)
  setTextStyleOnSelection(layer.id, { [key]: null })
}

/** Words with a colour of their own get that of their text, or keep it where the text only fades. */
function colorWords(layerId: string, from: Color | null, to: Color, range?: TextSelection) {
  if (!from || !isOnlyFaded(from, to)) return setTextStyleOnSelection(layerId, NO_OWN_FILL, range)
  editTextOnSelection(layerId, (text) => {
    const runs = plainRecord(text.styleRuns)
    if (runs) text.styleRuns = runs.map((run) => (run.fill ? { ...run, fill: { ...run.fill, a: to.a } } : run))
  })
}

function colorText(layer: Layer, text: TextProps, slot: TextSlot, color: Color, time: number) {
  const selected = selectedTextRange(layer.id)
  const range = textRange(layer, text, time)
  const { setTextRangeStyle } = editorStore.getState()
  if (selected) setTextRangeStyle(layer.id, slot === 'textFill' ? { fill: color } : { strokeColor: color }, selected)
  else if (slot === 'textStroke') setTextStyleOnSelection(layer.id, { strokeColor: color }, range)
  else {
    const shown = paintColorOf(layer, slot, time)
    setPaintColorOnSelection(layer.id, slot, color, time)
    colorWords(layer.id, shown, color, range)
  }
}
