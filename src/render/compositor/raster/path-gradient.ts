import { gradientColorAt, gradientModeCode } from '../../../document/color/gradients.ts'
import type { Color, Paint } from '../../../document/records/value-types.ts'

/** The colour of a stroke at a fraction of its whole path. */
export type StrokeColor = (fraction: number) => Color

/** A fraction moved back by an offset, round the end of the path. */
function wrapGradientFraction(fraction: number, offset: number): number {
  return (((fraction - offset) % 1) + 1) % 1
}

/** The colours of a gradient that runs along the path; `offset` is a fraction of the path. */
export function pathGradientColor(paint: Paint, offset: number): StrokeColor {
  const stops = paint.stops ?? []
  const sorted = stops.toSorted((a, b) => a.pos - b.pos)
  const mode = gradientModeCode(stops)
  return (fraction) => gradientColorAt(sorted, wrapGradientFraction(fraction, offset), mode)
}
