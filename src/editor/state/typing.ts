import { interpolateKeyframes } from '../../document/evaluation/keyframe-interpolation.ts'
import type { TextSelection } from '../../document/text/text-selection.ts'
import { editorStore } from './editor-store.ts'
import { setValueAtTime } from './properties/property-access.ts'
import { editShownText } from './properties/shown-keyframe.ts'
import { styleRunsAfterTextEdit } from './typed-text-style.ts'
import { withoutRecording } from './undo-history.ts'
import { plainRecord } from './working-copy.ts'

/** Text from other programs has line breaks that would be drawn as blanks. */
export const withPlainBreaks = (text: string): string => text.replaceAll(/\r\n?|[\v\u2028\u2029]/g, '\n')

/** A longer rest begins a new undo step. */
const REST_MS = 1500

const REPLACES_SELECTION: ReadonlySet<string> = new Set(['insertText', 'insertLineBreak', 'insertFromPaste'])

type TypingKind = 'insert' | 'delete'

interface TypingRun {
  kind: TypingKind
  layerId: string
  /** Of the document after the last change: any other change ends the run. */
  docVersion: number
  atMs: number
}

let run: TypingRun | null = null

/** To be called when the caret goes elsewhere: what is typed there is another undo step. */
export function endTypingRun(): void {
  run = null
}

function kindOf(inputType: string): TypingKind | null {
  if (inputType === 'insertText' || inputType === 'insertCompositionText' || inputType === 'insertLineBreak') {
    return 'insert'
  }
  return inputType.startsWith('deleteContent') || inputType.startsWith('deleteWord') ? 'delete' : null
}

/**
 * Gives the layer the text that its field has now. Letters typed in one go are one undo step, and so are deleted ones;
 * a new line begins another, and pasting is one by itself.
 */
function writeTypedText(layerId: string, content: string, inputType: string, selected: TextSelection | null): void {
  const kind = kindOf(inputType)
  const now = performance.now()
  const continues =
    run !== null &&
    inputType !== 'insertLineBreak' &&
    run.kind === kind &&
    run.layerId === layerId &&
    run.docVersion === editorStore.getState().docVersion &&
    now - run.atMs < REST_MS
  if (continues) withoutRecording(() => replaceText(layerId, content, selected))
  else replaceText(layerId, content, selected)
  run = kind && { kind, layerId, docVersion: editorStore.getState().docVersion, atMs: now }
}

function replaceText(layerId: string, content: string, selected: TextSelection | null) {
  const { currentTime, updateLayer } = editorStore.getState()
  updateLayer(layerId, ({ props }) => {
    if (props.type !== 'text') return
    const { text } = props
    const before = interpolateKeyframes(plainRecord(text.content), currentTime)
    editShownText(layerId, text, () => {
      text.styleRuns = styleRunsAfterTextEdit(layerId, plainRecord(text.styleRuns), before, content, selected)
      setValueAtTime(text.content, content, currentTime)
    })
  })
}

/**
 * Writes what is typed in the field to the layer, and gives the editor the undo and redo that are asked for in it.
 * `onTyped` runs after each change.
 */
export function connectTyping(
  field: HTMLTextAreaElement,
  layerId: string,
  onTyped: () => void,
  signal: AbortSignal,
): void {
  /** Where typing has left the caret. */
  let typedCaret = -1
  /** What the next input takes the place of, where that is the selection. */
  let selected: TextSelection | null = null

  function prepare(event: InputEvent) {
    const { undo, redo } = editorStore.getState()
    const step = event.inputType === 'historyUndo' ? undo : event.inputType === 'historyRedo' ? redo : null
    if (step) {
      event.preventDefault()
      step()
    }
    const { selectionStart, selectionEnd } = field
    selected = REPLACES_SELECTION.has(event.inputType) ? { start: selectionStart, end: selectionEnd } : null
    if (!event.isComposing && (selectionStart !== selectionEnd || selectionStart !== typedCaret)) endTypingRun()
  }

  function write(event: Event) {
    const text = withPlainBreaks(field.value)
    if (text !== field.value) {
      const { selectionStart, selectionEnd } = field
      field.value = text
      field.setSelectionRange(selectionStart, selectionEnd)
    }
    typedCaret = field.selectionStart
    writeTypedText(layerId, field.value, (event as InputEvent).inputType, selected)
    onTyped()
  }

  field.addEventListener('beforeinput', prepare, { signal })
  field.addEventListener('input', write, { signal })
}
