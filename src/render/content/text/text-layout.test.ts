/*
 * Checks the way from text content to placed lines: where lines break, how high they are, where a
 * box puts them and which style a letter gets. The tests share one base style and a canvas of
 * fixed letter width, so expected positions follow from counting letters. The tests of a single
 * line wrap first, because `placeLine` takes a line that `wrapTextLines` has made with the same
 * measurer.
 */
import { describe, expect, it } from 'vitest'
import type { StyleRun, TextAlign } from '../../../document/records/layer-types.ts'
import { fixedWidthCanvas } from '../../testing/fixed-width-canvas.ts'
import { effectiveFontWeight, mergeStyleSegments, resolvedStyleAt, TextStyles } from './character-styles.ts'
import { placeLine } from './line-placement.ts'
import { alignTextVertically, layoutTextLines, wrapTextLines } from './line-wrapping.ts'
import { createTextMeasurer } from './text-measuring.ts'

// Every letter is 10 pixels wide.
const base = {
  fontFamily: 'Fixed',
  fontSize: 20,
  fontWeight: 400,
  italic: false,
  fill: { r: 1, g: 1, b: 1, a: 1 },
  letterSpacing: 0,
  lineHeight: 1.5,
}
const measurer = (runs?: StyleRun[], style = base) => createTextMeasurer(fixedWidthCanvas(), style, runs)
/**
 * A final `-` is either in the content or added by the break, and the next start tells which.
 * `0:Top-` before `4:` holds its own hyphen, while `0:abc-` before `3:` got one.
 */
const wrap = (content: string, width?: number) =>
  wrapTextLines(measurer(), content, width).map(({ text, start, hyphen }) => `${start}:${text}${hyphen ? '-' : ''}`)

describe('text in a box', () => {
  // Starts count UTF-16 units, so the `b` after the family emoji is at 1 + 8 = 9. Blanks at a
  // break belong to neither line, but leading ones stay. An added hyphen needs room too: 40 pixels
  // hold three letters and the hyphen. At least one whole character goes on each line, even if it
  // is too wide, and prices or times may stick out rather than break. Empty content still has one
  // line, and each newline starts another.
  it.each([
    ['abc def', 50, ['0:abc', '4:def']],
    ['abc   def', 50, ['0:abc', '6:def']],
    ['  ab cd', 40, ['0:  ab', '5:cd']],
    ['abcdefgh', 40, ['0:abc-', '3:def-', '6:gh']],
    ['ab cdefgh', 40, ['0:ab', '3:cde-', '6:fgh']],
    ['ab', 5, ['0:a-', '1:b']],
    ['a👩‍👩‍👧b👍🏽', 10, ['0:a-', '1:👩‍👩‍👧', '9:b-', '10:👍🏽']],
    ['日本語の文章です', 40, ['0:日本語の', '4:文章です']],
    ['新型Auroraが登場。', 50, ['0:新型', '2:Auro-', '6:raが登', '10:場。']],
    ['新型Auroraが「走る」。', 80, ['0:新型Aurora', '8:が「走る」。']],
    ['走る喜び、カーブ', 40, ['0:走る喜', '3:び、カー', '7:ブ']],
    ['Plug-in-Hybridauto', 100, ['0:Plug-in-', '8:Hybridauto']],
    ['Fahr\u00adzeug\u00adsicherheit', 130, ['0:Fahr\u00adzeug\u00ad-', '10:sicherheit']],
    ['Fahr\u00adzeug', 50, ['0:Fahr-', '4:\u00adzeug']],
    ['รถยนต์ไฟฟ้ารุ่นใหม่', 120, ['0:รถยนต์ไฟฟ้ารุ่น', '15:ใหม่']],
    ['ab €10.50', 30, ['0:ab', '3:€10.50']],
    ['US$99 1\u202f000\u202f000\u00a0€', 40, ['0:US$99', '6:1\u202f000\u202f000\u00a0€']],
    ['€20–€45 5€50', 30, ['0:€20–', '4:€45', '8:5€50']],
    ['10:30–11:45 (2025)', 30, ['0:10:30–', '6:11:45', '12:(2025)']],
    ['Top-1000-Liste', 40, ['0:Top-', '4:1000-', '9:Lis-', '12:te']],
    ['100km #3×12000', 30, ['0:100', '3:km', '6:#3×', '9:12000']],
    ['"1999" 23°C', 30, ['0:"1999"', '7:23°C']],
    ['1010101010101010', 30, ['0:10-', '2:10-', '4:10-', '6:10-', '8:10-', '10:10-', '12:10-', '14:10']],
    ['', 50, ['0:']],
    ['ab\n\n', 50, ['0:ab', '3:', '4:']],
  ])('breaks %j at %i pixels', (content, width, lines) => {
    expect(wrap(content, width)).toEqual(lines)
  })

  it('breaks very long words in as many lines as it takes', () => {
    // Ten letters and the hyphen fill the 110 pixels, so 5000 letters need 500 lines. The last
    // line ends at 5000, so no letter is lost.
    const lines = wrapTextLines(measurer(), 'x'.repeat(5000), 110)
    expect([lines.length, lines[0]!.text.length, lines.at(-1)!.end]).toEqual([500, 10, 5000])
  })

  it('never wraps without a width', () => expect(wrap('abc '.repeat(9))).toHaveLength(1))

  it('has lines as high as their largest letter', () => {
    const runs = [
      { start: 0, end: 1, fontSize: 40, script: 'super' as const },
      { start: 3, end: 4, leading: 3 },
    ]
    // The first line is 40 * 1.5 = 60 high, as superscript does not lower it, and the second 20 *
    // 3 = 60 through its leading. The empty line after the final newline keeps the base height of
    // 30.
    const layout = layoutTextLines(measurer(runs), base, runs, 'ab\ncd\n')
    expect(layout).toMatchObject({ heights: [60, 60, 30], tops: [0, 60, 120], totalHeight: 150 })
    // The box has 250 - 150 = 100 pixels to spare, of which centring puts half above the text and
    // `bottom` all.
    expect(alignTextVertically(layout, 250, 'center').tops).toEqual([50, 110, 170])
    expect(alignTextVertically(layout, 250, 'bottom').tops).toEqual([100, 160, 220])
    // Text higher than its box is not moved up, and the very same layout object comes back.
    expect(alignTextVertically(layout, 100, 'bottom')).toBe(layout)
  })
})

