import { interpolateKeyframes } from '../../../document/evaluation/keyframe-interpolation.ts'
import { isLayerActiveAt, isLayerDrawn } from '../../../document/geometry/draw-rules.ts'
import { hitTestLayers, isFadedOut, isSeenThrough } from '../../../document/layers/hit-test.ts'
import { staticProperty } from '../../../document/layers/layer-factory.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import type { TextSelection } from '../../../document/text/text-selection.ts'
import { findLayer } from '../../state/document-lookups.ts'
import { editorStore } from '../../state/editor-store.ts'
import { styleRunsAfterTextEdit } from '../../state/typed-text-style.ts'
import { runInUndoBatch } from '../../state/undo-history.ts'
import type { BoxDrag, DragScene } from '../drawing/box-drag.ts'
import { TextCarets } from '../drawing/text-carets.ts'
import { fitFontSizeToBox } from './fit-font-size.ts'

const store = () => editorStore.getState()

/**
 * The topmost layer that is seen there, but the edited text first: nulls, grades and stencils are clicked through. A
 * selected text is also found while it is faded out.
 */
function seenLayerUnder({ comp, project, time }: DragScene, point: Vec2): Layer | null {
  const { textEditLayerId, selectedLayerIds } = store()
  const edited = textEditLayerId ? hitTestLayers(comp, project, point, time, [textEditLayerId]) : null
  const shown = comp.layers.filter((layer) => !layer.isNull && !isSeenThrough(layer, comp, project, point, time))
  const seen = edited ?? hitTestLayers(comp, project, point, time, new Set(shown.map(({ id }) => id)))
  if (seen?.type === 'text') return seen
  const selected = hitTestLayers(comp, project, point, time, selectedLayerIds)
  return selected?.type === 'text' && isFadedOut(selected, comp, time) ? selected : seen
}

interface TextPress {
  point: Vec2
  /** 2 for a double click, and so on. */
  clicks: number
  shiftKey: boolean
}

/** What a press with the type tool begins: selecting in the text there, or a new text. */
export function pressWithTypeTool(scene: DragScene, press: TextPress): BoxDrag {
  const hit = seenLayerUnder(scene, press.point)
  if (hit?.type !== 'text') return new TextBoxDrag(scene, press.point, hit)
  return selectionDrag(scene, hit, press) ?? new TextBoxDrag(scene, press.point, hit)
}

/** By characters, after a double click by words, and after a triple click all of it. */
function selectionDrag(
  { comp, time }: DragScene,
  layer: Layer,
  { point, clicks, shiftKey }: TextPress,
): BoxDrag | null {
  const carets = TextCarets.of(comp, layer, time)
  const rangeAt = (at: Vec2): TextSelection | null => {
    if (clicks > 2) return { start: 0, end: carets!.length }
    if (clicks === 2) return carets!.wordAt(at)
    const index = carets!.indexAt(at)
    return index === null ? null : { start: index, end: index }
  }
  const pressed = carets && rangeAt(point)
  if (!pressed) return null
  const { textEditLayerId, textEditSelection, enterTextEdit } = store()
  const isEdited = textEditLayerId === layer.id
  const anchor = isEdited && shiftKey && textEditSelection ? farEndOf(textEditSelection, pressed.start) : pressed
  const extendTo = ({ start, end }: TextSelection) =>
    store().setTextEditSelection({ start: Math.min(anchor.start, start), end: Math.max(anchor.end, end) })
  if (!isEdited) enterTextEdit(layer.id, pressed)
  extendTo(pressed)
  return {
    threshold: 1,
    update({ point: at }) {
      const range = rangeAt(at)
      if (range) extendTo(range)
      return { cursor: 'text' }
    },
  }
}

/** The end of a selection that stays when Shift and a press move the other. */
function farEndOf({ start, end }: TextSelection, index: number): TextSelection {
  const far = Math.abs(index - start) < Math.abs(index - end) ? end : start
  return { start: far, end: far }
}

const NEW_TEXT = 'Text'
const SMALLEST_BOX = 16

/** Draws the box of a new text, whose letters fill it. Without a drag it is a click. */
class TextBoxDrag implements BoxDrag {
  readonly threshold = 3
  readonly #start: Vec2
  readonly #hit: Layer | null
  readonly #isAllowed: boolean
  readonly #selectedBefore = store().selectedLayerIds
  #layerId: string | null = null

  constructor({ comp, time }: DragScene, start: Vec2, hit: Layer | null) {
    this.#start = start
    this.#hit = hit
    // The drag takes the selection off a text that is seen here, but not off a hidden or an earlier title.
    const hasText = store().selectedLayerIds.some((id) => {
      const layer = findLayer(comp, id)
      return layer?.type === 'text' && isLayerActiveAt(layer, time) && isLayerDrawn(layer, comp)
    })
    this.#isAllowed = hit?.type !== 'text' && !store().textEditLayerId && !hasText
  }

  update({ point: { x, y } }: { point: Vec2 }) {
    if (!this.#isAllowed) return {}
    const { x: startX, y: startY } = this.#start
    const size = {
      x: Math.max(SMALLEST_BOX, Math.abs(x - startX)),
      y: Math.max(SMALLEST_BOX, Math.abs(y - startY)),
    }
    runInUndoBatch(() => {
      this.#layerId ??= createText()
      store().updateLayer(this.#layerId, ({ props, transform }) => {
        if (props.type !== 'text') return
        const { text } = props
        text.boxSize = staticProperty(size)
        text.fontSize = staticProperty(fitFontSizeToBox(text.content.value, text, size))
        transform.position = staticProperty({ x: (startX + x) / 2, y: (startY + y) / 2 })
      })
    })
    return {}
  }

  end() {
    const { enterTextEdit, exitTextEdit, selectLayers } = store()
    if (this.#layerId) return enterTextEdit(this.#layerId, { start: 0, end: NEW_TEXT.length })
    // A text whose letters can't be found from here.
    if (this.#hit?.type === 'text') return enterTextEdit(this.#hit.id)
    exitTextEdit()
    selectLayers([])
  }

  cancel() {
    store().selectLayers(this.#selectedBefore)
  }
}

function createText(): string {
  const { addLayer, updateLayer, currentTime } = store()
  const id = addLayer('text')
  updateLayer(id, ({ props }) => {
    if (props.type !== 'text') return
    const { text } = props
    const before = interpolateKeyframes(text.content, currentTime)
    if (before !== NEW_TEXT) text.content = staticProperty(NEW_TEXT)
    text.styleRuns = styleRunsAfterTextEdit(id, text.styleRuns, '', NEW_TEXT)
  })
  return id
}
