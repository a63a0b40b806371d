import type { ArabicCluster } from './arabic-shaping.ts'
import { hasArabicLetter } from './character-classes.ts'
import { LEAST_ALPHA, type CharacterGroup } from './character-groups.ts'
import { effectiveFontSize, trackingPx } from './character-styles.ts'
import { drawMoved, withTransformedStyle } from './draw-moved.ts'
import { drawGlyphRun, type GlyphRun, type TextDrawing, type TextPass } from './draw-glyphs.ts'
import { measureGlyphs } from './glyph-metrics.ts'
import { edgeX, glyphsOf, rangeBox } from './line-positions.ts'
import type { PlacedLine } from './placed-text.ts'
import type { BidiRun, ResolvedTextStyle } from './text-types.ts'
import { middleOfWord } from './word-middles.ts'

/** A joined word of which only some letters are to be drawn, or each group of letters in its own way. */
interface PartialWord {
  run: BidiRun
  /** All letters that are joined with each other. */
  start: number
  end: number
  style: ResolvedTextStyle
  /** The letters to draw, in order. */
  groups: readonly CharacterGroup[]
  /** The middle on which the letters stand. */
  y: number
}

/** Returns false when the letters can't be drawn apart without breaking their joins. */
export function drawPartialArabic(
  drawing: TextDrawing,
  placed: PlacedLine,
  word: PartialWord,
  pass: TextPass,
): boolean {
  if (
    drawing.geometry.boost === 0 &&
    !hasTranslucentJoins(placed, word) &&
    drawByCluster(drawing, placed, word, pass)
  ) {
    return true
  }
  return drawByScratch(drawing, placed, word, pass)
}

/** Letters that are drawn one by one overlap a little, which shows when they are translucent. */
function hasTranslucentJoins({ clusters }: PlacedLine, { groups }: PartialWord): boolean {
  return groups.some(({ start, end, alpha }) => {
    const isTranslucent = alpha > LEAST_ALPHA && alpha < 1 - LEAST_ALPHA
    return isTranslucent && clusters?.some((cluster) => cluster.start > start && cluster.start < end)
  })
}

function glyphRun(word: PartialWord, text: string, x: number, width: number): GlyphRun {
  return { text, x, y: word.y, width, style: word.style, dir: word.run.dir }
}

function drawByCluster(drawing: TextDrawing, placed: PlacedLine, word: PartialWord, pass: TextPass): boolean {
  const { run, start, end, groups } = word
  const clusters = placed.clusters?.filter((cluster) => cluster.start >= start && cluster.start < end)
  if (!clusters?.length || !fitsInPieces(drawing, placed, word, clusters)) return false
  const { canvas } = drawing.geometry
  for (const { start: first, end: last, alpha, transform } of groups) {
    if (alpha <= LEAST_ALPHA) continue
    for (const cluster of clusters) {
      if (cluster.start < first || cluster.start >= last || !cluster.glyph) continue
      const { x, width } = clusterBox(placed, run, cluster)
      const glyph = withTransformedStyle(drawing, glyphRun(word, cluster.glyph, x, width), transform)
      canvas.save()
      canvas.globalAlpha *= alpha
      const pivot = {
        x: x + width / 2,
        ofWord: middleOfWord(drawing.geometry, placed, drawing.transforms, run, cluster),
      }
      drawMoved(drawing, glyph, transform, pivot, (run, on) => drawGlyphRun(drawing, on, run, pass))
      canvas.restore()
    }
  }
  return true
}

function clusterBox({ placement }: PlacedLine, run: BidiRun, { start, end }: ArabicCluster) {
  const { mrX, textX } = placement
  const width = mrX(start, end)
  const before = mrX(run.start, start)
  return { x: textX + run.x + (run.dir === 'ltr' ? before : run.w - before - width), width }
}

/** Whether the font has every joined letter by itself, and they are together as wide as the word. */
function fitsInPieces(
  { geometry }: TextDrawing,
  placed: PlacedLine,
  word: PartialWord,
  clusters: readonly ArabicCluster[],
): boolean {
  const { canvas } = geometry
  const { run, start, end, style } = word
  const { width } = rangeBox(placed, run, start, end)
  let sum = 0
  for (const { glyph } of clusters) {
    const own = measureGlyphs(canvas, style, glyph, trackingPx(style, 0)).width * style.charWidth
    if (own <= 0 && hasArabicLetter(glyph)) return false
    sum += own
  }
  const spaces = placed.line.text.slice(start, end).split(' ').length - 1
  const expected = width - spaces * placed.placement.spaceExtra
  return sum > 0 && Number.isFinite(sum) && Math.abs(sum - expected) <= Math.max(3, 0.15 * expected)
}

/** Draws the whole word aside for each group, keeps the group's part of it, and puts that into the picture. */
function drawByScratch(drawing: TextDrawing, placed: PlacedLine, word: PartialWord, pass: TextPass): boolean {
  const { geometry, scale, part } = drawing
  const { canvas, width: rasterWidth, height: rasterHeight } = geometry
  const { run, start, end, groups, style } = word
  const box = rangeBox(placed, run, start, end)
  const text = glyphsOf(placed, start, end, style)
  // The scratch canvas has whole pixels, which must meet those of the raster.
  const drawnSize = (size: number) => Math.max(1, Math.round(size * scale)) / scale
  for (const group of groups) {
    if (group.alpha <= LEAST_ALPHA) continue
    const scratch = drawing.scratch(rasterWidth, rasterHeight)
    if (!scratch) return false
    const whole = withTransformedStyle(drawing, glyphRun(word, text, box.x, box.width), group.transform)
    drawGlyphRun(drawing, scratch.ctx, whole, pass)
    const span = groupSpan(placed, word, group, effectiveFontSize(style) + box.width)
    const [left, right] = span.map((x) => Math.round(x * scale) / scale) as [number, number]
    scratch.ctx.clearRect(0, 0, left, rasterHeight)
    scratch.ctx.clearRect(right, 0, rasterWidth - right, rasterHeight)
    canvas.save()
    canvas.globalAlpha *= group.alpha
    const pivot = { x: (left + right) / 2, ofWord: middleOfWord(geometry, placed, drawing.transforms, run, group) }
    drawMoved(drawing, whole, group.transform, pivot, (_run, on) =>
      on.drawImage(scratch.image, part.x, part.y, drawnSize(part.w), drawnSize(part.h)),
    )
    canvas.restore()
  }
  return true
}

/** From edge to edge, and further where no other group follows, for ink beyond the advance. */
function groupSpan(placed: PlacedLine, { run, start, end }: PartialWord, group: CharacterGroup, room: number) {
  const first = edgeX(placed, run, group.start)
  const last = edgeX(placed, run, group.end)
  const sign = run.dir === 'ltr' ? 1 : -1
  const a = group.start === start ? first - sign * room : first
  const b = group.end === end ? last + sign * room : last
  return [Math.min(a, b), Math.max(a, b)]
}
