import type { FontAxes, StyleRun } from '../../../document/records/layer-types.ts'
import { styleAtIndex } from '../../../document/text/style-runs.ts'
import { axesKey, hasAxisOffsets, resolveAxisValues } from '../fonts/axis-values.ts'
import { caretBoundaryAfter } from './carets.ts'
import { JOINER_TEXT } from './character-classes.ts'
import type { ResolvedTextStyle, StyleSegment, TextBaseStyle, TextDirection } from './text-types.ts'

const WHITE = { r: 1, g: 1, b: 1, a: 1 }
/** The size of sub- and superscript. */
const SCRIPT_SIZE = 0.65
/** Extra spacing of a boost of 1, in font sizes. */
const BOOST_SPACING = 0.67

/** What an animator adds to the font axes of a character. */
export type AxisDeltaAt = (index: number) => FontAxes | undefined

type Runs = readonly StyleRun[] | null | undefined

/** The style of one character: later runs win, key by key. */
export function resolvedStyleAt(base: TextBaseStyle, styleRuns: Runs, index: number): ResolvedTextStyle {
  const own = styleAtIndex(styleRuns ?? undefined, index)
  return {
    fontFamily: own.fontFamily ?? base.fontFamily,
    fontSize: own.fontSize ?? base.fontSize,
    fontWeight: own.fontWeight ?? base.fontWeight,
    fontAxes: own.fontAxes ?? base.fontAxes,
    bold: own.bold ?? false,
    italic: own.italic ?? base.italic,
    underline: own.underline ?? false,
    fill: own.fill ?? base.fill,
    usesLayerFill: !own.fill,
    fillPaint: own.fillPaint ?? null,
    strokeColor: own.strokeColor ?? WHITE,
    strokeWidth: own.strokeWidth ?? 0,
    strokePaint: own.strokePaint ?? null,
    strokePosition: own.strokePosition ?? 'center',
    charWidth: own.charWidth ?? 1,
    leading: own.leading ?? base.lineHeight,
    tracking: own.tracking ?? base.letterSpacing,
    caps: own.caps ?? null,
    script: own.script ?? null,
    direction: own.direction ?? 'ltr',
  }
}

/** The direction that a style sets; the last run that covers the character and sets one counts. */
export function styleRunDirectionAt(styleRuns: Runs, index: number): TextDirection | null {
  const run = styleRuns?.findLast(({ start, end, direction }) => direction && start <= index && index < end)
  return run?.direction ?? null
}

export function effectiveFontSize({ script, fontSize }: ResolvedTextStyle): number {
  return script ? SCRIPT_SIZE * fontSize : fontSize
}

export function effectiveFontWeight({ fontAxes, fontWeight, bold }: ResolvedTextStyle): number {
  const axis = fontAxes?.['wght']
  const weight = axis !== undefined && Number.isFinite(axis) ? axis : fontWeight
  return bold ? Math.max(700, Math.min(900, weight + 200)) : weight
}

/** The spacing after each character, in pixels. */
export function trackingPx({ tracking, fontSize }: ResolvedTextStyle, boost: number): number {
  return tracking + fontSize * boost * BOOST_SPACING
}

const measureKeys = new WeakMap<ResolvedTextStyle, string>()
const styleKeys = new WeakMap<ResolvedTextStyle, string>()

/** Equal for styles with glyphs of the same size; colours and strokes don't count. */
export function measureStyleKey(style: ResolvedTextStyle): string {
  const known = measureKeys.get(style)
  if (known !== undefined) return known
  const { fontFamily, fontAxes, fontSize, fontWeight, bold, italic, charWidth, tracking, caps, script } = style
  const font = [fontFamily, axesKey(fontAxes), fontSize, fontWeight, bold, italic]
  const key = JSON.stringify([...font, charWidth, tracking, caps, script, style.direction])
  measureKeys.set(style, key)
  return key
}

function styleKey(style: ResolvedTextStyle): string {
  let key = styleKeys.get(style)
  if (key === undefined) styleKeys.set(style, (key = JSON.stringify(style)))
  return key
}

function isSameStyle(a: ResolvedTextStyle, b: ResolvedTextStyle): boolean {
  return a === b || styleKey(a) === styleKey(b)
}

