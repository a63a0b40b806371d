import { isCombiningMark, JOINER } from './character-classes.ts'
import type { BidiRun, RangeMeasure, TextDirection } from './text-types.ts'

/** Whether a caret may stand before the index: never within an emoji or a conjunct, or between a letter and its marks. */
export function isCaretBoundary(text: string, index: number): boolean {
  if (index <= 0 || index >= text.length) return true
  const unit = text.charCodeAt(index)
  // Most text is plain, and asked for letter by letter.
  if (unit < 0x300) return text.charCodeAt(index - 1) !== JOINER
  if (isLowSurrogate(unit) && isHighSurrogate(text.charCodeAt(index - 1))) return false
  if (unit === JOINER || text.charCodeAt(index - 1) === JOINER) return false
  const code = text.codePointAt(index)!
  if (isCombiningMark(String.fromCodePoint(code)) || continuesEmoji(code)) return false
  if (isRegionalIndicator(code)) return countRegionalIndicatorsBefore(text, index) % 2 === 0
  return !isTrailingJamo(code) && !continuesConjunct(text, index)
}

/** The nearest place for a caret at or before the index. */
export function caretBoundaryBefore(text: string, index: number): number {
  let boundary = Math.min(index, text.length)
  while (!isCaretBoundary(text, boundary)) boundary--
  return boundary
}

export function caretBoundaryAfter(text: string, index: number): number {
  let boundary = Math.max(index, 0)
  while (!isCaretBoundary(text, boundary)) boundary++
  return boundary
}

function isHighSurrogate(unit: number): boolean {
  return unit >= 0xd800 && unit <= 0xdbff
}

function isLowSurrogate(unit: number): boolean {
  return unit >= 0xdc00 && unit <= 0xdfff
}

/** Skin tones, and the tags that spell the flags of regions. */
function continuesEmoji(code: number): boolean {
  return (code >= 0x1f3fb && code <= 0x1f3ff) || (code >= 0xe0020 && code <= 0xe007f)
}

/** The signs that tie two consonants into one shape. Those of Tamil and Sinhala leave them apart. */
const CONJUNCT = /^[\u094d\u09cd\u0a4d\u0acd\u0b4d\u0c4d\u0ccd\u0d4d\u1039\u17d2](?=[\u0900-\u17ff])\p{L}/u

function continuesConjunct(text: string, index: number): boolean {
  return CONJUNCT.test(text.slice(index - 1, index + 1))
}

/** Two of them make the flag of a country. */
function isRegionalIndicator(code: number): boolean {
  return code >= 0x1f1e6 && code <= 0x1f1ff
}

function countRegionalIndicatorsBefore(text: string, index: number): number {
  let count = 0
  while (isRegionalIndicator(text.codePointAt(index - 2 * (count + 1)) ?? 0)) count++
  return count
}

/** Korean vowels and final consonants that are written as parts of a syllable. */
function isTrailingJamo(code: number): boolean {
  return (code >= 0x1160 && code <= 0x11ff) || (code >= 0xd7b0 && code <= 0xd7ff)
}

/**
 * Where a caret stands at an index of the run. Kerning and joined letters make the widths before and after it differ
 * from the run's own; the mean of both evens that out.
 */
export function caretXInRun(run: BidiRun, index: number, mrX: RangeMeasure): number {
  const at = Math.min(run.end, Math.max(run.start, index))
  let offset = 0
  if (at === run.end) offset = run.w
  else if (at > run.start) offset = (mrX(run.start, at) + run.w - mrX(at, run.end)) / 2
  return run.dir === 'ltr' ? run.x + offset : run.x + run.w - offset
}

/** The run that a caret belongs to: between two runs, the one that ends there. */
function caretRun(runs: readonly BidiRun[], index: number): BidiRun | undefined {
  return (
    runs.find((run) => run.start < index && index <= run.end) ??
    runs.find((run) => run.start <= index && index < run.end) ??
    (index <= 0 ? (runs.find((run) => run.start === 0) ?? runs[0]) : runs.at(-1))
  )
}

/** Relative to where the line's text starts. */
export function caretXForIndex(runs: readonly BidiRun[], index: number, mrX: RangeMeasure): number {
  const run = caretRun(runs, index)
  return run ? caretXInRun(run, index, mrX) : 0
}

export function caretDirection(runs: readonly BidiRun[], index: number): TextDirection {
  return caretRun(runs, index)?.dir ?? 'ltr'
}
