import type { IndentContext } from '@codemirror/language'
import type { EditorState, Text } from '@codemirror/state'
import { scanFormulaTokens } from './scan-tokens.ts'

interface BracketInfo {
  /** From 0; -1 for a closing bracket that closes nothing. */
  depth: number
  /** Where its partner stands. */
  match?: number
  isOpening: boolean
}

const CLOSING: ReadonlyMap<string, string> = new Map([
  ['(', ')'],
  ['[', ']'],
  ['{', '}'],
])

const known = new WeakMap<Text, ReadonlyMap<number, BracketInfo>>()

/** By offset, in the order of the text. Those in strings, comments and layer references don't count. */
export function formulaBracketMap(document: Text): ReadonlyMap<number, BracketInfo> {
  const cached = known.get(document)
  if (cached) return cached
  const brackets = new Map<number, BracketInfo>()
  const open: { from: number; closing: string }[] = []
  for (const { from, code } of scanFormulaTokens(document.toString())) {
    const closing = CLOSING.get(code)
    if (closing) {
      brackets.set(from, { depth: open.length, isOpening: true })
      open.push({ from, closing })
    } else if (open.at(-1)?.closing === code) {
      const match = open.pop()!.from
      brackets.get(match)!.match = from
      brackets.set(from, { depth: open.length, match, isOpening: false })
    } else if (/^[)\]}]$/.test(code)) {
      brackets.set(from, { depth: -1, isOpening: false })
    }
  }
  known.set(document, brackets)
  return brackets
}

/** In columns: one level for each line that leaves brackets open. */
export function formulaIndentService(context: IndentContext, position: number): number {
  const { doc } = context.state
  const lines = new Set<number>()
  for (const [from, { isOpening, match = Infinity }] of formulaBracketMap(doc)) {
    if (isOpening && from < position && match >= position) lines.add(doc.lineAt(from).number)
  }
  const isClosing = /^\s*[)\]}]/.test(context.textAfterPos(position))
  return Math.max(0, lines.size - (isClosing ? 1 : 0)) * context.unit
}

export function formulaFoldService({ doc }: EditorState, lineStart: number, lineEnd: number) {
  for (const [from, { match = -1 }] of formulaBracketMap(doc)) {
    if (from >= lineStart && from < lineEnd && match > lineEnd) return { from: from + 1, to: match }
  }
  return null
}
