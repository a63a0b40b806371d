import { joinedSlice } from './arabic-shaping.ts'
import { displayText } from './canvas-font.ts'
import { caretBoundaryAfter, caretBoundaryBefore } from './carets.ts'
import type { PlacedLine } from './placed-text.ts'
import { clusterGlyphs } from './text-measuring.ts'
import type { BidiRun, ResolvedTextStyle } from './text-types.ts'

/** The edge of the character at an index of the run, in pixels of the raster. */
export function edgeX({ line, placement }: PlacedLine, run: BidiRun, index: number): number {
  const { mrX, textX } = placement
  const left = textX + run.x
  if (index <= run.start) return run.dir === 'ltr' ? left : left + run.w
  if (index >= run.end) return run.dir === 'ltr' ? left + run.w : left
  // The width before the cut lacks the kerning across it.
  const before = Math.max(run.start, caretBoundaryBefore(line.text, index - 1))
  const after = Math.min(run.end, caretBoundaryAfter(line.text, index + 1))
  const kerning = mrX(before, after) - mrX(before, index) - mrX(index, after)
  const width = mrX(run.start, index) + kerning
  return run.dir === 'ltr' ? left + width : left + run.w - width
}

/** The left edge and the width of a range within the run. */
export function rangeBox(placed: PlacedLine, run: BidiRun, start: number, end: number): { x: number; width: number } {
  const a = edgeX(placed, run, start)
  const b = edgeX(placed, run, end)
  return { x: Math.min(a, b), width: Math.abs(b - a) }
}

/** The text that draws a range of the line, its letters joined as within the line. */
export function glyphsOf({ line, clusters }: PlacedLine, start: number, end: number, style: ResolvedTextStyle): string {
  return clusters ? clusterGlyphs(clusters, start, end, style) : displayText(joinedSlice(line.text, start, end), style)
}

/** The words in a range; in justified lines, the blanks between them differ from the font's. */
export function* wordsIn(text: string, start: number, end: number): Generator<{ start: number; end: number }> {
  for (const match of text.slice(start, end).matchAll(/[^ ]+/g)) {
    yield { start: start + match.index, end: start + match.index + match[0].length }
  }
}
