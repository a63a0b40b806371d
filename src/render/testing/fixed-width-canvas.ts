import type { TextCanvas } from '../content/text/text-types.ts'

/**
 * A canvas for tests of layouts: every visible character is half a font size wide, marks and joiners have no width.
 * It can only measure.
 */
export function fixedWidthCanvas(): TextCanvas {
  const canvas = {
    font: '10px sans-serif',
    letterSpacing: '0px',
    measureText(text: string) {
      const size = Number(/([\d.]+)px/.exec(canvas.font)![1])
      const characters = Array.from(text.replace(/[\p{M}\u200d]/gu, ''))
      // The sign for a missing glyph differs from all others.
      const units = characters.reduce((sum, character) => sum + (character === '\u{10ffff}' ? 1.5 : 1), 0)
      const width = (units * size) / 2 + characters.length * parseFloat(canvas.letterSpacing)
      return {
        width,
        actualBoundingBoxLeft: 0,
        actualBoundingBoxRight: width,
        actualBoundingBoxAscent: 0.4 * size,
        actualBoundingBoxDescent: 0.3 * size,
      }
    },
  }
  return canvas as unknown as TextCanvas
}
