import { toCssRgba } from '../../../document/color/color-conversions.ts'
import type { Rect, Vec2 } from '../../../document/records/value-types.ts'
import type { CharTransform } from '../../../document/text/char-transform.ts'
import { measureArabicSegments, type ArabicSegment } from './arabic-segments.ts'
import { applyCanvasFont, setLetterSpacing } from './canvas-font.ts'
import { hasArabic } from './character-classes.ts'
import { trackingPx } from './character-styles.ts'
import { underlineExtent } from './drawn-reach.ts'
import { drawableText } from './glyph-metrics.ts'
import { strokeTextOutline } from './outline-stroke.ts'
import { type PlacedWords, placeWords } from './placed-words.ts'
import type { TextGeometry } from './text-geometry.ts'
import type { TextPaints } from './text-paints.ts'
import type { ResolvedTextStyle, TextCanvas, TextDirection, TextRasterSink } from './text-types.ts'

/** Strokes of one letter never lie on the fill of the next: all of one kind are drawn before the other. */
export type TextPass = 'both' | 'fill' | 'stroke'

/** What all steps of one drawing share. */
export interface TextDrawing {
  geometry: TextGeometry
  paints: TextPaints
  scratch: TextRasterSink['scratch']
  /** Canvas pixels per layer pixel. */
  scale: number
  /** The part of the picture that the canvas shows, in layer pixels, and its size in the canvas's. */
  part: Rect
  size: Vec2
  /** One per UTF-16 code unit of the content: from animators, or the places on a path. */
  transforms: readonly (CharTransform | null)[] | null
}

/** A piece of text in one style, with its left edge and the middle of its line. */
export interface GlyphRun {
  text: string
  x: number
  y: number
  width: number
  style: ResolvedTextStyle
  dir: TextDirection
  /** Fills in place of the style's own fill. */
  fill?: string | CanvasGradient | undefined
}

function selectFont(canvas: TextCanvas, run: GlyphRun, boost: number): void {
  applyCanvasFont(canvas, run.style)
  setLetterSpacing(canvas, trackingPx(run.style, boost))
  canvas.direction = run.dir
}

/** A canvas sets text that is less steep than this on whole pixels. */
export const LEAST_TILT = 0.0005

/** Too little to be seen, but from now on letters can stand between two pixels. The point at `x` stays where it is. */
export function tiltCanvas(canvas: TextCanvas, tilt: number, x: number): void {
  canvas.transform(1, tilt, 0, 1, 0, -tilt * x)
}

/** At their own size, letters that keep it stand on whole pixels already, and are sharper there. */
export function isLevel({ scale, geometry: { input } }: TextDrawing): boolean {
  return scale === 1 && !input.isResizing && !input.hasMovingLetters
}

/** Draws on the given canvas, whose state changes but for transforms and clips. */
export function drawGlyphRun(drawing: TextDrawing, canvas: TextCanvas, run: GlyphRun, pass: TextPass): void {
  const { boost } = drawing.geometry
  selectFont(canvas, run, boost)
  const tilt = isLevel(drawing) ? 0 : (1.1 * LEAST_TILT) / drawing.scale
  const middle = run.x + run.width / 2
  if (tilt) tiltCanvas(canvas, tilt, middle)
  if (boost === 0 || !hasArabic(run.text)) drawGlyphs(drawing, canvas, run, pass)
  else drawStretched(drawing, canvas, run, pass)
  if (tilt) tiltCanvas(canvas, -tilt, middle)
}

function drawGlyphs(drawing: TextDrawing, canvas: TextCanvas, run: GlyphRun, pass: TextPass): void {
  const { charWidth } = run.style
  if (charWidth === 1) return paintGlyphs(drawing, canvas, run, pass)
  if (charWidth === 0) return
  const { a, b, c, d, e, f } = canvas.getTransform()
  canvas.translate(run.x, 0)
  canvas.scale(charWidth, 1)
  canvas.translate(-run.x, 0)
  paintGlyphs(drawing, canvas, { ...run, width: run.width / charWidth }, pass)
  canvas.setTransform(a, b, c, d, e, f)
}

function paintGlyphs(drawing: TextDrawing, canvas: TextCanvas, run: GlyphRun, pass: TextPass): void {
  const { geometry, paints } = drawing
  const { style, x, y } = run
  const placed = placeWords(canvas, drawableText(canvas, style, run.text), x, y)
  const fill = run.fill ?? paints.fillOf(style)
  const stroke = paints.strokeOf(style)
  const { strokeOverFill } = geometry.input
  const isInside = style.strokePosition === 'inside'
  const drawFill = () => {
    if (!fill) return
    canvas.fillStyle = fill
    for (const word of placed.words) canvas.fillText(word.text, word.x, y)
  }
  const drawStroke = () => {
    if (stroke) strokeGlyphs(drawing, canvas, run, placed, stroke)
  }
  // A stroke within the letter needs its fill below it, and goes along with it.
  const strokesInFillPass = isInside && !strokeOverFill
  if (pass === 'both' && !strokeOverFill && !isInside) drawStroke()
  if (pass !== 'stroke') drawFill()
  if (pass === 'both' && (strokeOverFill || isInside)) drawStroke()
  if (pass === 'fill' && strokesInFillPass) drawStroke()
  if (pass === 'stroke' && !strokesInFillPass) drawStroke()
  if (style.underline && fill && pass !== 'stroke') fillUnderline(canvas, run, fill)
}

/**
 * One dash round the whole contour. A closed one leaves a hole in a stroke that is wider than a dot, as if that were
 * the middle of a ring; the caps of an open one fill it.
 */
