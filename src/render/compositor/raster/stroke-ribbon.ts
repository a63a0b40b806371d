import { toCssRgba } from '../../../document/color/color-conversions.ts'
import { measurePolyline, type MeasuredPolyline } from '../../../document/paths/stroke-geometry.ts'
import type { StrokeCap, StrokeJoin } from '../../../document/records/layer-types.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import { type Canvas2D, canvasScale } from '../../content/raster/canvas-paths.ts'
import type { StrokeColor } from './path-gradient.ts'

// Strokes that change colour or width along the way are painted as a ribbon of short pieces.

/** A point of the centre line with the way to both edges. */
export interface RibbonSample {
  x: number
  y: number
  /** From the start of the line. */
  length: number
  /** To the left edge; the right edge lies the other way. */
  leftX: number
  leftY: number
  rightX: number
  rightY: number
}

/** The half width at a length from the start. */
export type HalfWidth = (length: number) => number

/** Pixels of the canvas from one sample to the next. */
const SAMPLE_SPACING = 3
/** Of a whole contour. One that is far longer than any picture gets its samples further apart. */
const MAX_SAMPLES = 50_000

function centerPoints({ points, lengths }: MeasuredPolyline, spacing: number) {
  const samples: (Vec2 & { length: number })[] = []
  for (let i = 1; i < points.length; i++) {
    const from = points[i - 1]!
    const to = points[i]!
    const start = lengths[i - 1]!
    const length = lengths[i]! - start
    if (length < 1e-6) continue
    if (samples.length === 0) samples.push({ x: from.x, y: from.y, length: start })
    const parts = Math.max(1, Math.ceil(length / spacing))
    for (let k = 1; k <= parts; k++) {
      const t = k / parts
      samples.push({ x: from.x + (to.x - from.x) * t, y: from.y + (to.y - from.y) * t, length: start + length * t })
    }
  }
  return samples
}

/**
 * The ribbon's samples. Mitred, its edges keep their distance at corners; else round joins are added to it. `share` is
 * how much of its contour the line is.
 */
export function ribbonSamples(
  line: MeasuredPolyline,
  closed: boolean,
  halfWidthAt: HalfWidth,
  isMitred: boolean,
  scale = 1,
  share = 1,
): RibbonSample[] {
  const centers = centerPoints(line, Math.max(SAMPLE_SPACING / Math.max(1, scale), line.total / share / MAX_SAMPLES))
  const last = centers.length - 1
  if (last < 1) return []
  const directions = centers.slice(1).map(({ x, y, length }, i) => {
    const from = centers[i]!
    const size = Math.max(1e-12, length - from.length)
    return { x: (x - from.x) / size, y: (y - from.y) / size }
  })
  return centers.map(({ x, y, length }, i) => {
    const before = directions[i > 0 ? i - 1 : closed ? last - 1 : 0]!
    const after = directions[i < last ? i : closed ? 0 : last - 1]!
    const sumX = -before.y - after.y
    const sumY = before.x + after.x
    const sum = Math.hypot(sumX, sumY)
    const normalX = sum < 1e-6 ? -before.y : sumX / sum
    const normalY = sum < 1e-6 ? before.x : sumY / sum
    const halfWidth = halfWidthAt(length)
    let left = halfWidth
    let right = halfWidth
    if (isMitred) {
      const reach = 1 / Math.max(normalX * -before.y + normalY * before.x, 1 / 64)
      const cross = before.x * after.y - before.y * after.x
      const isInterior = i > 0 && i < last
      if (!isInterior || cross <= 1e-6) left *= reach
      if (!isInterior || cross >= -1e-6) right *= reach
    }
    return {
      x,
      y,
      length,
      leftX: normalX * left,
      leftY: normalY * left,
      rightX: normalX * right,
      rightY: normalY * right,
    }
  })
}

/**
 * Fills what `trace` draws in a colour that takes the place of what is there. Pieces of one translucent stroke may
 * overlap then, but the canvas must hold nothing else.
 */
