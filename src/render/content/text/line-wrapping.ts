import type { StyleRun, VerticalAlign } from '../../../document/records/layer-types.ts'
import { caretBoundaryAfter, caretBoundaryBefore } from './carets.ts'
import { TextStyles } from './character-styles.ts'
import { lastWordBreak, type WordBreak } from './word-breaks.ts'
import type { TextBaseStyle, TextLayout, TextLine, TextMeasure } from './text-types.ts'

/** Characters measured at first when a word may be far longer than its line. */
const FIRST_PROBE = 128
/**
 * Ends in a letter or a digit, but not of the scripts that break anywhere or never hyphenate. A soft hyphen for which
 * there was no room may follow.
 */
const HYPHENATED =
  /(?![\p{scx=Han}\p{scx=Hiragana}\p{scx=Katakana}\p{sc=Hangul}\p{sc=Thai}\p{sc=Lao}\p{sc=Khmer}\p{sc=Myanmar}\p{sc=Tibetan}\p{sc=Arabic}])[\p{L}\p{Nd}]\p{M}*\u00ad?$/u

/** With the signs around them, as those of prices, times and years, and with the blanks that group digits. */
const NUMBERS =
  /(?:\p{Lu}{1,3}(?=\p{Sc}))?[\p{Sc}\p{Sm}\p{Ps}\p{Pi}\p{Pd}#§"']*\d(?:[\d.,:'’]|\p{Sc}(?=\d)|[\u00a0\u202f](?=[\d\p{Sc}%]))*(?:[\p{Sm}\p{P}]|°(?:[CF](?!\p{L}))?|\p{Sc}(?!\d))*/gu
/** What is left of a shorter one on a line would be read as another number. */
const LONGEST_WHOLE_NUMBER = 14

/**
 * Breaks the content into lines. The blanks at a break belong to neither line. A word that is wider than a line is
 * parted where it may be, else cut, with a hyphen where its script has them; short numbers stay whole and stand out.
 */
export function wrapTextLines(measure: TextMeasure, content: string, maxWidth?: number): TextLine[] {
  const lines: TextLine[] = []
  let start = 0
  for (const paragraph of content.split('\n')) {
    if (maxWidth === undefined || measure(paragraph, start) <= maxWidth) {
      lines.push({ text: paragraph, start, end: start + paragraph.length })
    } else {
      lines.push(...wrapParagraph(measure, paragraph, start, maxWidth))
    }
    start += paragraph.length + 1
  }
  return lines
}

function* wrapParagraph(measure: TextMeasure, text: string, start: number, maxWidth: number): Generator<TextLine> {
  const lineOf = (from: number, to: number) => ({ text: text.slice(from, to), start: start + from, end: start + to })
  const isTooWide = (from: number, to: number) => {
    for (let end = from + FIRST_PROBE; end < to; end = from + 2 * (end - from)) {
      if (measure(text.slice(from, end), start + from) > maxWidth) return true
    }
    return measure(text.slice(from, to), start + from) > maxWidth
  }
  let from = 0
  let to = 0
  for (let scan = 0; scan < text.length; scan = to) {
    let word = scan
    while (text[word] === ' ') word++
    const space = text.indexOf(' ', word)
    const wordEnd = space < 0 ? text.length : space
    if (to > from && isTooWide(from, wordEnd)) {
      yield lineOf(from, to)
      from = word
    }
    to = wordEnd
    while (to - from > 1 && isTooWide(from, to)) {
      const rest = text.slice(from, to)
      const headWith = (ending: string) =>
        headThatFits(rest, (part) => measure(part + ending, start + from) <= maxWidth)
      const plain = headWith('')
      if (plain === rest.length) break
      const hyphenFits = (end: number) => measure(`${rest.slice(0, end)}-`, start + from) <= maxWidth
      const place = lastWordBreak(rest, plain, hyphenFits) ?? breakBesideNumber(text, from, from + plain, hyphenFits)
      if (place?.end === rest.length) break
      const hyphen = place?.hyphen ?? HYPHENATED.test(rest.slice(0, plain))
      const head = place?.end ?? (hyphen ? headWith('-') : plain)
      yield { ...lineOf(from, from + head), hyphen }
      from += head
    }
  }
  yield lineOf(from, to)
}

/** Before the short number that a cut would part, or after it where it begins the line; null when there is none. */
function breakBesideNumber(
  text: string,
  from: number,
  cut: number,
  hyphenFits: (end: number) => boolean,
): WordBreak | null {
  const seenFrom = Math.max(0, cut - LONGEST_WHOLE_NUMBER)
  for (const { 0: number, index } of text.slice(seenFrom, cut + LONGEST_WHOLE_NUMBER).matchAll(NUMBERS)) {
    const end = seenFrom + index + number.length - from
    if (end < cut - from) continue
    // A dash that ended the line before is no part of it, but the rest of a number that was cut there isn't whole.
    const start = Math.max(0, seenFrom + index - from)
    const isRest = /\d/.test(text.slice(seenFrom + index, from))
    if (isRest || start >= cut - from || number.length > LONGEST_WHOLE_NUMBER) return null
    if (start === 0 || end === cut - from) return { end, hyphen: false }
    return { end: start, hyphen: HYPHENATED.test(text.slice(from, from + start)) && hyphenFits(start) }
  }
  return null
}

/** The longest head of a word that fits, whole characters and at least one. */
function headThatFits(word: string, fits: (part: string) => boolean): number {
  let low = 1
  let high = 2
  while (high < word.length && fits(word.slice(0, high))) {
    low = high
    high *= 2
  }
  high = Math.min(high, word.length)
  while (high - low > 1) {
    const middle = (low + high) >> 1
    if (fits(word.slice(0, middle))) low = middle
    else high = middle
  }
  return caretBoundaryBefore(word, low) || caretBoundaryAfter(word, 1)
}

/** The content's lines with their heights; only box text has a width. */
export function layoutTextLines(
  measure: TextMeasure,
  base: TextBaseStyle,
  styleRuns: readonly StyleRun[] | null | undefined,
  content: string,
  maxWidth?: number,
): TextLayout {
  return stackLines(new TextStyles(base, styleRuns), wrapTextLines(measure, content, maxWidth))
}

export function stackLines(styles: TextStyles, lines: TextLine[]): TextLayout {
  const heights = lines.map((line) => lineHeight(styles, line))
  let totalHeight = 0
  const tops = heights.map((height) => (totalHeight += height) - height)
  return { lines, heights, tops, totalHeight }
}

/** The lines of a finished text as far as there is content for them. They keep their places, and words their lines. */
export function linesSoFar(layout: TextLayout, content: string): TextLayout {
  const lines = layout.lines
    .filter(({ start }) => start <= content.length)
    .map((line) => {
      const text = content.slice(line.start, line.end)
      const isFinished = line.end < content.length || (line.end === content.length && !line.hyphen)
      return isFinished ? { ...line, text } : { text, start: line.start, end: line.start + text.length, whole: line }
    })
  const { heights, tops } = layout
  return { ...layout, lines, heights: heights.slice(0, lines.length), tops: tops.slice(0, lines.length) }
}

/** As high as its largest character asks for; small raised and lowered ones count in full. */
function lineHeight(styles: TextStyles, { text, start }: TextLine): number {
  const heights = styles.segments(text, start).map(({ style }) => style.fontSize * style.leading)
  return Math.max(...heights)
}

/** Moves the lines down in a box that has room left. */
export function alignTextVertically(
  layout: TextLayout,
  boxHeight: number,
  verticalAlign: VerticalAlign | undefined,
): TextLayout {
  const spare = boxHeight - layout.totalHeight
  if (!verticalAlign || verticalAlign === 'top' || spare <= 0) return layout
  const offset = verticalAlign === 'center' ? spare / 2 : spare
  return { ...layout, tops: layout.tops.map((top) => top + offset) }
}
