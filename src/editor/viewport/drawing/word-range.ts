import type { TextSelection } from '../../../document/text/text-selection.ts'

/** Words end at blanks and line breaks alone. */
const isSeparator = (character: string | undefined) => character === ' ' || character === '\n'

/** The word around an index, or the one that ends there; empty between two separators. */
export function wordRangeAt(text: string, index: number): TextSelection {
  const inWord = (at: number) => at >= 0 && at < text.length && !isSeparator(text[at])
  let start = Math.min(text.length, Math.max(0, index))
  if (!inWord(start) && inWord(start - 1)) start--
  let end = start
  while (inWord(start - 1)) start--
  while (inWord(end)) end++
  return { start, end }
}