export function replaceFill(
  canvas: Canvas2D,
  style: string | CanvasGradient,
  isOpaque: boolean,
  trace: () => void,
): void {
  canvas.beginPath()
  trace()
  if (!isOpaque) {
    canvas.globalCompositeOperation = 'destination-out'
    canvas.fillStyle = '#000'
    canvas.fill()
    canvas.globalCompositeOperation = 'lighter'
  }
  canvas.fillStyle = style
  canvas.fill()
  canvas.globalCompositeOperation = 'source-over'
}

interface RibbonStroke {
  points: readonly Vec2[]
  closed: boolean
  halfWidthAt: HalfWidth
  /** By the fraction of this line's length. */
  colorAt: StrokeColor
  /** How much of its contour the line is; all of it unless given. */
  share?: number
  cap: StrokeCap
  join: StrokeJoin
}

/** Paints a stroke in colours along the way, with its caps. */
export function paintRibbon(canvas: Canvas2D, stroke: RibbonStroke): void {
  const { closed, halfWidthAt, colorAt, cap, join } = stroke
  const line = measurePolyline(stroke.points, closed)
  if (!line) return
  const scale = canvasScale(canvas)
  const samples = ribbonSamples(line, closed, halfWidthAt, join !== 'round', scale, stroke.share)
  if (samples.length < 2) return
  const fill = (length: number, trace: () => void) => {
    const color = colorAt(length / line.total)
    replaceFill(canvas, toCssRgba(color), color.a >= 1, trace)
  }
  const overlap = 0.5 / Math.max(1, scale)
  const hasCaps = !closed && cap !== 'butt'
  if (hasCaps) paintCap(canvas, line, true, halfWidthAt, cap, fill)
  const joins = join === 'round' ? roundJoins(line, closed, halfWidthAt) : []
  let nextJoin = 0
  for (let i = 1; i < samples.length; i++) {
    const a = samples[i - 1]!
    const b = samples[i]!
    fill((a.length + b.length) / 2, () => traceQuad(canvas, a, b, overlap, join === 'round'))
    for (; nextJoin < joins.length && joins[nextJoin]!.length <= b.length; nextJoin++) {
      const wedge = joins[nextJoin]!
      fill(wedge.length, () => tracePie(canvas, wedge))
    }
  }
  for (const wedge of joins.slice(nextJoin)) fill(wedge.length, () => tracePie(canvas, wedge))
  if (hasCaps) paintCap(canvas, line, false, halfWidthAt, cap, fill)
}

/** By which the ribbon may be narrower where it turns. Where it would be more, there is a corner with a join. */
const CORNER_DEPTH = 0.02

/** The sample with its edges square to the piece of the line beside it, when it stands at a corner that gets a join. */
function squareAtCorner(sample: RibbonSample, directionX: number, directionY: number): RibbonSample {
  const { leftX, leftY } = sample
  const halfWidth = Math.hypot(leftX, leftY)
  if (halfWidth - (leftY * directionX - leftX * directionY) < CORNER_DEPTH) return sample
  const [x, y] = [-directionY * halfWidth, directionX * halfWidth]
  return { ...sample, leftX: x, leftY: y, rightX: x, rightY: y }
}

/** The piece between two samples, a little longer, so that neighbours leave no seam. */
function traceQuad(
  canvas: Canvas2D,
  from: RibbonSample,
  to: RibbonSample,
  overlap: number,
  hasRoundJoins: boolean,
): void {
  const size = Math.max(1e-12, Math.hypot(to.x - from.x, to.y - from.y))
  const [directionX, directionY] = [(to.x - from.x) / size, (to.y - from.y) / size]
  const [x, y] = [directionX * overlap, directionY * overlap]
  const a = hasRoundJoins ? squareAtCorner(from, directionX, directionY) : from
  const b = hasRoundJoins ? squareAtCorner(to, directionX, directionY) : to
  canvas.moveTo(a.x + a.leftX - x, a.y + a.leftY - y)
  canvas.lineTo(b.x + b.leftX + x, b.y + b.leftY + y)
  canvas.lineTo(b.x - b.rightX + x, b.y - b.rightY + y)
  canvas.lineTo(a.x - a.rightX - x, a.y - a.rightY - y)
  canvas.closePath()
}

