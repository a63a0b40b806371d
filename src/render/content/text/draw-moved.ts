import type { Vec2 } from '../../../document/records/value-types.ts'
import type { CharTransform } from '../../../document/text/char-transform.ts'
import { drawBlurred, type DrawGlyphs } from './blurred-glyphs.ts'
import { effectiveFontSize, trackingPx } from './character-styles.ts'
import { type GlyphRun, LEAST_TILT, tiltCanvas, type TextDrawing } from './draw-glyphs.ts'
import { measureGlyphs } from './glyph-metrics.ts'
import type { TextCanvas } from './text-types.ts'
import { movedByWord } from './word-middles.ts'

/** The run with the font axes and the fill that the transform gives it. */
export function withTransformedStyle(
  { geometry, paints }: TextDrawing,
  run: GlyphRun,
  transform: CharTransform | null,
): GlyphRun {
  if (!transform) return run
  const { axisDelta, fill, fillMix = 0 } = transform
  const style = geometry.styles.movedBy(run.style, axisDelta)
  return { ...run, style, fill: fill && fillMix > 0 ? paints.fillToward(run.style, fill, fillMix) : undefined }
}

interface Pivot {
  x: number
  /** The middle of the word that the run is a piece of; null when it is all of it. */
  ofWord: Vec2 | null
}

/** Draws with the canvas moved, turned, scaled and blurred as the transform says, about a pivot of the run. */
export function drawMoved(
  drawing: TextDrawing,
  run: GlyphRun,
  transform: CharTransform | null,
  pivot: Pivot,
  draw: DrawGlyphs,
): void {
  const { canvas, boost } = drawing.geometry
  if (!transform) return draw(run, canvas)
  const { tx, ty, sx, sy, rot, blur, pathTo } = transform
  const pivotY = transform.pivotY ?? inkMiddle(canvas, run, boost)
  const at = pathTo ?? { x: pivot.x, y: pivotY }
  const withWord = movedByWord(transform, at, pivot.ofWord)
  const x = at.x + tx + withWord.x
  const y = at.y + ty + withWord.y
  const place: DrawGlyphs = (placed, on) => {
    on.save()
    on.translate(x, y)
    // It has to last while they are small.
    tiltCanvas(on, 2 * LEAST_TILT, 0)
    if (rot) on.rotate((rot * Math.PI) / 180)
    if (sx !== 1 || sy !== 1) on.scale(sx, sy)
    on.translate(-pivot.x, -pivotY)
    draw(placed, on)
    on.restore()
  }
  if (blur > 0) drawBlurred(drawing, run, transform, { x, y }, place)
  else place(run, canvas)
}

/** Letters turn about the middle of what is seen of them. */
function inkMiddle(canvas: TextCanvas, run: GlyphRun, boost: number): number {
  const { above, below } = measureGlyphs(canvas, run.style, run.text, trackingPx(run.style, boost))
  return run.y - (above > 0 || below > 0 ? (above - below) / 2 : 0.26 * effectiveFontSize(run.style))
}
