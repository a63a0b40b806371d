import { toCssRgba } from '../../../document/color/color-conversions.ts'
import { bakeGradientStops } from '../../../document/color/gradients.ts'
import type { Color, Paint, Rect } from '../../../document/records/value-types.ts'

type GradientCanvas = Pick<OffscreenCanvasRenderingContext2D, 'createLinearGradient' | 'createRadialGradient'>

/** How a canvas fills or strokes with a paint over a rectangle; null when the paint draws nothing. */
export function paintFillStyle(
  canvas: GradientCanvas,
  paint: Paint | null | undefined,
  color: Color,
  rect: Rect,
): string | CanvasGradient | null {
  if (!paint || paint.type === 'solid') return toCssRgba(color)
  if (paint.type === 'none') return null
  if (paint.type === 'path') return toCssRgba(paint.stops?.[0]?.color ?? color)
  const { start = { x: 0, y: 0 }, end = { x: 1, y: 1 } } = paint
  const [x0, y0, x1, y1] = [
    rect.x + start.x * rect.w,
    rect.y + start.y * rect.h,
    rect.x + end.x * rect.w,
    rect.y + end.y * rect.h,
  ]
  const gradient =
    paint.type === 'linear'
      ? canvas.createLinearGradient(x0, y0, x1, y1)
      : canvas.createRadialGradient(x0, y0, 0, x0, y0, Math.max(1e-4, Math.hypot(x1 - x0, y1 - y0)))
  for (const stop of bakeGradientStops(paint.stops ?? [])) {
    gradient.addColorStop(Math.min(1, Math.max(0, stop.pos)), toCssRgba(stop.color))
  }
  return gradient
}
