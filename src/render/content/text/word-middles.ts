import type { CharTransform } from '../../../document/text/char-transform.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import { trackingPx } from './character-styles.ts'
import { letterMiddle } from './drawn-reach.ts'
import { measureGlyphs } from './glyph-metrics.ts'
import { glyphsOf, rangeBox } from './line-positions.ts'
import type { LaidOutText, PlacedLine } from './placed-text.ts'
import type { BidiRun } from './text-types.ts'

type Transforms = readonly (CharTransform | null)[]

/**
 * The middle of the word that a range of the line belongs to, about which the word turns and grows. Null when the range
 * is all of it, or doesn't move with a word.
 */
export function middleOfWord(
  geometry: LaidOutText,
  placed: PlacedLine,
  transforms: Transforms | null | undefined,
  run: BidiRun,
  { start, end }: { start: number; end: number },
): Vec2 | null {
  const { line } = placed
  const motionAt = (index: number) => transforms?.[line.start + index]
  const word = motionAt(start)?.word
  if (!word) return null
  let [first, last] = [start, end]
  while (first > run.start && motionAt(first - 1)?.word?.index === word.index) first--
  while (last < run.end && motionAt(last)?.word?.index === word.index) last++
  if (first === start && last === end) return null
  last = withoutBlanks(line.text, first, last)
  const [from, to] = [motionAt(first)?.pathTo, motionAt(last - 1)?.pathTo]
  if (from && to) return middleBetween(from, to)
  const { x, width } = rangeBox(placed, run, first, last)
  return { x: x + width / 2, y: inkMiddle(geometry, placed, first, last) }
}

export function middleBetween(a: Vec2, b: Vec2): Vec2 {
  return { x: (a.x + b.x) / 2, y: (a.y + b.y) / 2 }
}

/** The end of a range without the blanks that it ends with. */
export function withoutBlanks(text: string, start: number, end: number): number {
  let last = end
  while (last > start + 1 && text[last - 1] === ' ') last--
  return last
}

/** Between the highest and the lowest point of what is seen. */
function inkMiddle(geometry: LaidOutText, placed: PlacedLine, start: number, end: number): number {
  const { canvas, styles, boost } = geometry
  const { line } = placed
  let [top, bottom] = [Infinity, -Infinity]
  for (const { text, absStart, style } of styles.segments(line.text.slice(start, end), line.start + start)) {
    const from = absStart - line.start
    const glyphs = glyphsOf(placed, from, from + text.length, style)
    const { above, below } = measureGlyphs(canvas, style, glyphs, trackingPx(style, boost))
    const y = letterMiddle(geometry, placed, style)
    top = Math.min(top, y - above)
    bottom = Math.max(bottom, y + below)
  }
  return (top + bottom) / 2
}

/** How far a word's scale and angle move something that lies beside its middle. */
export function movedByWord({ word }: CharTransform, at: Vec2, middle: Vec2 | null): Vec2 {
  if (!word || !middle) return { x: 0, y: 0 }
  const angle = (word.rot * Math.PI) / 180
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)]
  const [x, y] = [at.x - middle.x, at.y - middle.y]
  const [grownX, grownY] = [x * word.sx, y * word.sy]
  return { x: grownX * cos - grownY * sin - x, y: grownX * sin + grownY * cos - y }
}
