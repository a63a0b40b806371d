import { ARABIC_FORMS, LAM_ALEF_FORMS } from './arabic-forms.ts'
import { JOINER_TEXT, LAM } from './character-classes.ts'

// Arabic is drawn in pieces, whose letters keep their joined forms as characters of their own. Many newer fonts join
// letters but lack those characters; there, joiners round the plain letters lead to the same glyphs.

const JOINED_FORM = /([\ufb50-\ufdff\ufe70-\ufefc])([\u064b-\u065f\u0670\u06d6-\u06ed\u0610-\u061a\u08d3-\u08ff]*)/g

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

export function hasJoinedForm(text: string): boolean {
  return text.search(JOINED_FORM) >= 0
}

/** The same text in plain letters, with joiners where it was cut out of a word. */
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
