import { toCssRgba } from '../../../document/color/color-conversions.ts'
import { measurePolyline, type MeasuredPolyline } from '../../../document/paths/stroke-geometry.ts'
import type { StrokeCap, StrokeJoin } from '../../../document/records/layer-types.ts'
import type { Color, Vec2 } from '../../../document/records/value-types.ts'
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
  for (const { first, last } of straightStretches(samples)) {
    const stretch = samples.slice(first, last + 1)
    const colors = colorsAlong(stretch, (length) => colorAt(Math.min(length, justBefore(line.total)) / line.total))
    const isOpaque = colors.every(({ a }) => a >= 1)
    replaceFill(canvas, styleAlong(canvas, stretch, colors), isOpaque, () =>
      traceStretch(canvas, stretch, overlap, join === 'round', {
        meetsEnd: closed && first === 0,
        meetsStart: closed && last === samples.length - 1,
      }),
    )
    for (; nextJoin < joins.length && joins[nextJoin]!.length <= samples[last]!.length; nextJoin++) {
      const wedge = joins[nextJoin]!
      fill(wedge.length, () => tracePie(canvas, wedge))
    }
  }
  for (const wedge of joins.slice(nextJoin)) fill(wedge.length, () => tracePie(canvas, wedge))
  if (hasCaps) paintCap(canvas, line, false, halfWidthAt, cap, fill)
}

/** Canvases look through all colours of a gradient for each pixel. */
const MOST_COLORS = 256

/** The indices of the samples at both ends of each part that lies in one line, whose edges are filled without seams. */
function straightStretches(samples: readonly RibbonSample[]): { first: number; last: number }[] {
  const stretches: { first: number; last: number }[] = []
  let first = 0
  for (let last = 1; last < samples.length; last++) {
    const [before, at, after] = [samples[last - 1]!, samples[last]!, samples[last + 1]]
    if (after && last - first < MOST_COLORS && isStraight(before, at, after)) continue
    stretches.push({ first, last })
    first = last
  }
  return stretches
}

function isStraight(a: Vec2, b: Vec2, c: Vec2): boolean {
  const [inX, inY, outX, outY] = [b.x - a.x, b.y - a.y, c.x - b.x, c.y - b.y]
  const size = Math.hypot(inX, inY) * Math.hypot(outX, outY)
  return inX * outX + inY * outY > 0 && Math.abs(inX * outY - inY * outX) < 1e-6 * size
}

/** One for each sample; a single piece has one colour. */
function colorsAlong(stretch: readonly RibbonSample[], colorAt: (length: number) => Color): Color[] {
  if (stretch.length > 2) return stretch.map(({ length }) => colorAt(length))
  return [colorAt((stretch[0]!.length + stretch[1]!.length) / 2)]
}

function styleAlong(canvas: Canvas2D, stretch: readonly RibbonSample[], colors: readonly Color[]) {
  if (colors.length === 1) return toCssRgba(colors[0]!)
  const [from, to] = [stretch[0]!, stretch.at(-1)!]
  const gradient = canvas.createLinearGradient(from.x, from.y, to.x, to.y)
  colors.forEach((color, i) => {
    gradient.addColorStop((stretch[i]!.length - from.length) / (to.length - from.length), toCssRgba(color))
  })
  return gradient
}

/** By which the ribbon may be narrower where it turns. Where it would be more, there is a corner with a join. */
const CORNER_DEPTH = 0.02

/**
 * An end of a stretch, from its left edge to its right one; `inwards` is the way into the stretch. At a corner that gets
 * a round join it is square, but where a closed stroke `meetsItself`, start and end share the corner's middle line,
 * instead of one lying over the other.
 */