describe('a line', () => {
  function place(content: string, align: TextAlign, { isBox = true, letterSpacing = 0, width = 100, line = 0 } = {}) {
    const style = { ...base, letterSpacing }
    const measure = measurer(undefined, style)
    const lines = wrapTextLines(measure, content, isBox ? width : undefined)
    const context = { content, base: style, styleRuns: null, trackingBoost: 0, measure, width, isBox, align }
    return placeLine(lines[line]!, context)
  }

  it('stands where its alignment puts it, without the spacing after its last letter', () => {
    expect(place('abcd', 'left').textX).toBe(0)
    expect(place('abcd', 'center').textX).toBe(30)
    // Four letters with their spacing take 48 pixels, but the last 2 may hang over the edge, so
    // the visible 46 end at 100. In Hebrew the last letter is on the left, so there all 48 count.
    expect(place('abcd', 'right', { letterSpacing: 2 })).toMatchObject({ textX: 100 - 46, textW: 48 })
    expect(place('שלום', 'right', { letterSpacing: 2 }).textX).toBe(100 - 48)
  })

  it('has its hyphen at the end, which may be on its left', () => {
    // Nine letters and the hyphen fill the 100 pixels. Hebrew has the hyphen at 0, which moves the
    // letters to 10.
    expect(place('abcdefghijklmn', 'right')).toMatchObject({ textX: 0, hyphenX: 90 })
    expect(place('אבגדהוזחטיכל', 'left')).toMatchObject({ textX: 10, hyphenX: 0 })
  })

  it('is filled by wider blanks when justified, unless it is the last or too short', () => {
    const text = 'ab cd ef gh'
    // `ab cd ef` is 80 wide, so its two blanks share the other 20. The last line, `gh`, is only
    // aligned.
    expect(place(text, 'justify-right')).toMatchObject({ textX: 0, textW: 100, spaceExtra: 10 })
    expect(place(text, 'justify-right', { line: 1 })).toMatchObject({ textX: 80, textW: 20, spaceExtra: 0 })
    expect(place('ab cd', 'justify-all').spaceExtra).toBe(50)
    expect(place('a b', 'justify-all').spaceExtra).toBe(0)
    expect(place('ab cd ef', 'justify-left', { isBox: false }).spaceExtra).toBe(0)
  })
})

describe('the style of a letter', () => {
  it('comes from the last run that covers it, and else from the layer', () => {
    const runs = [
      { start: 0, end: 3, fontSize: 30, tracking: 4 },
      { start: 1, end: 2, fontSize: 50 },
    ]
    // A run's end is exclusive, so index 3 is back at the layer's size of 20.
    expect([0, 1, 3].map((index) => resolvedStyleAt(base, runs, index).fontSize)).toEqual([30, 50, 20])
    // Runs override property by property: the second sets no tracking, so the 4 of the first
    // stays.
    expect(resolvedStyleAt(base, runs, 1)).toMatchObject({ tracking: 4, leading: 1.5, usesLayerFill: true })
  })

  it('is at least 700 and at most 900 strong when bold', () => {
    const weight = (style: Partial<StyleRun>) =>
      effectiveFontWeight(resolvedStyleAt(base, [{ start: 0, end: 1, bold: true, ...style }], 0))
    // The results fit a step of 200 kept within the limits: 300 rises to 700, 600 to 800, and 800
    // stops at 900. A `wght` axis counts before the layer's weight of 400.
    expect([{ fontWeight: 300 }, { fontWeight: 600 }, { fontAxes: { wght: 800 } }].map(weight)).toEqual([700, 800, 900])
  })

  it('cuts the text only where it differs, and never a character', () => {
    const red = { r: 1, g: 0, b: 0, a: 1 }
    const runs = [
      { start: 0, end: 1, fill: red },
      { start: 1, end: 4, fill: red },
      { start: 6, end: 9, bold: true },
    ]
    const segments = new TextStyles(base, runs).segments('abcd👍🏽ef', 0)
    // The emoji covers 4 to 8, so the bold run from 6 starts inside it and only takes effect at
    // `e`. The two red runs are equal and make no cut at 1.
    expect(segments.map(({ text }) => text)).toEqual(['abcd', '👍🏽', 'e', 'f'])
    // Merging ignores the fill, which is why the measurer can use it to measure fewer pieces.
    expect(mergeStyleSegments(segments).map(({ text }) => text)).toEqual(['abcd👍🏽', 'e', 'f'])
  })
})
