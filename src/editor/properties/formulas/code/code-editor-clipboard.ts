import type { EditorState, Line } from '@codemirror/state'
import { EditorView } from '@codemirror/view'
import { runEditingCommand } from '../../../kit/clipboard/text-field-keys.ts'

interface CodeEditorClipboardRecord {
  text: string
  /** Whole lines, as nothing was selected. */
  linewise: boolean
}

/** Of the last copy or cut; it also stands in where the page may not read the clipboard. */
let lastRecord: CodeEditorClipboardRecord | null = null

export const hasSelectedText = ({ selection }: EditorState) => selection.ranges.some(({ empty }) => !empty)

function linesOfCursors({ doc, selection }: EditorState): Line[] {
  const numbers = new Set(selection.ranges.map(({ head }) => doc.lineAt(head).number))
  return [...numbers].map((number) => doc.line(number))
}

function recordOf(state: EditorState): CodeEditorClipboardRecord {
  const linewise = !hasSelectedText(state)
  const texts = linewise
    ? [...linesOfCursors(state).map(({ text }) => text), '']
    : state.selection.ranges.filter(({ empty }) => !empty).map(({ from, to }) => state.sliceDoc(from, to))
  return { text: texts.join(state.lineBreak), linewise }
}

async function writeClipboard(record: CodeEditorClipboardRecord): Promise<void> {
  lastRecord = record
  let isWritten = false
  function write(event: ClipboardEvent) {
    event.clipboardData?.setData('text/plain', record.text)
    event.preventDefault()
    event.stopImmediatePropagation()
    isWritten = true
  }
  document.addEventListener('copy', write, true)
  runEditingCommand('copy')
  document.removeEventListener('copy', write, true)
  if (!isWritten) await navigator.clipboard?.writeText(record.text).catch(() => {})
}

async function readClipboard(): Promise<string | undefined> {
  return (await navigator.clipboard?.readText().catch(() => undefined)) ?? lastRecord?.text
}

const linesToPaste = (state: EditorState, text: string) =>
  lastRecord?.linewise && lastRecord.text === text.replaceAll('\r\n', '\n') && !hasSelectedText(state)
    ? { changes: linesOfCursors(state).map(({ from }) => ({ from, insert: text })) }
    : null

const PASTE = { userEvent: 'input.paste', scrollIntoView: true }

/** Keeps the keys and the menu in step: lines copied with one are pasted as lines with the other. */
export const codeEditorClipboardHandlers = EditorView.domEventHandlers({
  copy(event, { state }) {
    lastRecord = recordOf(state)
    return putLines(event, lastRecord)
  },
  cut(event, view) {
    lastRecord = recordOf(view.state)
    if (!putLines(event, lastRecord)) return false
    removeCut(view)
    return true
  },
  paste({ clipboardData }, view) {
    const lines = linesToPaste(view.state, clipboardData?.getData('text/plain') ?? '')
    if (lines) view.dispatch(lines, PASTE)
    return lines !== null
  },
})

/** The component would leave out the last line break, and so copy another text than the menu does. */
function putLines({ clipboardData }: ClipboardEvent, { text, linewise }: CodeEditorClipboardRecord): boolean {
  if (linewise) clipboardData?.setData('text/plain', text)
  return linewise && clipboardData !== null
}

function removeCut(view: EditorView): void {
  const { state } = view
  const withBreak = ({ from, to }: Line) =>
    to < state.doc.length ? { from, to: to + 1 } : { from: Math.max(0, from - 1), to }
  const removal = hasSelectedText(state)
    ? state.replaceSelection('')
    : { changes: linesOfCursors(state).map(withBreak) }
  view.dispatch(removal, { userEvent: 'delete.cut', scrollIntoView: true })
}

/** Without a selection, the lines of the cursors. Never fails. */
export function copyFromCodeEditor(view: EditorView): Promise<void> {
  view.focus()
  return writeClipboard(recordOf(view.state))
}

export function cutFromCodeEditor(view: EditorView): Promise<void> {
  const written = copyFromCodeEditor(view)
  removeCut(view)
  return written
}

/** Lines that were copied as such land above the cursors. Never fails. */
export async function pasteIntoCodeEditor(view: EditorView): Promise<void> {
  view.focus()
  if (document.execCommand('paste')) return
  const text = await readClipboard()
  if (text) view.dispatch(linesToPaste(view.state, text) ?? view.state.replaceSelection(text), PASTE)
}
