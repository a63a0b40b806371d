import { isGradientPaint } from '../../../document/records/value-predicates.ts'
import type { Color, Paint, Rect } from '../../../document/records/value-types.ts'
import { paintFillStyle } from '../raster/canvas-paint.ts'
import type { TextGeometry } from './text-geometry.ts'
import type { ResolvedTextStyle } from './text-types.ts'

type CanvasStyle = string | CanvasGradient | null

const WHITE = { r: 1, g: 1, b: 1, a: 1 }

/** How the styles of one drawing are filled and stroked; null draws nothing. */
export class TextPaints {
  readonly #geometry: TextGeometry
  readonly #rect: Rect
  readonly #layerFill: CanvasStyle
  /** Undefined when each style has its own colour. */
  readonly #layerStroke: CanvasStyle | undefined
  readonly #made = new Map<Paint, CanvasStyle>()

  constructor(geometry: TextGeometry) {
    this.#geometry = geometry
    const { marginX, marginY, contentWidth, contentHeight, input } = geometry
    this.#rect = { x: marginX, y: marginY, w: Math.max(1e-4, contentWidth), h: Math.max(1e-4, contentHeight) }
    this.#layerFill = this.#make(input.fillPaint, input.fill)
    if (input.strokePaint?.type === 'none') this.#layerStroke = null
    else if (isGradientPaint(input.strokePaint)) this.#layerStroke = this.#make(input.strokePaint, WHITE)
  }

  fillOf({ fill, fillPaint, usesLayerFill }: ResolvedTextStyle): CanvasStyle {
    if (fillPaint) return this.#styled(fillPaint, fill)
    return usesLayerFill ? this.#layerFill : this.#make(null, fill)
  }

  /** Whether nothing shows through the style's fill. */
  isOpaque({ fill, fillPaint, usesLayerFill }: ResolvedTextStyle): boolean {
    const own = !fillPaint && usesLayerFill ? this.#geometry.input : { fill, fillPaint }
    const paint = own.fillPaint ?? undefined
    if (isGradientPaint(paint)) return paint?.stops?.every(({ color }) => color.a >= 1) ?? false
    return paint?.type !== 'none' && own.fill.a >= 1
  }

  strokeOf({ strokeWidth, strokeColor, strokePaint }: ResolvedTextStyle): CanvasStyle {
    if (strokeWidth <= 0) return null
    if (strokePaint) return this.#styled(strokePaint, strokeColor)
    return this.#layerStroke === undefined ? this.#make(null, strokeColor) : this.#layerStroke
  }

  #styled(paint: Paint, color: Color): CanvasStyle {
    if (!isGradientPaint(paint)) return this.#make(paint, color)
    let made = this.#made.get(paint)
    if (made === undefined) this.#made.set(paint, (made = this.#make(paint, color)))
    return made
  }

  #make(paint: Paint | null | undefined, color: Color): CanvasStyle {
    return paintFillStyle(this.#geometry.canvas, paint, color, this.#rect)
  }
}
