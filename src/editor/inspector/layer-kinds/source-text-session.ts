import { interpolateKeyframes } from '../../../document/evaluation/keyframe-interpolation.ts'
import type { TextSelection } from '../../../document/text/text-selection.ts'
import { isComposingKey } from '../../kit/key-events.ts'
import { findActiveLayer } from '../../state/document-lookups.ts'
import { editorStore } from '../../state/editor-store.ts'
import { connectTyping, endTypingRun } from '../../state/typing.ts'
import { panelTime } from '../../properties/rows/panel-time.ts'

/** What may be pressed without ending the selection, as it can change the selected characters. */
const STYLE_CONTROLS = '[data-fx-pinned="pinned:text"], [data-styles-text], [role="listbox"], [role="dialog"]'

const isSameRange = (a: TextSelection | null, b: TextSelection) => a?.start === b.start && a.end === b.end

/**
 * Keeps the text field of a layer and the layer the same, from when it is made until it is closed. What is selected in
 * the field is selected in the editor, so that styles go to these characters.
 */
export class SourceTextSession {
  readonly #box: HTMLTextAreaElement
  readonly #layerId: string
  readonly #listeners = new AbortController()
  readonly #stopFollowing: () => void

  constructor(box: HTMLTextAreaElement, layerId: string) {
    this.#box = box
    this.#layerId = layerId
    const { signal } = this.#listeners
    this.#follow()
    this.#stopFollowing = editorStore.subscribe(this.#follow)
    connectTyping(box, layerId, this.#readSelection, signal)
    box.addEventListener('focus', this.#readSelection, { signal })
    box.addEventListener('blur', endTypingRun, { signal })
    box.addEventListener('keydown', this.#pressKey, { signal })
    document.addEventListener('selectionchange', this.#readSelection, { signal })
    window.addEventListener('pointerdown', this.#pressElsewhere, { signal, capture: true })
  }

  close(): void {
    this.#stopFollowing()
    this.#listeners.abort()
    this.#endSelection()
  }

  readonly #follow = () => {
    const state = editorStore.getState()
    const props = findActiveLayer(state.project, this.#layerId)?.props
    if (props?.type !== 'text') return
    const box = this.#box
    const text = interpolateKeyframes(props.text.content, panelTime(state)).replaceAll(/\r\n?/g, '\n')
    if (box.value !== text) box.value = text
    const { textEditLayerId, textEditSelection: range } = state
    if (textEditLayerId !== this.#layerId || !range || document.activeElement === box) return
    if (!isSameRange(range, this.#range)) box.setSelectionRange(range.start, range.end)
  }

  get #range(): TextSelection {
    return { start: this.#box.selectionStart, end: this.#box.selectionEnd }
  }

  readonly #readSelection = () => {
    if (document.activeElement !== this.#box) return
    const { textEditLayerId, textEditSelection, enterTextEdit, setTextEditSelection } = editorStore.getState()
    const range = this.#range
    if (textEditLayerId !== this.#layerId) enterTextEdit(this.#layerId, range)
    else if (!isSameRange(textEditSelection, range)) setTextEditSelection(range)
  }

  /** Without the type tool, a press elsewhere ends the selection: later changes mean the whole text again. */
  readonly #pressElsewhere = ({ target }: PointerEvent) => {
    const isStyling = target instanceof Element && target.closest(STYLE_CONTROLS) !== null
    if (!isStyling) this.#endSelection()
  }

  #endSelection() {
    if (editorStore.getState().activeTool !== 'text') this.#endEditing()
  }

  #endEditing() {
    const { textEditLayerId, exitTextEdit } = editorStore.getState()
    if (textEditLayerId === this.#layerId) exitTextEdit()
  }

  readonly #pressKey = (event: KeyboardEvent) => {
    if (event.key !== 'Escape' || isComposingKey(event)) return
    event.preventDefault()
    this.#box.blur()
    // With the type tool, too, or the next tool's key would be typed into the text.
    this.#endEditing()
  }
}
