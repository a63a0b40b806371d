import { clamp01, toCssRgba } from '../../../document/color/color-conversions.ts'
import { bakeGradientStops, gradientColorAt, gradientModeCode } from '../../../document/color/gradients.ts'
import type { Gradient, GradientStop } from '../../../document/records/value-types.ts'

interface StopsEdit {
  stops: Gradient
  /** The stop to select. */
  selected: number
}

const stopStyle = ([first]: Gradient): Pick<GradientStop, 'colorSpace' | 'interpolation'> => ({
  ...(first?.colorSpace && { colorSpace: first.colorSpace }),
  ...(first?.interpolation && { interpolation: first.interpolation }),
})

/** A new stop has the colour that the gradient shows there. */
export function addStop(stops: Gradient, pos: number): StopsEdit {
  const sorted = stops.toSorted((a, b) => a.pos - b.pos)
  const color = gradientColorAt(sorted, pos, gradientModeCode(stops))
  return { stops: [...stops, { pos, color: { ...color }, ...stopStyle(stops) }], selected: stops.length }
}

/** Two stops stay. */
export function removeStop(stops: Gradient, index: number, selected: number): StopsEdit | null {
  if (stops.length <= 2) return null
  const next = stops.toSpliced(index, 1)
  return { stops: next, selected: Math.min(next.length - 1, Math.max(0, index < selected ? selected - 1 : selected)) }
}

/** Stops keep their places in the list, so that the selected one stays the same. */
export const changeStop = (stops: Gradient, index: number, patch: Partial<GradientStop>): Gradient =>
  stops.map((stop, at) => (at === index ? { ...stop, ...patch } : stop))

export const moveStop = (stops: Gradient, index: number, pos: number): Gradient =>
  changeStop(stops, index, { pos: clamp01(pos) })

/** The gradient from left to right, exactly as it is rendered. */
export function rampBackground(stops: Gradient): string {
  const list = bakeGradientStops(stops).map(({ pos, color }) => `${toCssRgba(color)} ${(100 * pos).toFixed(3)}%`)
  return `linear-gradient(to right, ${list.join(', ')})`
}
