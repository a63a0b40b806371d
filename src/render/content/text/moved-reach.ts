/*
 * Estimates how much room moved letters need beyond the content's box, from rough boxes round them
 * and not from their outlines. Without a path, movedPieces groups neighbours that share a
 * transform unit and skips letters that have no transform; on a path, each glyph is taken singly,
 * since the path itself displaces it. Both ways end in one accumulator, which applies the letter's
 * own shift and that of its word, gets the turned and scaled half size from halfSize, and keeps
 * the largest reach per axis.
 */
import type { CharTransform } from '../../../document/text/char-transform.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import { caretBoundaryAfter } from './carets.ts'
import { strokeReach } from './drawn-reach.ts'
import { type GlyphOnGuide, glyphsOnGuide } from './path-placements.ts'
import type { LaidOutText, PlacedLine } from './placed-text.ts'
import type { BidiRun } from './text-types.ts'
import { middleBetween, middleOfWord, movedByWord } from './word-middles.ts'

/** Half of what a letter may be high, and what it may reach to its sides, in font sizes. */
const HALF_HEIGHT = 0.75
const SIDE = 0.2

interface MovedPiece {
  /** Its middle before it moves. */
  x: number
  y: number
  halfWidth: number
  fontSize: number
  stroke: number
}

/** How far characters that animators or a path have moved reach out of the content. */
export function measureMovedReach(geometry: LaidOutText): Vec2 {
  const reach = { x: 0, y: 0 }
  const { contentWidth, contentHeight, guide, input } = geometry
  if (!guide && !input.charTransforms?.some((transform) => transform)) return reach
  const add = (piece: MovedPiece, moved: CharTransform | null | undefined, ofWord: Vec2 | null, angle = 0) => {
    const half = halfSize(piece, moved, angle)
    const withWord = moved ? movedByWord(moved, piece, ofWord) : { x: 0, y: 0 }
    const x = piece.x + (moved?.tx ?? 0) + withWord.x - contentWidth / 2
    const y = piece.y + (moved?.ty ?? 0) + withWord.y - contentHeight / 2
    // Distances run from the content's middle, so one number covers both sides. With a width of
    // 200, a middle at 190 moved by 30 lies 120 out; a half width of 12 then gives 120 + 12 - 100
    // = 32. Starting from 0, the reach is never negative.
    reach.x = Math.max(reach.x, Math.abs(x) + half.x - contentWidth / 2)
    reach.y = Math.max(reach.y, Math.abs(y) + half.y - contentHeight / 2)
  }
  for (const index of geometry.layout.lines.keys()) {
    if (geometry.isHidden(index)) continue
    const placed = geometry.lineInContent(index)
    if (!guide) {
      for (const { moved, ofWord, ...piece } of movedPieces(geometry, placed)) add(piece, moved, ofWord)
      continue
    }
    const glyphs = [...glyphsOnGuide(geometry, placed, guide)]
    // Samples are relative to the content's middle, while pieces count from its corner.
    const placeOf = ({ sample }: GlyphOnGuide) => ({ x: contentWidth / 2 + sample.x, y: contentHeight / 2 + sample.y })
    const wordOf = ({ start }: GlyphOnGuide) => input.charTransforms?.[start]?.word?.index
    // A map keeps the last entry of a key, so the reversed list leaves each word's first glyph.
    // Glyphs without a word share the key undefined, so both lookups below find something.
    const firstOfWord = new Map(glyphs.toReversed().map((glyph) => [wordOf(glyph), glyph]))
    const lastOfWord = new Map(glyphs.map((glyph) => [wordOf(glyph), glyph]))
    for (const glyph of glyphs) {
      const { start, width, sample } = glyph
      const moved = input.charTransforms?.[start]
      const word = wordOf(glyph)
      const ofWord = middleBetween(placeOf(firstOfWord.get(word)!), placeOf(lastOfWord.get(word)!))
      const style = geometry.styles.at(start)
      const piece = { halfWidth: width / 2, fontSize: style.fontSize, stroke: strokeReach(style, input) }
      add({ ...placeOf(glyph), ...piece }, moved, ofWord, sample.angle)
    }
  }
  return reach
}

/** The neighbours of each line that move as one. */
function* movedPieces(geometry: LaidOutText, placed: PlacedLine) {
  const { input, styles } = geometry
  const { line, placement, y } = placed
  const transformAt = (index: number) => input.charTransforms?.[line.start + index] ?? null
  for (const run of placement.runs) {
    for (let start = run.start, end = start; start < run.end; start = end) {
      const moved = transformAt(start)
      end = caretBoundaryAfter(line.text, start + 1)
      if (!moved) continue
      // A piece ends with its run, so it has one direction; without a unit, a character stays
      // alone.
      while (end < run.end && moved.unit !== undefined && transformAt(end)?.unit === moved.unit) end++
      // In a right-to-left run, a is the larger one, hence the absolute width below.
      const [a, b] = [prefixX(run, start, placement.mrX), prefixX(run, end, placement.mrX)]
      const style = styles.at(line.start + start)
      const size = { halfWidth: Math.abs(b - a) / 2, fontSize: style.fontSize, stroke: strokeReach(style, input) }
      const ofWord = middleOfWord(geometry, placed, input.charTransforms, run, { start, end })
      yield { moved, ofWord, x: placement.textX + (a + b) / 2, y, ...size }
    }
  }
}

/**
 * Right-to-left runs are measured from their right edge: with x 50, w 100 and 30 before the index,
 * the result is 120.
 */
function prefixX(run: BidiRun, index: number, mrX: (a: number, b: number) => number): number {
  const width = mrX(run.start, index)
  return run.dir === 'ltr' ? run.x + width : run.x + run.w - width
}

function halfSize(
  { halfWidth, fontSize, stroke }: MovedPiece,
  moved: CharTransform | null | undefined,
  angle: number,
): Vec2 {
  // The path's angle is in radians, the letter's rotation in degrees.
  const turn = angle + ((moved?.rot ?? 0) * Math.PI) / 180
  const cos = Math.abs(Math.cos(turn))
  const sin = Math.abs(Math.sin(turn))
  // Mirrored letters have a negative scale but still take up room.
  const w = (halfWidth + SIDE * fontSize + stroke) * Math.abs(moved?.sx ?? 1)
  const h = (HALF_HEIGHT * fontSize + stroke) * Math.abs(moved?.sy ?? 1)
  // A gaussian blur is invisible beyond three times its radius.
  const blur = 3 * (moved?.blur ?? 0)
  // The upright box round the turned one: half sizes 10 and 20 become 20 and 10 after a quarter
  // turn.
  return { x: w * cos + h * sin + blur, y: w * sin + h * cos + blur }
}
