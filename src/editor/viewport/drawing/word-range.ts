import type { TextSelection } from '../../../document/text/text-selection.ts'

/** Words end at blanks of any kind and line breaks alone, so that dates, prices and addresses stay whole. */
const isSeparator = (character = '') => /[^\S\u00a0\u202f]/.test(character)
/** What stands around a word, and stays when another is typed in its place. */
const isMark = (character: string | undefined) =>
  character !== undefined && /[\p{Ps}\p{Pe}\p{Pi}\p{Pf}"'.,:;!?…¡¿、。，：；！？]/u.test(character)

/** The word around an index, or the one that ends there; empty between two separators. */
export function wordRangeAt(text: string, index: number): TextSelection {
  const inWord = (at: number) => at >= 0 && at < text.length && !isSeparator(text[at])
  let start = Math.min(text.length, Math.max(0, index))
  if (!inWord(start) && inWord(start - 1)) start--
  let end = start
  while (inWord(start - 1)) start--
  while (inWord(end)) end++
  let [first, last] = [start, end]
  while (first < last && isMark(text[first])) first++
  while (first < last && isMark(text[last - 1])) last--
  return first < last ? { start: first, end: last } : { start, end }
}
