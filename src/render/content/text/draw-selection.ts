import type { PathGuide } from '../../../document/paths/path-guides.ts'
import { drawTextCursor, textCursorMetrics } from '../../../document/text/text-cursor.ts'
import { caretDirection, caretXForIndex, caretXInRun } from './carets.ts'
import type { TextDrawing } from './draw-glyphs.ts'
import { glyphsOnGuide, placeOnGuide, pointOnGuide } from './path-placements.ts'
import { CARET_WIDTH, LINE_BREAK_MARK, type TextGeometry } from './text-geometry.ts'
import type { PlacedLine } from './placed-text.ts'

const CARET_COLOR = 'rgba(239, 68, 68, 0.9)'
const RANGE_COLOR = 'rgba(239, 68, 68, 0.5)'

/** The lines up to the first that lies below the box. */
function* visibleLines(geometry: TextGeometry): Generator<PlacedLine & { top: number; height: number }> {
  for (const [index, height] of geometry.layout.heights.entries()) {
    if (geometry.isHidden(index)) return
    const placed = geometry.lineAt(index)
    yield { ...placed, top: placed.y - height / 2, height }
  }
}

/** The cursor of a typewriter, behind the letter that it typed last. */
export function drawTypewriterCursor({ geometry, paints }: TextDrawing): void {
  const { input, canvas, styles, guide } = geometry
  const { cursorIndex: index, cursorShape, cursorWidth, cursorSize, cursorGap = 0 } = input
  if (index === undefined) return
  for (const placed of visibleLines(geometry)) {
    const { line, placement, y } = placed
    if (index < line.start || index > line.end) continue
    const style = styles.at(Math.max(line.start, index - 1))
    const fill = paints.fillOf(style)
    if (!fill) return
    const metrics = textCursorMetrics(style.fontSize, cursorShape, cursorWidth, cursorSize)
    const gap = 1 + style.fontSize * cursorGap
    const isRtl = caretDirection(placement.runs, index - line.start) === 'rtl'
    const caret = Math.round(placement.textX + caretXForIndex(placement.runs, index - line.start, placement.mrX))
    canvas.save()
    if (guide) placeOnGuide(geometry, placed, guide, caret)
    canvas.fillStyle = fill
    drawTextCursor(canvas, isRtl ? caret - gap - metrics.width : caret + gap, y, metrics)
    canvas.restore()
    return
  }
}

export function drawTextSelection({ geometry }: TextDrawing): void {
  const { canvas, input } = geometry
  if (!input.selection) return
  const { start, end } = input.selection
  canvas.save()
  if (start === end) {
    canvas.fillStyle = CARET_COLOR
    drawCaret(geometry, start)
  } else {
    canvas.globalCompositeOperation = 'destination-over'
    canvas.fillStyle = RANGE_COLOR
    drawRange(geometry, Math.min(start, end), Math.max(start, end))
  }
  canvas.restore()
}

function drawCaret(geometry: TextGeometry, index: number): void {
  // Where a line ends within a word, the caret there stands before the rest of it.
  const own = [...visibleLines(geometry)].findLast(({ line }) => line.start <= index && index <= line.end)
  if (!own) return
  const { line, placement, top, height } = own
  const x = placement.textX + caretXForIndex(placement.runs, index - line.start, placement.mrX)
  if (geometry.guide) placeOnGuide(geometry, own, geometry.guide, x)
  geometry.canvas.fillRect(Math.round(x), Math.round(top), CARET_WIDTH, Math.round(height))
}

function drawRange(geometry: TextGeometry, start: number, end: number): void {
  const { canvas, input, guide } = geometry
  for (const placed of visibleLines(geometry)) {
    const { line, placement, top, height } = placed
    if (start > line.end || end < line.start) continue
    if (guide) {
      coverOnPath(geometry, placed, guide, start, end)
      continue
    }
    const { runs, mrX, textX, textW, baseDir } = placement
    const cover = (a: number, b: number) => {
      const left = Math.round(textX + Math.min(a, b))
      canvas.fillRect(left, Math.round(top), Math.round(textX + Math.max(a, b)) - left, Math.round(height))
    }
    for (const run of runs) {
      const from = Math.max(start - line.start, run.start)
      const to = Math.min(end - line.start, run.end)
      if (from < to) cover(caretXInRun(run, from, mrX), caretXInRun(run, to, mrX))
    }
    const mark = LINE_BREAK_MARK * input.fontSize
    if (end > line.end) cover(baseDir === 'rtl' ? -mark : textW, baseDir === 'rtl' ? 0 : textW + mark)
  }
}

/** Letter by letter, and filled as one: they overlap on the inner side of a curve. */
function coverOnPath(geometry: TextGeometry, placed: PlacedLine, guide: PathGuide, from: number, to: number): void {
  const { canvas, layout, width, height } = geometry
  const half = layout.heights[0]! / 2
  canvas.beginPath()
  for (const glyph of glyphsOnGuide(geometry, placed, guide)) {
    if (glyph.start < from || glyph.end > to) continue
    const left = placed.placement.textX + glyph.x - glyph.width / 2
    const right = left + glyph.width
    const corners = [
      [left, -half],
      [right, -half],
      [right, half],
      [left, half],
    ] as const
    for (const [index, [x, down]] of corners.entries()) {
      const corner = pointOnGuide(geometry, placed, guide, x, down)
      if (index === 0) canvas.moveTo(width / 2 + corner.x, height / 2 + corner.y)
      else canvas.lineTo(width / 2 + corner.x, height / 2 + corner.y)
    }
    canvas.closePath()
  }
  canvas.fill()
}
