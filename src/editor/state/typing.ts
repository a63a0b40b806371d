import { interpolateKeyframes } from '../../document/evaluation/keyframe-interpolation.ts'
import type { CharacterStyle } from '../../document/records/layer-types.ts'
import { diffText, styleAtIndex } from '../../document/text/style-runs.ts'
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

interface DeletedText {
  at: number
  style: CharacterStyle
}

interface TypingRun {
  kind: TypingKind
  layerId: string
  /** Of the document after the last change: any other change ends the run. */
  docVersion: number
  atMs: number
  /** What was just deleted. New cents that are typed in its place are raised like the old ones. */
  deleted: DeletedText | null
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
  const last = run?.layerId === layerId && run.docVersion === editorStore.getState().docVersion ? run : null
  const continues = inputType !== 'insertLineBreak' && last?.kind === kind && now - last.atMs < REST_MS
  const replace = () => replaceText(layerId, content, selected, last?.deleted ?? null)
  const deleted = continues ? withoutRecording(replace) : replace()
  run = kind && { kind, layerId, docVersion: editorStore.getState().docVersion, atMs: now, deleted }
}

/** Answers what it has deleted, if it wrote nothing. */
function replaceText(
  layerId: string,
  content: string,
  selected: TextSelection | null,
  earlier: DeletedText | null,
): DeletedText | null {
  const { currentTime, updateLayer } = editorStore.getState()
  let deleted: DeletedText | null = null
  updateLayer(layerId, ({ props }) => {
    if (props.type !== 'text') return
    const { text } = props
    const before = interpolateKeyframes(plainRecord(text.content), currentTime)
    editShownText(layerId, text, () => {
      const runs = plainRecord(text.styleRuns)
      const { at, inserted } = diffText(before, content)
      if (inserted === 0) deleted = { at, style: styleAtIndex(runs, at) }
      const replaced = earlier?.at === at ? earlier.style : undefined
      text.styleRuns = styleRunsAfterTextEdit(layerId, runs, before, content, selected, replaced)
      setValueAtTime(text.content, content, currentTime)
    })
  })
  return deleted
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
