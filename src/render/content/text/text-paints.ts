import { toCssRgba } from '../../../document/color/color-conversions.ts'
import { bakeGradientStops } from '../../../document/color/gradients.ts'
import { isGradientPaint } from '../../../document/records/value-predicates.ts'
import type { Color, Paint, Rect } from '../../../document/records/value-types.ts'
import { paintFillStyle } from '../raster/canvas-paint.ts'
import type { TextPass } from './draw-glyphs.ts'
import type { TextGeometry } from './text-geometry.ts'
import type { ResolvedTextStyle } from './text-types.ts'

type CanvasStyle = string | CanvasGradient | null

interface Ink {
  paint: Paint | null | undefined
  color: Color
}

const WHITE = { r: 1, g: 1, b: 1, a: 1 }

function mixColors(from: Color, to: Color, mix: number): Color {
  const channel = (key: keyof Color) => from[key] + (to[key] - from[key]) * mix
  return { r: channel('r'), g: channel('g'), b: channel('b'), a: channel('a') }
}

/** How the styles of one drawing are filled and stroked; null draws nothing. */
export class TextPaints {
  readonly #geometry: TextGeometry
  readonly #rect: Rect
  readonly #gradients = new Map<Paint, CanvasStyle>()
  /** Only colours of this alpha are drawn, and opaque; null draws all as they are. */
  #sharedAlpha: number | null = null

  constructor(geometry: TextGeometry) {
    this.#geometry = geometry
    const { marginX, marginY, contentWidth, contentHeight } = geometry
    this.#rect = { x: marginX, y: marginY, w: Math.max(1e-4, contentWidth), h: Math.max(1e-4, contentHeight) }
  }

  /**
   * Letters that touch would show where they overlap if each let something through by itself. So those with one alpha
   * are drawn opaque, and fade together. These are the alphas of a pass; null stands for all colours as they are.
   */
  sharedAlphas(pass: TextPass): readonly (number | null)[] {
    const { fill, styleRuns, strokeOverFill, charTransforms } = this.#geometry.input
    const runs = styleRuns ?? []
    const colors = pass === 'stroke' ? runs.map((run) => run.strokeColor) : [fill, ...runs.map((run) => run.fill)]
    const translucent = new Set(colors.flatMap((color) => (color && color.a > 0 && color.a < 1 ? [color.a] : [])))
    if (translucent.size === 0) return [null]
    const hasStrokes = !strokeOverFill && runs.some((run) => run.strokeWidth && run.strokePosition === 'inside')
    const hasMixedFills = charTransforms?.some((transform) => transform?.fillMix)
    return pass !== 'stroke' && (hasStrokes || hasMixedFills) ? [null] : [...translucent, 1]
  }

  /** Whether what is drawn now fades together, apart from all that was drawn before it. */
  get isApart(): boolean {
    return this.#sharedAlpha !== null && this.#sharedAlpha < 1
  }

  /** Lets `draw` see only the colours of this alpha. */
  shareAlpha(alpha: number, draw: () => void): void {
    this.#sharedAlpha = alpha
    draw()
    this.#sharedAlpha = null
  }

  fillOf(style: ResolvedTextStyle): CanvasStyle {
    return this.#styleOf(this.#fillInk(style))
  }

  /** The style's fill on its way to a colour, all of it with a mix of 1. Letters without a fill get one gradually. */
  fillToward(style: ResolvedTextStyle, target: Color, mix: number): string | CanvasGradient {
    if (mix >= 1) return toCssRgba(target)
    const { paint, color } = this.#fillInk(style)
    if (!isGradientPaint(paint ?? undefined)) {
      return toCssRgba(mixColors(paint?.type === 'none' ? { ...target, a: 0 } : color, target, mix))
    }
    const stops = bakeGradientStops(paint!.stops ?? [])
    const mixed = { ...paint!, stops: stops.map((stop) => ({ ...stop, color: mixColors(stop.color, target, mix) })) }
    return this.#make(mixed, color) ?? 'transparent'
  }

  /** Whether nothing shows through the style's fill. */
  isOpaque(style: ResolvedTextStyle): boolean {
    const { paint, color } = this.#fillInk(style)
    if (isGradientPaint(paint ?? undefined)) return paint?.stops?.every((stop) => stop.color.a >= 1) ?? false
    return paint?.type !== 'none' && color.a >= 1
  }

  strokeOf(style: ResolvedTextStyle): CanvasStyle {
    return style.strokeWidth > 0 ? this.#styleOf(this.#strokeInk(style)) : null
  }

  /** The alpha that the style's stroke still has; gradients have their own. */
  strokeAlphaOf(style: ResolvedTextStyle): number {
    const { paint, color } = this.#strokeInk(style)
    return this.#sharedAlpha === null && !isGradientPaint(paint ?? undefined) ? color.a : 1
  }

  #fillInk({ fill, fillPaint, usesLayerFill }: ResolvedTextStyle): Ink {
    const { input } = this.#geometry
    return !fillPaint && usesLayerFill
      ? { paint: input.fillPaint, color: input.fill }
      : { paint: fillPaint, color: fill }
  }

  #strokeInk({ strokeColor, strokePaint }: ResolvedTextStyle): Ink {
    const { strokePaint: layerPaint } = this.#geometry.input
    if (strokePaint) return { paint: strokePaint, color: strokeColor }
    if (isGradientPaint(layerPaint)) return { paint: layerPaint, color: WHITE }
    return { paint: layerPaint?.type === 'none' ? layerPaint : null, color: strokeColor }
  }

  #styleOf({ paint, color }: Ink): CanvasStyle {
    const shared = this.#sharedAlpha
    if (!paint || !isGradientPaint(paint)) {
      if (shared !== null && shared !== color.a) return null
      return this.#make(paint, shared === null ? color : { ...color, a: 1 })
    }
    if (shared !== null && shared !== 1) return null
    let made = this.#gradients.get(paint)
    if (made === undefined) this.#gradients.set(paint, (made = this.#make(paint, color)))
    return made
  }

  #make(paint: Paint | null | undefined, color: Color): CanvasStyle {
    return paintFillStyle(this.#geometry.canvas, paint, color, this.#rect)
  }
}
