import type { BuildingBlock } from './building-blocks.ts'

/** In characters. */
export interface TextRange {
  readonly start: number
  readonly end: number
}

const isUntouched = (text: string) => text.trim() === 'value'

/** What something inserted into a formula replaces: all of a new one, else the selection, else nothing at its end. */
export function formulaInsertRange(text: string, selection: TextRange | null | undefined): TextRange {
  if (isUntouched(text)) return { start: 0, end: text.length }
  const start = Math.min(Math.max(0, selection?.start ?? text.length), text.length)
  return { start, end: Math.min(Math.max(start, selection?.end ?? start), text.length) }
}

/** The formula with the block in it. What the block wraps is selected; otherwise the caret stands behind it. */
export function withBuildingBlock(
  text: string,
  selection: TextRange | null,
  { code, input, fallback }: BuildingBlock,
): { text: string; selection: TextRange } {
  const { start, end } = formulaInsertRange(text, selection)
  const around = (inserted: string) => text.slice(0, start) + inserted + text.slice(end)
  if (!input) return { text: around(code), selection: { start: start + code.length, end: start + code.length } }
  const argument = (isUntouched(text) && fallback) || text.slice(start, end) || fallback || 'value'
  const place = code.search(/\bvalue\b/)
  const from = start + place + 1
  return {
    text: around(`${code.slice(0, place)}(${argument})${code.slice(place + 'value'.length)}`),
    selection: { start: from, end: from + argument.length },
  }
}
