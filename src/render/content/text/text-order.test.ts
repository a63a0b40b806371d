/*
 * Checks the order in which mixed left-to-right and right-to-left text is seen, where carets may
 * stand in it, and how Arabic letters are shaped, cut and widened. Runs come from
 * `computeBidiRuns` and are handed on to `caretXForIndex`, both with the same simple measure. The
 * Arabic tests compare presentation forms by code point, since the letters look alike in source.
 */
import { describe, expect, it } from 'vitest'
import { fixedWidthCanvas } from '../../testing/fixed-width-canvas.ts'
import { measureArabicSegments } from './arabic-segments.ts'
import { joinedSlice, shapeArabic } from './arabic-shaping.ts'
import { computeBidiRuns, paragraphDirectionAt } from './bidi-runs.ts'
import { caretXForIndex, isCaretBoundary } from './carets.ts'
import { resolvedStyleAt } from './character-styles.ts'
import type { TextDirection } from './text-types.ts'

/**
 * Each UTF-16 unit is one wide, so an x is simply a count of units.
 */
const mrX = (a: number, b: number) => b - a

/** The line as it is seen: each run with its direction, from left to right. */
function seen(text: string, baseDir: TextDirection, directionAt?: (index: number) => TextDirection | null) {
  const runs = computeBidiRuns(text, baseDir, mrX, directionAt)
  // The runs are in visual order, but the text within each stays in reading order, even after `<`.
  return runs.map(({ start, end, dir }) => `${dir === 'rtl' ? '<' : '>'}${text.slice(start, end)}`)
}

describe('a line', () => {
  // A blank between two directions goes with the base direction: it follows `abc` in the second
  // row and joins the Hebrew in the third.
  it.each([
    ['abc', 'ltr', ['>abc']],
    ['abc שלום', 'ltr', ['>abc ', '<שלום']],
    ['abc שלום', 'rtl', ['< שלום', '>abc']],
    ['שלום 123 עולם', 'ltr', ['< עולם', '>123', '<שלום ']],
    ['שלום abc 12 ok', 'ltr', ['<שלום', '> abc 12 ok']],
    ['שלום (abc) ok', 'rtl', ['>ok', '<) ', '>abc', '<שלום (']],
    ['é́ש', 'rtl', ['<ש', '>é́']],
    ['1️⃣ש', 'rtl', ['<ש', '>1️⃣']],
  ] as const)('reads %s as its characters ask for', (text, baseDir, runs) => {
    expect(seen(text, baseDir)).toEqual(runs)
  })

  it.each(['3.14', '12:30', '1,250.75', '24/12/2025', '03-1234567', '50%', '$5', '20°', '٣٫١٤'])(
    'keeps the number %s in one piece',
    (number) => {
      // After an Arabic letter the Unicode rules class digits differently than after a Hebrew one,
      // so signs such as `-` have to hold in both cases.
      for (const word of ['שלום', 'سعر']) {
        // The full stop is no part of the number, so it goes to the far left, where the sentence
        // ends.
        expect(seen(`${word} ${number}.`, 'rtl')).toEqual(['<.', `>${number}`, `<${word} `])
      }
    },
  )

  it('keeps a list of numbers apart, and a number in brackets with the Latin word before it', () => {
    expect(seen('א 1, 2', 'rtl')).toEqual(['>2', '<, ', '>1', '<א '])
    expect(seen('א Model (15) ב', 'rtl')).toEqual(['< ב', '>Model (15)', '<א '])
  })

  it('reads letters in the direction that their style sets', () => {
    expect(seen('ab cd', 'ltr', (index) => (index > 2 ? 'rtl' : null))).toEqual(['>ab ', '<cd'])
  })

  it('has the direction of its paragraph, which may come from the one before', () => {
    // Index 5 is an empty paragraph and inherits from the Hebrew one before. At 6 the digits
    // decide nothing, but the `a` does, and 99 lies past the end and gets the last paragraph's
    // direction.
    const directions = [0, 4, 5, 6, 99].map((index) => paragraphDirectionAt('שלום\n\n12 a', index))
    expect(directions).toEqual(['rtl', 'rtl', 'rtl', 'ltr', 'ltr'])
    // With nothing before it, a paragraph of digits takes its direction from the one after.
    expect(paragraphDirectionAt('12\nש', 0)).toBe('rtl')
  })
})

