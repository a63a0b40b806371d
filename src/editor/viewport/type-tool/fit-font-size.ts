import type { TextProps } from '../../../document/records/layer-types.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import { layoutTextLines } from '../../../render/content/text/line-wrapping.ts'
import { createTextMeasurer } from '../../../render/content/text/text-measuring.ts'
import type { TextBaseStyle } from '../../../render/content/text/text-types.ts'

/** Stands in for an empty text. */
const SAMPLE_TEXT =
  'Lorem ipsum dolor sit amet, consectetur adipiscing elit, sed do eiusmod tempor incididunt ut labore et dolore magna aliqua.'
const SMALLEST = 4
const LARGEST = 200
const FALLBACK = 48

/** The largest whole font size at which the text fits into the box without breaking words. */
export function fitFontSizeToBox(content: string, text: TextProps, box: Vec2): number {
  const canvas = new OffscreenCanvas(1, 1).getContext('2d')
  if (!canvas) return FALLBACK
  const { fontFamily, fontWeight, fontAxes, italic = false, lineHeight, fill, letterSpacing } = text
  const base = { fontFamily, fontWeight, fontAxes, italic, lineHeight, fill: fill.value }
  const fits = (fontSize: number) => {
    const style: TextBaseStyle = { ...base, fontSize, letterSpacing: letterSpacing.value }
    const measure = createTextMeasurer(canvas, style, null)
    const { lines, totalHeight } = layoutTextLines(measure, style, null, content || SAMPLE_TEXT, box.x)
    return totalHeight <= box.y && lines.every((line) => !line.hyphen && measure(line.text, line.start) <= box.x)
  }
  let low = SMALLEST
  let high = LARGEST
  while (low < high) {
    const middle = Math.ceil((low + high) / 2)
    if (fits(middle)) low = middle
    else high = middle - 1
  }
  return low
}
