import { fontChanges } from '../fonts/font-registry.ts'
import { ARABIC_FORMS, LAM_ALEF_FORMS } from './arabic-forms.ts'
import { hasArabic, JOINER_TEXT, LAM, TATWEEL } from './character-classes.ts'
import { setLetterSpacing } from './canvas-font.ts'
import type { TextCanvas } from './text-types.ts'

// Arabic is drawn in pieces, whose letters keep their joined forms as characters of their own. Many newer fonts join
// letters but lack those characters; there, joiners round the plain letters lead to the same glyphs.

const JOINED_FORM = /([\ufb50-\ufdff\ufe70-\ufefc])([\u064b-\u065f\u0670\u06d6-\u06ed\u0610-\u061a\u08d3-\u08ff]*)/g
const SAMPLE = '\u0628\u0633\u0645 \u0633\u0644\u0627\u0645'
const JOINED_SAMPLE = '\ufe91\ufeb4\ufee2 \ufeb3\ufefc\ufee1'
/** A noncharacter, which fonts draw as the sign for a missing glyph. */
const MISSING = '\u{10ffff}'

interface PlainLetters {
  letters: string
  isJoinedBefore: boolean
  isJoinedAfter: boolean
}

const plainLetters = new Map<string, PlainLetters>([...listPlainLetters()])

function* listPlainLetters(): Generator<[string, PlainLetters]> {
  for (const [letter, forms] of ARABIC_FORMS) {
    for (const [position, form] of forms.entries()) {
      if (!form) continue
      const [isJoinedBefore, isJoinedAfter] = [position === 1 || position === 3, position >= 2]
      yield [String.fromCharCode(form), { letters: String.fromCharCode(letter), isJoinedBefore, isJoinedAfter }]
    }
  }
  for (const [alef, forms] of LAM_ALEF_FORMS) {
    const letters = String.fromCharCode(LAM, alef)
    yield [String.fromCharCode(forms[0]), { letters, isJoinedBefore: false, isJoinedAfter: false }]
    yield [String.fromCharCode(forms[1]), { letters, isJoinedBefore: true, isJoinedAfter: false }]
  }
}

/** The text in characters that the canvas's present font draws itself. */
export function drawableText(canvas: TextCanvas, text: string): string {
  JOINED_FORM.lastIndex = 0
  if (!JOINED_FORM.test(text) || fontTraits(canvas).hasJoinedForms) return text
  return withPlainLetters(text)
}

/** Measures a text in the canvas's present font. Joiners only work in text from right to left. */
export function measureGlyphs(canvas: TextCanvas, text: string): TextMetrics {
  canvas.direction = hasArabic(text) ? 'rtl' : 'ltr'
  return canvas.measureText(drawableText(canvas, text))
}

export function withPlainLetters(text: string): string {
  const joined = text.replace(JOINED_FORM, (whole, form: string, marks: string) => {
    const plain = plainLetters.get(form)
    if (!plain) return whole
    const before = plain.isJoinedBefore ? JOINER_TEXT : ''
    return before + plain.letters + marks + (plain.isJoinedAfter ? JOINER_TEXT : '')
  })
  // Between letters that stand side by side, the font joins by itself.
  return joined.replaceAll(JOINER_TEXT + JOINER_TEXT, '')
}

export function fontDrawsTatweel(canvas: TextCanvas): boolean {
  return fontTraits(canvas).drawsTatweel
}

interface FontTraits {
  hasJoinedForms: boolean
  drawsTatweel: boolean
}

const traitsByFont = new Map<string, FontTraits>()
let traitsOfChange = -1

function fontTraits(canvas: TextCanvas): FontTraits {
  // The same name may stand for another file after a change.
  if (traitsOfChange !== fontChanges().all) traitsByFont.clear()
  traitsOfChange = fontChanges().all
  let traits = traitsByFont.get(canvas.font)
  if (!traits) traitsByFont.set(canvas.font, (traits = probeFont(canvas)))
  return traits
}

function probeFont(canvas: TextCanvas): FontTraits {
  const spacing = 'letterSpacing' in canvas ? canvas.letterSpacing : '0px'
  setLetterSpacing(canvas, 0)
  const width = (text: string) => canvas.measureText(text).width
  const joined = width(SAMPLE)
  const tatweel = width(String.fromCharCode(TATWEEL))
  const traits = {
    hasJoinedForms: Math.abs(joined - width(JOINED_SAMPLE)) <= 0.01 * joined,
    drawsTatweel: tatweel > 0.01 && Math.abs(tatweel - width(MISSING)) > 0.01,
  }
  if ('letterSpacing' in canvas) canvas.letterSpacing = spacing
  return traits
}