function endOfStretch(sample: RibbonSample, inwards: Vec2, length: number, meetsItself: boolean): Vec2[] {
  const { x, y, leftX, leftY } = sample
  const halfWidth = Math.hypot(leftX, leftY)
  const across = Math.abs(leftY * inwards.x - leftX * inwards.y)
  if (halfWidth - across < CORNER_DEPTH) return edgesOf(sample)
  // What the way to an edge has of the direction, without which it is square to the stretch.
  const slant = leftX * inwards.x + leftY * inwards.y
  const widening = halfWidth / Math.max(across, 1e-9)
  const left = { x: (leftX - slant * inwards.x) * widening, y: (leftY - slant * inwards.y) * widening }
  const reach = meetsItself ? Math.min(Math.abs(slant) * widening, length) : 0
  const [leftReach, rightReach] = slant > 0 ? [reach, 0] : [0, reach]
  return [
    { x: x + left.x + leftReach * inwards.x, y: y + left.y + leftReach * inwards.y },
    { x, y },
    { x: x - left.x + rightReach * inwards.x, y: y - left.y + rightReach * inwards.y },
  ]
}

function edgesOf({ x, y, leftX, leftY, rightX, rightY }: RibbonSample): [left: Vec2, right: Vec2] {
  return [
    { x: x + leftX, y: y + leftY },
    { x: x - rightX, y: y - rightY },
  ]
}

/** All between two corners, a little longer, so that neighbours leave no seam. */
function traceStretch(
  canvas: Canvas2D,
  stretch: readonly RibbonSample[],
  overlap: number,
  hasRoundJoins: boolean,
  { meetsEnd, meetsStart }: { meetsEnd: boolean; meetsStart: boolean },
): void {
  const [from, to] = [stretch[0]!, stretch.at(-1)!]
  const length = Math.max(1e-12, Math.hypot(to.x - from.x, to.y - from.y))
  const direction = { x: (to.x - from.x) / length, y: (to.y - from.y) / length }
  const back = { x: -direction.x, y: -direction.y }
  const start = hasRoundJoins ? endOfStretch(from, direction, length, meetsEnd) : edgesOf(from)
  const end = hasRoundJoins ? endOfStretch(to, back, length, meetsStart) : edgesOf(to)
  const between = stretch.slice(1, -1).map(edgesOf)
  const along = ({ x, y }: Vec2) => x * direction.x + y * direction.y
  const isBetween = (a: Vec2, point: Vec2, b: Vec2) => along(a) <= along(point) && along(point) <= along(b)
  const lefts = between.map(([left]) => left).filter((left) => isBetween(start[0]!, left, end[0]!))
  const rights = between.map(([, right]) => right).filter((right) => isBetween(start.at(-1)!, right, end.at(-1)!))
  for (const { x, y } of start.toReversed()) canvas.lineTo(x - direction.x * overlap, y - direction.y * overlap)
  for (const { x, y } of lefts) canvas.lineTo(x, y)
  for (const { x, y } of end) canvas.lineTo(x + direction.x * overlap, y + direction.y * overlap)
  for (const { x, y } of rights.toReversed()) canvas.lineTo(x, y)
  canvas.closePath()
}

/** At its end itself, the colours of a gradient may begin anew. */
function justBefore(total: number): number {
  return total - Math.min(0.01, 1e-6 * total)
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
  const [atStart] = joins
  if (closed && atStart?.length === 0) {
    joins.push({ ...atStart, ...halfOfEnd(atStart, points), length: justBefore(total) })
  }
  return joins
}

/** The half of the join at the start of a closed stroke that belongs to its end, and is square to that on one side. */
function halfOfEnd({ from, to }: Pie, points: readonly Vec2[]): Pick<Pie, 'from' | 'to'> {
  const [before, corner] = [points.at(-2)!, points[0]!]
  const alongEnd = (angle: number) => (corner.x - before.x) * Math.cos(angle) + (corner.y - before.y) * Math.sin(angle)
  const middle = (from + to) / 2
  return alongEnd(from) < alongEnd(to) ? { from, to: middle } : { from: middle, to }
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
  fill(isStart ? total - justBefore(total) : justBefore(total), () => {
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
