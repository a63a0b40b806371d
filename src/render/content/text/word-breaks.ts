import { isCaretBoundary } from './carets.ts'

const SOFT_HYPHEN = '\u00ad'
const ZERO_WIDTH_SPACE = '\u200b'
const WRITTEN_HYPHEN = /[\p{L}\p{M}\p{Nd}][-\u2010\u2013\u2014\u05be]$/u
const LETTER = /^[\p{L}\p{Nd}]/u
/** Lines may end beside any of them. */
const AFTER_IDEOGRAPH = /[\p{scx=Han}\p{scx=Hiragana}\p{scx=Katakana}\p{sc=Hangul}]$/u
const BEFORE_IDEOGRAPH = /^[\p{scx=Han}\p{scx=Hiragana}\p{scx=Katakana}\p{sc=Hangul}]/u
/** They have words, but no blanks between them. */
const UNSPACED = /[\p{sc=Thai}\p{sc=Lao}\p{sc=Khmer}\p{sc=Myanmar}]/u
/** Closing marks, and in Japanese small letters and signs that lengthen or repeat the letter before. */
const NEVER_FIRST =
  /^[\p{Pe}\p{Pf}、。，．・：；？！…‥,.:;?!%％ー々ゝゞヽヾぁぃぅぇぉっゃゅょゎァィゥェォッャュョヮヵヶๆໆ]/u
const NEVER_LAST = /[\p{Ps}\p{Pi}]$/u

const LONGEST_WORD = 32

export interface WordBreak {
  end: number
  /** One is to be drawn there. */
  hyphen: boolean
}

/**
 * The last place, up to an index, where something without blanks may be parted: at its own hyphens, beside ideographs,
 * and between the words of scripts that don't space them. Null when there is none.
 */
export function lastWordBreak(text: string, limit: number, hyphenFits: (end: number) => boolean): WordBreak | null {
  // Texts without blanks may be pages long.
  const reached = text.slice(0, limit + LONGEST_WORD)
  const words = UNSPACED.test(reached) ? wordStarts(reached) : null
  for (let end = limit; end > 0; end--) {
    if (!isCaretBoundary(text, end)) continue
    const before = text.slice(Math.max(0, end - 4), end)
    const after = text.slice(end, end + 2)
    if (before.endsWith(SOFT_HYPHEN)) {
      if (hyphenFits(end)) return { end, hyphen: true }
    } else if (before.endsWith(ZERO_WIDTH_SPACE) || (WRITTEN_HYPHEN.test(before) && LETTER.test(after))) {
      return { end, hyphen: false }
    } else if (!NEVER_FIRST.test(after) && !NEVER_LAST.test(before)) {
      const isFree = AFTER_IDEOGRAPH.test(before) || BEFORE_IDEOGRAPH.test(after) || words?.has(end)
      if (isFree) return { end, hyphen: false }
    }
  }
  return null
}

let segmenter: Intl.Segmenter | null = null

function wordStarts(text: string): ReadonlySet<number> {
  // Making one takes longer than many lines do.
  segmenter ??= new Intl.Segmenter('th', { granularity: 'word' })
  return new Set(Array.from(segmenter.segment(text), ({ index }) => index))
}
