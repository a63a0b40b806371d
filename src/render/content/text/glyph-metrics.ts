import { fontChanges } from '../fonts/font-registry.ts'
import { firstStrongDirection } from './bidi-runs.ts'
import { applyCanvasFont, canvasFontText, setLetterSpacing } from './canvas-font.ts'
import { hasArabic } from './character-classes.ts'
import { effectiveFontSize } from './character-styles.ts'
import { hasJoinedForm, withPlainLetters } from './joined-forms.ts'
import { wordsAndBlanks } from './placed-words.ts'
import type { ResolvedTextStyle, TextCanvas } from './text-types.ts'

/** The size of a text in one font, in pixels. Ink is measured from the line through the middle of the letters. */
interface GlyphMetrics {
  width: number
  /** How far the ink reaches left of the start, and from there to the right. */
  left: number
  right: number
  above: number
  below: number
}

interface FontMetrics {
  texts: Map<string, GlyphMetrics>
  baseline?: number
  evenBaseline?: number
  hasJoinedForms?: boolean
  drawsTatweel?: boolean
}

/** Characters whose metrics are kept. Animated text is measured anew in each frame, but its letters stay the same. */
const MAX_KEPT_CHARACTERS = 1_000_000

const metricsByFont = new Map<string, FontMetrics>()
let keptCharacters = 0
let keptSince = -1

function metricsOf(style: ResolvedTextStyle): FontMetrics {
  const { sources } = fontChanges()
  if (sources !== keptSince || keptCharacters > MAX_KEPT_CHARACTERS) {
    metricsByFont.clear()
    keptCharacters = 0
    keptSince = sources
  }
  const font = canvasFontText(style)
  let metrics = metricsByFont.get(font)
  if (!metrics) metricsByFont.set(font, (metrics = { texts: new Map() }))
  return metrics
}

/** Measures a text as the canvas draws it, before any stretching by the style's character width. */
export function measureGlyphs(
  canvas: TextCanvas,
  style: ResolvedTextStyle,
  text: string,
  letterSpacing: number,
): GlyphMetrics {
  return measureDrawn(canvas, style, drawableText(canvas, style, text), letterSpacing)
}

function measureDrawn(canvas: TextCanvas, style: ResolvedTextStyle, text: string, letterSpacing: number): GlyphMetrics {
  const { texts } = metricsOf(style)
  const key = letterSpacing === 0 ? text : `${letterSpacing}\n${text}`
  const known = texts.get(key)
  if (known) return known
  const parts = wordsAndBlanks(text)
  const metrics =
    parts.length > 1
      ? metricsInRow(asSeen(parts, text).map((part) => measureDrawn(canvas, style, part, letterSpacing)))
      : measureWord(canvas, style, text, letterSpacing)
  texts.set(key, metrics)
  keptCharacters += key.length + 10
  return metrics
}

/** The parts of a text from left to right. */
function asSeen(parts: readonly string[], text: string): readonly string[] {
  return firstStrongDirection(text) === 'rtl' ? parts.toReversed() : parts
}

function metricsInRow(parts: readonly GlyphMetrics[]): GlyphMetrics {
  const ink = { left: -Infinity, right: -Infinity, above: -Infinity, below: -Infinity }
  let width = 0
  for (const part of parts) {
    // Blanks have no ink.
    if (part.left + part.right > 0) {
      ink.left = Math.max(ink.left, part.left - width)
      ink.right = Math.max(ink.right, part.right + width)
      ink.above = Math.max(ink.above, part.above)
      ink.below = Math.max(ink.below, part.below)
    }
    width += part.width
  }
  return { ...parts[0]!, ...(ink.right > -Infinity && ink), width }
}

function measureWord(canvas: TextCanvas, style: ResolvedTextStyle, text: string, letterSpacing: number): GlyphMetrics {
  applyCanvasFont(canvas, style)
  setLetterSpacing(canvas, letterSpacing)
  canvas.textBaseline = 'middle'
  canvas.textAlign = 'left'
  // Joiners only work in text from right to left, and signs stand on its other side.
  canvas.direction = hasArabic(text) || firstStrongDirection(text) === 'rtl' ? 'rtl' : 'ltr'
  const measured = canvas.measureText(text)
  return {
    width: measured.width,
    left: measured.actualBoundingBoxLeft,
    right: measured.actualBoundingBoxRight,
    above: measured.actualBoundingBoxAscent,
    below: measured.actualBoundingBoxDescent,
  }
}

/** From the middle, where text is placed, down to the line on which the style's letters stand. */
export function baselineBelowMiddle(canvas: TextCanvas, style: ResolvedTextStyle): number {
  const font = metricsOf(style)
  if (font.baseline === undefined) {
    applyCanvasFont(canvas, style)
    canvas.textBaseline = 'middle'
    font.baseline = -canvas.measureText('H').alphabeticBaseline
  }
  return font.baseline
}

const LARGE = 1000

/** The same as a share of the font size, which the canvas follows only roughly: it rounds the font's height. */
export function evenBaseline(canvas: TextCanvas, style: ResolvedTextStyle): number {
  const font = metricsOf(style)
  if (font.evenBaseline === undefined) {
    const large = baselineBelowMiddle(canvas, { ...style, fontSize: LARGE, script: null })
    font.evenBaseline = (large / LARGE) * effectiveFontSize(style)
  }
  return font.evenBaseline
}

const SAMPLE = '\u0628\u0633\u0645 \u0633\u0644\u0627\u0645'
const JOINED_SAMPLE = '\ufe91\ufeb4\ufee2 \ufeb3\ufefc\ufee1'
/** A noncharacter, which fonts draw as the sign for a missing glyph. */
const MISSING = '\u{10ffff}'

/** The text in characters that the style's font draws itself. */
export function drawableText(canvas: TextCanvas, style: ResolvedTextStyle, text: string): string {
  if (!hasJoinedForm(text)) return text
  const font = metricsOf(style)
  const width = (sample: string) => measureDrawn(canvas, style, sample, 0).width
  font.hasJoinedForms ??= Math.abs(width(SAMPLE) - width(JOINED_SAMPLE)) <= 0.01 * width(SAMPLE)
  return font.hasJoinedForms ? text : withPlainLetters(text)
}

/** Whether the font has a tatweel that can be drawn longer. */
export function fontDrawsTatweel(canvas: TextCanvas, style: ResolvedTextStyle): boolean {
  const font = metricsOf(style)
  if (font.drawsTatweel === undefined) {
    const tatweel = measureDrawn(canvas, style, '\u0640', 0).width
    font.drawsTatweel = tatweel > 0.01 && Math.abs(tatweel - measureDrawn(canvas, style, MISSING, 0).width) > 0.01
  }
  return font.drawsTatweel
}
