import type { TextDirection } from './text-types.ts'

// Tests on single characters, as the rules for direction, shaping and carets need them.

export const LAM = 0x0644
export const TATWEEL = 0x0640
export const JOINER = 0x200d
export const JOINER_TEXT = '\u200d'

const ARABIC_BLOCK = /[\u0600-\u06ff\u0750-\u077f\u08a0-\u08ff\ufb50-\ufdff\ufe70-\ufeff]/
const LETTER = /\p{L}/u
const LETTER_OR_DIGIT = /[\p{L}\p{Nd}]/u
const COMBINING_MARK = /\p{M}/u
const ARABIC_LETTER = /[\u0621-\u064a\u066e-\u06d3\u0750-\u077f\ufb50-\ufdff\ufe70-\ufefc]/

type Range = readonly [first: number, last: number]

const RIGHT_TO_LEFT: readonly Range[] = [
  [0x0590, 0x08ff],
  [0xfb1d, 0xfdff],
  [0xfe70, 0xfefc],
  [0x200f, 0x200f],
  // Historic scripts, Adlam and others beyond the basic plane.
  [0x10800, 0x10fff],
  [0x1e800, 0x1efff],
]
const TRANSPARENT_MARKS: readonly Range[] = [
  [0x064b, 0x065f],
  [0x0670, 0x0670],
  [0x06d6, 0x06dc],
  [0x06df, 0x06e4],
  [0x06e7, 0x06e8],
  [0x06ea, 0x06ed],
  [0x08d3, 0x08ff],
  [0x0610, 0x061a],
]
const MUST_SHAPE: readonly Range[] = [
  [0x0620, 0x064a],
  [0x066e, 0x06d3],
  [0x06d5, 0x06d5],
  [0x06ee, 0x06ef],
  [0x06fa, 0x06fc],
  [0x06ff, 0x06ff],
  [0x0750, 0x077f],
  [0x08a0, 0x08d2],
  [0xfb50, 0xfdff],
  [0xfe70, 0xfefc],
  [JOINER, JOINER],
]

function isIn(ranges: readonly Range[], code: number): boolean {
  return ranges.some(([first, last]) => code >= first && code <= last)
}

export function hasArabic(text: string): boolean {
  return ARABIC_BLOCK.test(text)
}

/** Whether any of the text's characters has to be visible when it is drawn. */
export function hasArabicLetter(text: string): boolean {
  return ARABIC_LETTER.test(text)
}

/** Signs that ride on the letter before them. */
export function isTransparentMark(code: number): boolean {
  return isIn(TRANSPARENT_MARKS, code)
}

/** Letters that can't be drawn one by one without their joined forms. */
export function mustShape(code: number): boolean {
  return isIn(MUST_SHAPE, code)
}

/** Letters that may be joined with their neighbours, and the signs on them. */
export function canJoin(code: number): boolean {
  return mustShape(code) || (code >= 0x08a0 && code <= 0x08ff)
}

export function isCombiningMark(character: string): boolean {
  return COMBINING_MARK.test(character)
}

export function isDigit(code: number): boolean {
  return (code >= 0x30 && code <= 0x39) || (code >= 0x0660 && code <= 0x0669) || (code >= 0x06f0 && code <= 0x06f9)
}

/** The direction that a character has by itself; digits, signs and blanks have none. */
export function directionOf(code: number): TextDirection | null {
  if (isDigit(code)) return null
  if (isIn(RIGHT_TO_LEFT, code)) return 'rtl'
  return code === 0x200e || LETTER.test(String.fromCodePoint(code)) ? 'ltr' : null
}

/** For each code unit whether it belongs to Arabic text. Signs and blanks go with what stands before them. */
export function arabicMask(text: string, fallback = false): boolean[] {
  const own = Array.from({ length: text.length }, (_, index) => {
    const unit = text[index]!
    if (ARABIC_BLOCK.test(unit)) return true
    return LETTER_OR_DIGIT.test(unit) ? false : null
  })
  let last = own.find((value) => value !== null) ?? fallback
  return own.map((value) => (last = value ?? last))
}
