import { fontVariationSettingsValue, quantizeAxisValues, resolveAxisValues } from '../fonts/axis-values.ts'
import { fontChanges, isContinuousFamily } from '../fonts/font-registry.ts'
import { instancedFaceFamily } from '../fonts/instanced-faces.ts'
import { shapeArabic } from './arabic-shaping.ts'
import { hasArabic } from './character-classes.ts'
import { effectiveFontSize, effectiveFontWeight } from './character-styles.ts'
import type { ResolvedTextStyle, TextCanvas } from './text-types.ts'

interface CanvasFont {
  font: string
  variations: string
  changes: number
}

const canvasFonts = new WeakMap<ResolvedTextStyle, CanvasFont>()

/** Selects the font in which the canvas draws and measures the style. */
export function applyCanvasFont(canvas: TextCanvas, style: ResolvedTextStyle): void {
  const { font, variations } = canvasFontOf(style)
  // Otherwise some systems fit the letters to whole pixels: they'd be taller at rest than while they move.
  if ('textRendering' in canvas) canvas.textRendering = 'geometricPrecision'
  canvas.font = font
  if ('fontVariationSettings' in canvas) canvas.fontVariationSettings = variations
}

/** The same for styles that are drawn in the same font. */
export function canvasFontText(style: ResolvedTextStyle): string {
  return canvasFontOf(style).font
}

function canvasFontOf(style: ResolvedTextStyle): CanvasFont {
  let known = canvasFonts.get(style)
  const changes = fontChanges().all
  if (known?.changes !== changes) canvasFonts.set(style, (known = { ...describeFont(style), changes }))
  return known
}

function describeFont(style: ResolvedTextStyle) {
  const { fontFamily, fontAxes, italic, caps } = style
  const weight = effectiveFontWeight(style)
  const hasAxes = Object.keys(fontAxes ?? {}).length > 0
  const axes =
    hasAxes || (!italic && isContinuousFamily(fontFamily)) ? resolveAxisValues(fontFamily, fontAxes, weight) : undefined
  const slant = italic ? 'italic ' : ''
  const variant = caps === 'small' ? 'small-caps ' : ''
  const families = [instancedFaceFamily(fontFamily, axes), fontFamily].map((name) => JSON.stringify(name))
  // Counts for fallback fonts only, and would otherwise make a font of its own for every step of an animation.
  const cssWeight = clampForCss(axes ? (quantizeAxisValues(fontFamily, axes)['wght'] ?? weight) : weight, 1, 1000)
  const size = clampForCss(effectiveFontSize(style), 0, 1e5)
  return {
    font: `${slant}${variant}${cssWeight} ${size}px ${families.join(', ')}, system-ui, sans-serif`,
    variations: fontVariationSettingsValue(axes) || 'normal',
  }
}

/** A canvas ignores a font that isn't valid, and would go on with the one before. */
function clampForCss(value: number, min: number, max: number): number {
  return Number.isFinite(value) ? Math.min(max, Math.max(min, value)) : min
}

export function setLetterSpacing(canvas: TextCanvas, spacing: number): void {
  if (!('letterSpacing' in canvas)) return
  const letterSpacing = `${Number.isFinite(spacing) ? spacing : 0}px`
  canvas.letterSpacing = letterSpacing
  // Since it was saved, the canvas doesn't tell its spacing until that changes, and sheets like it would lack it.
  if (canvas.letterSpacing === '') Object.assign(canvas, { letterSpacing: '0px' }, { letterSpacing })
}

/** Greek capitals have no accents, but keep the two dots that part vowels. */
const GREEK_LETTERS = /\p{Script=Greek}\p{M}*/gu
const GREEK_ACCENTS = /[\u0300\u0301\u0313\u0314\u0342]/g
const STRESS = /[\u0300\u0301\u0342]/
const DOTS = '\u0308'

/**
 * Letter by letter, so that a part of a word looks as it does in the whole; `before` is the character in front of it. An
 * accent that parts two vowels leaves them dots: Μάιος becomes ΜΑΪΟΣ.
 */
export function withCaps(text: string, { caps }: Pick<ResolvedTextStyle, 'caps'>, before = ''): string {
  if (!caps) return text
  const bare = text.replace(GREEK_LETTERS, (letter, index: number) => {
    const isParted = /^[ιυ]$/i.test(letter) && STRESS.test((text[index - 1] ?? before).normalize('NFD'))
    const plain = letter.normalize('NFD').replace(GREEK_ACCENTS, '')
    return (isParted ? plain + DOTS : plain).normalize('NFC')
  })
  return caps === 'all' ? bare.toUpperCase() : bare
}

/** The text as it is drawn: in capitals where the style says so, and with Arabic letters in their joined forms. */
export function displayText(text: string, style: Pick<ResolvedTextStyle, 'caps'>, before?: string): string {
  const cased = withCaps(text, style, before)
  const clusters = hasArabic(cased) ? shapeArabic(cased) : null
  return clusters ? clusters.map(({ glyph }) => glyph).join('') : cased
}