describe('a caret', () => {
  it('stands at the edges of letters, in runs from right to left counted from the right', () => {
    const runs = computeBidiRuns('ab שלו c', 'ltr', mrX)
    // The Hebrew spans x 3 to 6, so index 4 is at 6 - 1 = 5 and its end, index 6, at 3. Where runs
    // meet, the earlier one decides: index 3 is at 3, not at 6.
    expect([0, 2, 3, 4, 6, 7, 8].map((index) => caretXForIndex(runs, index, mrX))).toEqual([0, 2, 3, 5, 3, 7, 8])
  })

  it('never stands within what is read as one character', () => {
    const parts = ['a', '👩‍👩‍👧', 'é', '👍🏽', '🇩🇪', '🇫🇷', '1️⃣', '🏴󠁧󠁢󠁳󠁣󠁴󠁿', 'ب', 'ك', 'क्षि', 'स्त्र', 'ক্ষ', 'க்', 'க']
    const text = parts.join('')
    const stops = Array.from({ length: text.length + 1 }, (_, index) => index).filter((i) => isCaretBoundary(text, i))
    // A stop too many would split a part and a missing one would join two, so equality proves
    // both.
    expect(stops.slice(1).map((end, index) => text.slice(stops[index], end))).toEqual(parts)
  })
})

describe('Arabic', () => {
  const glyphs = (text: string) => shapeArabic(text)?.map(({ glyph }) => glyph)

  it('takes the forms that letters have beside each other', () => {
    expect(glyphs('ببب')).toEqual(['\ufe91', '\ufe92', '\ufe90'])
    // Dal joins only the letter before it, so the last beh stands isolated.
    expect(glyphs('بدب')).toEqual(['\ufe91', '\ufeaa', '\ufe8f'])
    expect(glyphs('بَب')).toEqual(['\ufe91\u064e', '\ufe90'])
    expect(glyphs('ab ب')).toEqual(['a', 'b', ' ', '\ufe8f'])
  })

  it('has one glyph for lam with alef', () => {
    expect(glyphs('لا')).toEqual(['\ufefb'])
    // The vowel sign between lam and alef moves behind their shared glyph, whose cluster still
    // covers all three indexes.
    expect(shapeArabic('بلَا')).toEqual([
      { start: 0, end: 1, glyph: '\ufe91' },
      { start: 1, end: 4, glyph: '\ufefc\u064e' },
    ])
  })

  it('is left to the canvas where a letter has no forms of its own', () => {
    expect([shapeArabic('\ufe8e'), shapeArabic('\u0750')]).toEqual([null, null])
  })

  it('keeps its joins where a word is cut', () => {
    // Zero-width joiners stand in for the neighbours that were cut off. A blank joins nothing, so
    // the next slice gets none.
    expect(joinedSlice('ببب ب', 1, 2)).toBe('\u200dب\u200d')
    expect(joinedSlice('ببب ب', 3, 5)).toBe(' ب')
  })

  it('grows by its tatweels instead of spacing its letters', () => {
    const base = { fontFamily: 'Any', fontSize: 40, fontWeight: 400, italic: false, fill: { r: 0, g: 0, b: 0, a: 1 } }
    const style = resolvedStyleAt({ ...base, letterSpacing: 0, lineHeight: 1 }, null, 0)
    const width = (text: string, boost: number) => measureArabicSegments(fixedWidthCanvas(), text, style, boost)[0]!.w
    // The growth of 40 is two tatweels times 0.5 times the font size of 40.
    expect(width('بــب', 0.5) - width('بــب', 0)).toBeCloseTo(40)
    expect(width('بب', 0.5)).toBe(width('بب', 0))
    // However negative the boost, the two letters keep their 40 and the tatweels a remainder of 2.
    expect(width('بــب', -9)).toBeCloseTo(40 + 0.05 * 40)
  })
})
