import { gradientColorAt } from '../../../document/color/gradients.ts'
import type { Bounds } from '../../../document/geometry/bounds.ts'
import { isGradientPaint } from '../../../document/records/value-predicates.ts'
import type { Color, Gradient, Paint, Vec2 } from '../../../document/records/value-types.ts'
import type { ShapeLook } from '../raster/shape-values.ts'

const WHITE: Color = { r: 1, g: 1, b: 1, a: 1 }

/** The colour of a ramp at a place from 0 to 1. The stops are in order. */
function rampColorAt(stops: Gradient, position: number): Color {
  return stops.length > 0 ? gradientColorAt(stops, Math.min(1, Math.max(0, position))) : WHITE
}

function sortedStops(stops: Gradient | undefined): Gradient {
  return stops?.toSorted((a, b) => a.pos - b.pos) ?? []
}

/** What a shape is painted with at one of its points, which lies `along` its contour from 0 to 1. */
export type ColorAt = (point: Vec2, along: number) => Color

/** How a shape's outline and its fill are coloured. */
export function shapeColors(look: ShapeLook, bounds: Bounds): { outline: ColorAt; fill: ColorAt } {
  const { fillPaint, strokePaint, stroke, extras } = look
  const fillColor = look.fill
  const hasStrokeColor = stroke.a > 0.001 || strokePaint?.stops !== undefined
  const isStroked = look.strokeWidth > 0.01 && hasStrokeColor && strokePaint?.type !== 'none'
  const offset = extras?.gradientOffset ?? 0
  const outline = isStroked
    ? paintColors(strokePaint, stroke, bounds, offset)
    : paintColors(fillPaint, fillColor, bounds, offset)
  const fill = fillPaint?.type === 'none' ? outline : paintColors(fillPaint, fillColor, bounds, offset)
  return { outline, fill }
}

/** `gradientOffset` turns gradients along a contour, in degrees. */
function paintColors(paint: Paint | undefined, color: Color, bounds: Bounds, gradientOffset: number): ColorAt {
  if (paint?.type === 'none') return () => ({ ...color, a: 0 })
  if (!isGradientPaint(paint)) return () => color
  const stops = sortedStops(paint!.stops)
  if (paint!.type === 'path') {
    if (gradientOffset === 0) return (_point, along) => rampColorAt(stops, along)
    const turn = gradientOffset / 360
    return (_point, along) => rampColorAt(stops, along - turn - Math.floor(along - turn))
  }
  const { start = { x: 0, y: 0 }, end = { x: 1, y: 1 }, type } = paint!
  const width = bounds.maxX - bounds.minX
  const height = bounds.maxY - bounds.minY
  const origin = { x: bounds.minX + start.x * width, y: bounds.minY + start.y * height }
  const way = { x: (end.x - start.x) * width, y: (end.y - start.y) * height }
  const length = Math.max(1e-8, Math.hypot(way.x, way.y))
  if (type === 'radial') return ({ x, y }) => rampColorAt(stops, Math.hypot(x - origin.x, y - origin.y) / length)
  const squared = Math.max(1e-8, way.x ** 2 + way.y ** 2)
  return ({ x, y }) => rampColorAt(stops, ((x - origin.x) * way.x + (y - origin.y) * way.y) / squared)
}

/** Steps from one end of a ramp to the other. */
export const RAMP_STEPS = 1023

/** Four numbers for each place on a ramp. */
export function rampTable(stops: Gradient | undefined): Float32Array {
  const sorted = sortedStops(stops)
  const table = new Float32Array(4 * (RAMP_STEPS + 1))
  for (let step = 0; step <= RAMP_STEPS; step++) {
    const { r, g, b, a } = rampColorAt(sorted, step / RAMP_STEPS)
    table.set([r, g, b, a], 4 * step)
  }
  return table
}