const OPEN_CONTOUR = [1e5, 0]

function strokeGlyphs(
  { geometry, paints, size }: TextDrawing,
  canvas: TextCanvas,
  run: GlyphRun,
  placed: PlacedWords,
  stroke: string | CanvasGradient,
) {
  const { style } = run
  const { strokePosition, strokeWidth } = style
  canvas.strokeStyle = stroke
  canvas.lineJoin = 'round'
  canvas.miterLimit = 2
  canvas.lineCap = 'round'
  canvas.setLineDash(OPEN_CONTOUR)
  canvas.lineWidth = strokePosition === 'center' ? strokeWidth : 2 * strokeWidth
  const isInside = strokePosition === 'inside'
  const isFillOpaque = !run.fill && paints.isOpaque(style)
  // An opaque fill on top hides the lines where the contours of a letter overlap.
  const isCovered = isFillOpaque && !isInside && !geometry.input.strokeOverFill
  if (isCovered && canvas.globalAlpha === 1) {
    for (const { text, x } of placed.words) canvas.strokeText(text, x, placed.y)
    return
  }
  const blending = canvas.globalCompositeOperation
  // Cut by the fill itself, the stroke leaves no fringe of it.
  const isFillBelow = !geometry.input.strokeOverFill || (canvas === geometry.canvas && !paints.isApart)
  const isCutByFill = isInside && isFillOpaque && isFillBelow
  if (isCutByFill) canvas.globalCompositeOperation = 'source-atop'
  // The other half is cut off here where no fill does that.
  const isHalved = isInside ? !isCutByFill : !isCovered
  const half = isHalved && strokePosition !== 'center' ? strokePosition : null
  // A letter fades as a whole: what its fill covers of the stroke doesn't come through. Blurred halves would part.
  const { globalAlpha } = canvas
  const cover = isCovered && canvas.filter === 'none' ? globalAlpha : 0
  const ownAlpha = paints.strokeAlphaOf(style)
  if (ownAlpha < 1) {
    canvas.strokeStyle = toCssRgba({ ...style.strokeColor, a: 1 })
    canvas.globalAlpha *= ownAlpha
  }
  strokeTextOutline(canvas, size, placed, cover > 0 ? 'outside' : half, cover)
  Object.assign(canvas, { globalAlpha, globalCompositeOperation: blending })
}

function fillUnderline(
  canvas: TextCanvas,
  { style, x, y, width }: Pick<GlyphRun, 'style' | 'x' | 'y' | 'width'>,
  fill: string | CanvasGradient,
): void {
  const { top, height } = underlineExtent(style)
  canvas.fillStyle = fill
  canvas.fillRect(Math.round(x), Math.round(y + top), Math.ceil(width), height)
}

/** An underline alone, for text whose words are drawn one by one. */
export function drawUnderline(
  { geometry, paints }: TextDrawing,
  run: Pick<GlyphRun, 'style' | 'x' | 'y' | 'width'>,
): void {
  const fill = paints.fillOf(run.style)
  if (fill) fillUnderline(geometry.canvas, run, fill)
}

/** Arabic under a tracking boost: its letters stay joined, and its tatweels grow. */
function drawStretched(drawing: TextDrawing, canvas: TextCanvas, run: GlyphRun, pass: TextPass): void {
  const { boost } = drawing.geometry
  const { style, dir } = run
  let x = dir === 'rtl' ? run.x + run.width : run.x
  const segments = measureArabicSegments(canvas, run.text, style, boost)
  selectFont(canvas, run, boost)
  for (const segment of segments) {
    if (dir === 'rtl') x -= segment.w
    setLetterSpacing(canvas, trackingPx(style, segment.arabic ? 0 : boost))
    const own = { ...run, text: segment.text, x, width: segment.w }
    if (segment.units) drawUnits(drawing, canvas, own, segment.units, pass)
    else drawGlyphs(drawing, canvas, own, pass)
    if (dir !== 'rtl') x += segment.w
  }
  setLetterSpacing(canvas, trackingPx(style, boost))
}

function drawUnits(
  drawing: TextDrawing,
  canvas: TextCanvas,
  run: GlyphRun,
  units: NonNullable<ArabicSegment['units']>,
  pass: TextPass,
): void {
  let x = run.dir === 'rtl' ? run.x + run.width : run.x
  for (const unit of units) {
    if (run.dir === 'rtl') x -= unit.drawnW
    const own = { ...run, text: unit.text, x, width: unit.drawnW }
    if (unit.tatweel && Math.abs(unit.drawnW - unit.w) > 0.01) drawTatweels(drawing, canvas, own, unit.w, pass)
    else drawGlyphs(drawing, canvas, own, pass)
    if (run.dir !== 'rtl') x += unit.drawnW
  }
}

/** Fills the width with copies of the tatweel, each half over the one before. */
function drawTatweels(drawing: TextDrawing, canvas: TextCanvas, run: GlyphRun, natural: number, pass: TextPass): void {
  const { x, width } = run
  const places: number[] = []
  const step = Math.max(natural / 2, 1)
  for (let offset = 0; offset < width - natural; offset += step) places.push(x + offset)
  places.push(width < natural ? x : x + width - natural)
  canvas.save()
  canvas.beginPath()
  canvas.rect(x - 0.5, 0, width + 1, drawing.geometry.height)
  canvas.clip()
  for (const place of places) drawGlyphs(drawing, canvas, { ...run, x: place, width: natural }, pass)
  canvas.restore()
}
