import {
  measurePolyline,
  type MeasuredPolyline,
  remapTaperFraction,
  type StrokeExtras,
  taperWidthAt,
} from '../../../document/paths/stroke-geometry.ts'
import type { StrokeCap, StrokeJoin } from '../../../document/records/layer-types.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import { type Canvas2D, canvasScale } from '../../content/raster/canvas-paths.ts'
import type { StrokeColor } from './path-gradient.ts'
import { type HalfWidth, paintRibbon, type RibbonSample, ribbonSamples } from './stroke-ribbon.ts'

/** A part of a contour to be stroked; fractions are of the whole contour. */
export interface StrokePart {
  points: readonly Vec2[]
  /** Goes round without an end. */
  closed: boolean
  start: number
  end: number
  /** What the taper is measured over: the trimmed part, also when this is only a dash of it. */
  taperFrom: number
  taperTo: number
}

/** A stroke of one width that changes its colour along the way, by the fraction of the whole contour. */
export function strokeGradientAlongPath(
  canvas: Canvas2D,
  { points, closed, start, end }: StrokePart,
  width: number,
  cap: StrokeCap,
  join: StrokeJoin,
  colorAt: StrokeColor,
): void {
  const colorOfPart = (fraction: number) => colorAt(start + fraction * (end - start))
  paintRibbon(canvas, {
    points,
    closed,
    halfWidthAt: () => width / 2,
    colorAt: colorOfPart,
    cap,
    join,
    share: end - start,
  })
}

export function taperedHalfWidth(part: StrokePart, fraction: number, width: number, extras: StrokeExtras): number {
  const { start, end, taperFrom, taperTo } = part
  return (width / 2) * taperWidthAt(remapTaperFraction(fraction, start, end, taperFrom, taperTo), extras)
}

/**
 * A stroke that widens and narrows. With `colorAt`, by the fraction of the whole contour, it changes its colour along
 * the way; else it has the canvas's fill style.
 */
export function fillTaperedStroke(
  canvas: Canvas2D,
  part: StrokePart,
  width: number,
  extras: StrokeExtras,
  cap: StrokeCap,
  join: StrokeJoin,
  colorAt?: StrokeColor,
): void {
  const line = width > 0.01 ? measurePolyline(part.points, part.closed) : null
  if (!line) return
  const halfWidthAt = (length: number) => taperedHalfWidth(part, length / line.total, width, extras)
  if (!colorAt) {
    fillOutline(canvas, line, part, halfWidthAt, cap, join)
    return
  }
  const { points, closed, start, end } = part
  const colorOfPart = (fraction: number) => colorAt(start + fraction * (end - start))
  paintRibbon(canvas, { points, closed, halfWidthAt, colorAt: colorOfPart, cap, join, share: end - start })
}

/** All edges and corners as one path, so that a translucent colour covers everything once. */
function fillOutline(
  canvas: Canvas2D,
  line: MeasuredPolyline,
  { closed, start: from, end: to }: StrokePart,
  halfWidthAt: HalfWidth,
  cap: StrokeCap,
  join: StrokeJoin,
): void {
  const samples = ribbonSamples(line, closed, halfWidthAt, join !== 'round', canvasScale(canvas), to - from)
  const first = samples[0]
  const last = samples[samples.length - 1]
  if (!first || !last || samples.length < 2) return
  canvas.beginPath()
  const reach = cap === 'square' ? 1 : 0
  const start = squareEnd(first, -halfWidthAt(first.length) * reach)
  const end = squareEnd(last, halfWidthAt(last.length) * reach)
  canvas.moveTo(start.x + first.leftX, start.y + first.leftY)
  for (const { x, y, leftX, leftY } of samples.slice(1, -1)) canvas.lineTo(x + leftX, y + leftY)
  canvas.lineTo(end.x + last.leftX, end.y + last.leftY)
  if (cap === 'round') traceHalfCircle(canvas, last, halfWidthAt(last.length), 0)
  canvas.lineTo(end.x - last.rightX, end.y - last.rightY)
  for (const { x, y, rightX, rightY } of samples.slice(1, -1).toReversed()) canvas.lineTo(x - rightX, y - rightY)
  canvas.lineTo(start.x - first.rightX, start.y - first.rightY)
  if (cap === 'round') traceHalfCircle(canvas, first, halfWidthAt(first.length), Math.PI)
  canvas.closePath()
  if (join === 'round') traceCorners(canvas, line, closed, halfWidthAt)
  canvas.fill('nonzero')
}

/** The sample moved along the line by a distance. */
function squareEnd({ x, y, leftX, leftY }: RibbonSample, distance: number): Vec2 {
  const size = Math.hypot(leftX, leftY)
  if (distance === 0 || size < 1e-9) return { x, y }
  return { x: x + (leftY / size) * distance, y: y - (leftX / size) * distance }
}

/** From the left edge round the end to the right edge, or back round the start. */
function traceHalfCircle(canvas: Canvas2D, { x, y, leftX, leftY }: RibbonSample, radius: number, turn: number): void {
  if (!(radius > 0.01)) return
  const angle = Math.atan2(leftY, leftX) + turn
  canvas.arc(x, y, radius, angle, angle - Math.PI, true)
}

const STRAIGHT = 0.985

/** Discs over the corners. They run the same way round as the outline, so that they add to it. */
function traceCorners(canvas: Canvas2D, line: MeasuredPolyline, closed: boolean, halfWidthAt: HalfWidth): void {
  const { points, lengths } = line
  const last = points.length - 1
  for (let i = closed ? 0 : 1; i < last; i++) {
    const before = points[i > 0 ? i - 1 : last - 1]!
    const { x, y } = points[i]!
    const after = points[i + 1]!
    const size = Math.hypot(x - before.x, y - before.y) * Math.hypot(after.x - x, after.y - y)
    const dot = (x - before.x) * (after.x - x) + (y - before.y) * (after.y - y)
    const radius = halfWidthAt(lengths[i]!)
    if (size < 1e-12 || dot > STRAIGHT * size || !(radius > 0.01)) continue
    canvas.moveTo(x + radius, y)
    canvas.arc(x, y, radius, 0, 2 * Math.PI, true)
    canvas.closePath()
  }
}