/** The style with its font axes moved. The weight then lies in the axes. */
function withAxisDelta(style: ResolvedTextStyle, offsets: FontAxes | undefined): ResolvedTextStyle {
  if (!hasAxisOffsets(offsets)) return style
  const weight = effectiveFontWeight(style)
  const fontAxes = resolveAxisValues(style.fontFamily, style.fontAxes, weight, offsets)
  return fontAxes ? { ...style, fontAxes, bold: false } : style
}

/**
 * The styles of a text, each resolved once however often it is asked for. The runs must not change while it is in
 * use: a drawing makes one for itself.
 */
export class TextStyles {
  readonly base: TextBaseStyle
  readonly runs: readonly StyleRun[]
  /** Where styles may change, from the start of the content on. */
  readonly #bounds: readonly number[]
  readonly #resolved = new Map<number, ResolvedTextStyle>()
  readonly #moved = new WeakMap<ResolvedTextStyle, WeakMap<FontAxes, ResolvedTextStyle>>()

  constructor(base: TextBaseStyle, styleRuns: Runs) {
    this.base = base
    this.runs = styleRuns ?? []
    const bounds = new Set(this.runs.flatMap(({ start, end }) => (end > start ? [start, end] : [])))
    this.#bounds = [...bounds].filter((bound) => bound > 0).sort((a, b) => a - b)
  }

  at(index: number): ResolvedTextStyle {
    const stretch = this.#stretchOf(index)
    let style = this.#resolved.get(stretch)
    if (!style) this.#resolved.set(stretch, (style = resolvedStyleAt(this.base, this.runs, index)))
    return style
  }

  /** The number of bounds at or before the index. */
  #stretchOf(index: number): number {
    let low = 0
    let high = this.#bounds.length
    while (low < high) {
      const middle = (low + high) >> 1
      if (this.#bounds[middle]! <= index) low = middle + 1
      else high = middle
    }
    return low
  }

  /** Cuts a piece of the content wherever the style changes. */
  segments(text: string, absStart: number, axisDeltaAt?: AxisDeltaAt): StyleSegment[] {
    if (!text || (!this.runs.length && !axisDeltaAt)) return [{ text, absStart, style: this.at(absStart) }]
    const segments: StyleSegment[] = []
    for (let start = 0; start < text.length;) {
      const end = this.#cutAfter(text, absStart, start, axisDeltaAt !== undefined)
      const style = this.#movedStyle(absStart + start, axisDeltaAt)
      const last = segments.at(-1)
      if (last && isSameStyle(last.style, style)) last.text += text.slice(start, end)
      else segments.push({ text: text.slice(start, end), absStart: absStart + start, style })
      start = end
    }
    return segments
  }

  /** Where the style may change next. A character and its marks always have one. */
  #cutAfter(text: string, absStart: number, start: number, isPerCharacter: boolean): number {
    // A joiner in front of a cut word has the style of the letter before the cut.
    if (start === 0 && text.startsWith(JOINER_TEXT)) return 1
    if (isPerCharacter) return caretBoundaryAfter(text, start + 1)
    const bound = this.#bounds[this.#stretchOf(absStart + start)]
    return bound === undefined ? text.length : caretBoundaryAfter(text, Math.min(bound - absStart, text.length))
  }

  #movedStyle(index: number, axisDeltaAt?: AxisDeltaAt): ResolvedTextStyle {
    const style = this.at(index)
    return this.movedBy(style, axisDeltaAt?.(index))
  }

  /** Like `withAxisDelta`, but made once for each style and offsets. */
  movedBy(style: ResolvedTextStyle, offsets: FontAxes | undefined): ResolvedTextStyle {
    if (!offsets) return style
    let moved = this.#moved.get(style)
    if (!moved) this.#moved.set(style, (moved = new WeakMap()))
    let result = moved.get(offsets)
    if (!result) moved.set(offsets, (result = withAxisDelta(style, offsets)))
    return result
  }
}

/** Joins neighbours that differ in nothing that changes the size of glyphs. */
export function mergeStyleSegments(segments: readonly StyleSegment[]): StyleSegment[] {
  const merged: StyleSegment[] = []
  for (const segment of segments) {
    const last = merged.at(-1)
    if (last && measureStyleKey(last.style) === measureStyleKey(segment.style)) last.text += segment.text
    else merged.push({ ...segment })
  }
  return merged
}