/** A part of a disc. Angles are in radians, from `from` the way that grows them to `to`. */
interface Pie extends Vec2 {
  length: number
  radius: number
  from: number
  to: number
}

function tracePie(canvas: Canvas2D, { x, y, radius, from, to }: Pie): void {
  canvas.moveTo(x, y)
  canvas.arc(x, y, radius, from, to)
  canvas.closePath()
}

/** How much farther than its piece a join reaches round, so that no seam is left. */
export function pieOverlap(radius: number): number {
  return Math.min(0.2, 0.5 / radius)
}

/** The wedges that fill the outside of the corners. */
function roundJoins({ points, lengths, total }: MeasuredPolyline, closed: boolean, halfWidthAt: HalfWidth): Pie[] {
  const joins: Pie[] = []
  const last = points.length - 1
  for (let i = closed ? 0 : 1; i < last; i++) {
    const wedge = joinWedge(points[i > 0 ? i - 1 : last - 1]!, points[i]!, points[i + 1]!, halfWidthAt(lengths[i]!))
    if (wedge) joins.push({ ...wedge, length: Math.min(total, lengths[i]!) })
  }
  return joins
}

function joinWedge(before: Vec2, { x, y }: Vec2, after: Vec2, radius: number): Omit<Pie, 'length'> | null {
  const inX = x - before.x
  const inY = y - before.y
  const outX = after.x - x
  const outY = after.y - y
  const size = Math.hypot(inX, inY) * Math.hypot(outX, outY)
  if (!(radius > 0.01) || Math.hypot(inX, inY) < 1e-9 || Math.hypot(outX, outY) < 1e-9) return null
  const cross = (inX * outY - inY * outX) / size
  const dot = (inX * outX + inY * outY) / size
  if (Math.abs(cross) < 1e-9) return dot > 0 ? null : { x, y, radius, from: 0, to: 2 * Math.PI }
  if (radius * (1 - Math.sqrt(Math.max(0, (1 + dot) / 2))) < CORNER_DEPTH) return null
  // Where the line turns towards larger angles, the outside lies at smaller ones.
  const side = cross > 0 ? -Math.PI / 2 : Math.PI / 2
  const incoming = Math.atan2(inY, inX) + side
  const outgoing = Math.atan2(outY, outX) + side
  const [from, to] = cross > 0 ? [incoming, outgoing] : [outgoing, incoming]
  const overlap = pieOverlap(radius)
  return { x, y, radius, from: from - overlap, to: to + overlap }
}

function paintCap(
  canvas: Canvas2D,
  { points, total }: MeasuredPolyline,
  isStart: boolean,
  halfWidthAt: HalfWidth,
  cap: StrokeCap,
  fill: (length: number, trace: () => void) => void,
): void {
  const ordered = isStart ? points : points.toReversed()
  const end = ordered[0]!
  const next = ordered[1]!
  const radius = halfWidthAt(isStart ? 0 : total)
  const size = Math.hypot(end.x - next.x, end.y - next.y)
  if (!(radius > 0.01) || size < 1e-9) return
  const inside = Math.min(0.01, 1e-6 * total)
  fill(isStart ? inside : total - inside, () => {
    const x = (end.x - next.x) / size
    const y = (end.y - next.y) / size
    if (cap === 'round') {
      const angle = Math.atan2(y, x)
      const half = Math.PI / 2 + pieOverlap(radius)
      tracePie(canvas, { ...end, length: 0, radius, from: angle - half, to: angle + half })
      return
    }
    const [sideX, sideY, outX, outY] = [-y * radius, x * radius, x * radius, y * radius]
    canvas.moveTo(end.x + sideX, end.y + sideY)
    canvas.lineTo(end.x + sideX + outX, end.y + sideY + outY)
    canvas.lineTo(end.x - sideX + outX, end.y - sideY + outY)
    canvas.lineTo(end.x - sideX, end.y - sideY)
    canvas.closePath()
  })
}
