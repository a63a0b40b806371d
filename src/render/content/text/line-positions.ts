import { joinedSlice } from './arabic-shaping.ts'
import { displayText } from './canvas-font.ts'
import { caretBoundaryAfter, caretBoundaryBefore } from './carets.ts'
import { measureStyleKey, type TextStyles } from './character-styles.ts'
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

/** A range of one line in one style and one direction. */
export interface LinePiece {
  run: BidiRun
  start: number
  end: number
  style: ResolvedTextStyle
  /** The range around it whose glyphs are the same as if it had one style: colours don't break joined letters. */
  joinedStart: number
  joinedEnd: number
}

export function* linePieces(styles: TextStyles, { line, placement }: PlacedLine): Generator<LinePiece> {
  const joined: { start: number; end: number }[] = []
  const segments = styles.segments(line.text, line.start).map(({ text, absStart, style }, index, all) => {
    const start = absStart - line.start
    const before = all[index - 1]
    const isJoined = before && measureStyleKey(before.style) === measureStyleKey(style)
    if (!isJoined) joined.push({ start, end: start })
    const group = joined.at(-1)!
    group.end = start + text.length
    return { start, end: group.end, style, group }
  })
  for (const run of placement.runs) {
    for (const { start, end, style, group } of segments) {
      if (start >= run.end || end <= run.start) continue
      yield {
        run,
        start: Math.max(start, run.start),
        end: Math.min(end, run.end),
        style,
        joinedStart: Math.max(group.start, run.start),
        joinedEnd: Math.min(group.end, run.end),
      }
    }
  }
}

/** The text that draws a range of the line, its letters joined as within the line. */
export function glyphsOf({ line, clusters }: PlacedLine, start: number, end: number, style: ResolvedTextStyle): string {
  if (clusters) return clusterGlyphs(clusters, start, end, style)
  return displayText(joinedSlice(line.text, start, end), style, line.text[start - 1])
}

/** The words in a range; in justified lines, the blanks between them differ from the font's. */
export function* wordsIn(text: string, start: number, end: number): Generator<{ start: number; end: number }> {
  for (const match of text.slice(start, end).matchAll(/[^ ]+/g)) {
    yield { start: start + match.index, end: start + match.index + match[0].length }
  }
}
