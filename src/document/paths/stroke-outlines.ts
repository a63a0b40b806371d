import type { Affine2D, Region, RegionRing } from '../records/geometry-types.ts'
import type { StrokeCap, StrokeJoin } from '../records/layer-types.ts'
import type { PathValue, Vec2 } from '../records/value-types.ts'
import { flattenPathContours } from './flatten.ts'
import { withoutRepeats } from './outline-walk.ts'
import { fillRings, unitePolygons } from './polygon-operations.ts'
import { regionArea, toRegionRing, transformRing, unionRegions } from './regions.ts'
import { circleRing, dedupePoints, ringSignedArea } from './rings.ts'
import { hasTaper, hasTrim, taperWidthAt, trimPolyline, type StrokeExtras } from './stroke-geometry.ts'

/** The part of a stroke along one contour: its two sides, point by point. */
export interface StrokePiece {
  /** Of a closed piece, the side that encloses more. */
  outer: RegionRing
  inner: RegionRing
  closed: boolean
  /** Round caps and dots, which the piece covers too. */
  caps: RegionRing[]
  /** A closed piece without a hole; open pieces are always solid. */
  solid: boolean
}

interface Offsets {
  plus: Vec2[]
  minus: Vec2[]
}

function longestMiter(join: StrokeJoin): number {
  return join === 'miter' ? 4 : 1.08
}

function scaled(vector: Vec2, factor: number): Vec2 {
  return { x: vector.x * factor, y: vector.y * factor }
}

/** The offsets of both sides at one point, in half widths, from the normals of the segments before and after it. */
function joinOffsets(normalIn: Vec2, normalOut: Vec2, join: StrokeJoin): Offsets {
  const dot = normalIn.x * normalOut.x + normalIn.y * normalOut.y
  const cross = normalIn.x * normalOut.y - normalIn.y * normalOut.x
  const sum = { x: normalIn.x + normalOut.x, y: normalIn.y + normalOut.y }
  const sumLength = Math.hypot(sum.x, sum.y)
  const isMitered = 1 + dot > 1e-6
  const miterLength = isMitered ? sumLength / (1 + dot) : Infinity
  if (miterLength <= longestMiter(join)) {
    const miter = [scaled(sum, 1 / (1 + dot))]
    return { plus: miter, minus: miter }
  }
  const insideLength = isMitered ? Math.min(4, miterLength) : 1
  const inside = sumLength > 0 ? scaled(sum, insideLength / sumLength) : normalIn
  const turn = Math.atan2(cross, dot)
  const steps = Math.min(8, Math.max(1, Math.ceil(Math.abs(turn) / (Math.PI / 8))))
  const arc: Vec2[] = []
  for (let j = 0; j <= steps; j++) {
    const sin = Math.sin((turn * j) / steps)
    const cos = Math.cos((turn * j) / steps)
    arc.push({ x: normalIn.x * cos - normalIn.y * sin, y: normalIn.x * sin + normalIn.y * cos })
  }
  const corner = arc.map(() => inside)
  return cross < 0 ? { plus: arc, minus: corner } : { plus: corner, minus: arc }
}

/** Unit directions from each point to the next; segments without length take the direction before them. */
function segmentDirections(points: readonly Vec2[], closed: boolean): Vec2[] {
  const directions: Vec2[] = []
  const count = closed ? points.length : points.length - 1
  let last: Vec2 = { x: 1, y: 0 }
  for (let i = 0; i < count; i++) {
    const from = points[i]!
    const to = points[(i + 1) % points.length]!
    const length = Math.hypot(to.x - from.x, to.y - from.y)
    if (length >= 1e-9) last = { x: (to.x - from.x) / length, y: (to.y - from.y) / length }
    directions.push(last)
  }
  return directions
}

/** The first point, moved away from the second by a distance. */
function extendedEnd(end: Vec2, neighbour: Vec2, distance: number): Vec2 {
  const length = Math.hypot(end.x - neighbour.x, end.y - neighbour.y)
  if (length < 1e-9) return end
  const factor = distance / length
  return { x: end.x + (end.x - neighbour.x) * factor, y: end.y + (end.y - neighbour.y) * factor }
}

function withSquareEnds(points: readonly Vec2[], halfWidths: readonly number[]): Vec2[] {
  const last = points.length - 1
  const extended = [...points]
  extended[0] = extendedEnd(points[0]!, points[1]!, halfWidths[0]!)
  extended[last] = extendedEnd(points[last]!, points[last - 1]!, halfWidths[last]!)
  return extended
}

function strokePolyline(
  center: readonly Vec2[],
  halfWidths: readonly number[],
  closed: boolean,
  cap: StrokeCap,
  join: StrokeJoin,
): StrokePiece | null {
  if (center.length < 2) return null
  const points = !closed && cap === 'square' ? withSquareEnds(center, halfWidths) : center
  const normals = segmentDirections(points, closed).map(({ x, y }) => ({ x: -y, y: x }))
  const plus: RegionRing = []
  const minus: RegionRing = []
  for (const [i, point] of points.entries()) {
    const normalIn = normals[i > 0 ? i - 1 : closed ? normals.length - 1 : 0]!
    const normalOut = normals[Math.min(i, normals.length - 1)]!
    const offsets = joinOffsets(normalIn, normalOut, join)
    const width = halfWidths[i]!
    for (const offset of offsets.plus) plus.push([point.x + offset.x * width, point.y + offset.y * width])
    for (const offset of offsets.minus) minus.push([point.x - offset.x * width, point.y - offset.y * width])
  }
  if (closed) return closedPiece(toRegionRing(points), plus, minus, halfWidths[0]!)
  const caps: RegionRing[] = []
  if (cap === 'round') {
    const last = points.length - 1
    for (const end of [0, last]) if (halfWidths[end]! > 0.25) caps.push(circleRing(points[end]!, halfWidths[end]!))
  }
  return { outer: plus, inner: minus, closed: false, caps, solid: true }
}

function ringPerimeter(ring: RegionRing): number {
  let sum = 0
  let previous = ring[ring.length - 1]!
  for (const point of ring) {
    sum += Math.hypot(point[0] - previous[0], point[1] - previous[1])
    previous = point
  }
  return sum
}

function closedPiece(center: RegionRing, plus: RegionRing, minus: RegionRing, halfWidth: number): StrokePiece {
  const plusArea = Math.abs(ringSignedArea(plus))
  const minusArea = Math.abs(ringSignedArea(minus))
  const [outer, inner] = plusArea >= minusArea ? [plus, minus] : [minus, plus]
  const innerArea = Math.min(plusArea, minusArea)
  const area = Math.abs(ringSignedArea(center))
  const perimeter = ringPerimeter(center)
  let solid =
    (perimeter > 1e-9 && halfWidth >= (2 * area) / perimeter) ||
    innerArea < 0.25 ||
    innerArea >= 0.999 * area ||
    Math.max(plusArea, minusArea) <= area
  if (solid && perimeter > 1e-9) {
    // The loops of a contour that crosses itself cancel in its signed area, as in an eight.
    const enclosed = enclosedArea(center)
    if (enclosed > 1.001 * area) solid = halfWidth >= (2 * enclosed) / perimeter
  }
  return { outer, inner, closed: true, caps: [], solid }
}

function enclosedArea(ring: RegionRing): number {
  try {
    return regionArea(fillRings([ring], 'evenodd'))
  } catch {
    return 0
  }
}

function taperedHalfWidths(points: readonly Vec2[], halfWidth: number, extras: StrokeExtras): number[] {
  const lengths: number[] = []
  let total = 0
  let previous = points[0]!
  for (const point of points) {
    total += Math.hypot(point.x - previous.x, point.y - previous.y)
    lengths.push(total)
    previous = point
  }
  return lengths.map((length) => (total < 1e-9 ? halfWidth : halfWidth * taperWidthAt(length / total, extras)))
}

/** The outlines of a stroke, one piece per contour or trimmed part. Dashes don't count. */
export function strokeOutlinePieces(
  path: PathValue,
  width: number,
  cap: StrokeCap = 'round',
  join: StrokeJoin = 'round',
  extras?: StrokeExtras,
): StrokePiece[] {
  const halfWidth = width / 2
  if (!(halfWidth > 0.25)) return []
  const isTrimmed = extras !== undefined && hasTrim(extras)
  const isTapered = extras !== undefined && hasTaper(extras)
  const pieces: StrokePiece[] = []
  const add = (points: readonly Vec2[], halfWidths: readonly number[], closed: boolean) => {
    const piece = strokePolyline(points, halfWidths, closed, cap, join)
    if (piece) pieces.push(piece)
  }
  for (const contour of flattenPathContours(path, 12)) {
    const points = contour.closed ? dedupePoints(contour.points) : withoutRepeats(contour.points)
    const [first] = points
    if (!first) continue
    if (points.length === 1) {
      const dot = { outer: [], inner: [], closed: false, caps: [circleRing(first, halfWidth)], solid: true }
      if (cap === 'round') pieces.push(dot)
    } else if (!isTrimmed && !isTapered) {
      add(
        points,
        points.map(() => halfWidth),
        contour.closed,
      )
    } else {
      const lines = isTrimmed
        ? trimPolyline(points, contour.closed, extras).map((piece) => piece.points)
        : [contour.closed ? [...points, first] : points]
      for (const line of lines) {
        add(line, isTapered ? taperedHalfWidths(line, halfWidth, extras) : line.map(() => halfWidth), false)
      }
    }
  }
  return pieces
}

function pieceBody({ outer, inner, closed, solid }: StrokePiece): Region {
  if (outer.length < 3 && (closed || outer.length < 2)) return []
  const back = inner.toReversed()
  // The two sides of a closed piece run opposite ways, so that its inside cancels.
  if (closed) return fillRings(solid || inner.length < 3 ? [outer] : [outer, back], 'nonzero')
  return fillRings([[...outer, ...back]], 'nonzero')
}

/** The area that stroke pieces cover together. */
export function piecesToRegions(pieces: readonly StrokePiece[]): Region {
  const regions: Region[] = []
  for (const piece of pieces) {
    try {
      regions.push(pieceBody(piece))
    } catch {
      regions.push([[piece.outer]])
    }
    for (const cap of piece.caps) regions.push([[cap]])
  }
  const filled = regions.filter((region) => region.length > 0)
  if (filled.length < 2) return filled[0] ?? []
  try {
    return unitePolygons(filled)
  } catch {
    return filled.reduce(unionRegions)
  }
}

export function strokeRegions(
  path: PathValue,
  width: number,
  cap: StrokeCap = 'round',
  join: StrokeJoin = 'round',
  extras?: StrokeExtras,
): Region {
  return piecesToRegions(strokeOutlinePieces(path, width, cap, join, extras))
}

function isNearLine(ring: RegionRing, index: number, from: number, to: number, tolerance: number): boolean {
  const [x, y] = ring[index]!
  const [ax, ay] = ring[from]!
  const [bx, by] = ring[to]!
  const length = Math.hypot(bx - ax, by - ay)
  if (length < 1e-9) return Math.hypot(x - ax, y - ay) < tolerance
  return Math.abs((bx - ax) * (y - ay) - (by - ay) * (x - ax)) / length < tolerance
}

/** The piece without the points at which both its sides run straight on. */
export function simplifyStrokePiece(piece: StrokePiece, tolerance = 0.2): StrokePiece {
  const count = Math.min(piece.outer.length, piece.inner.length)
  if (count < 4) return piece
  const end = piece.closed ? count : count - 1
  const kept = [0]
  let left = count
  let last = 0
  for (let i = 1; i < end; i++) {
    const next = (i + 1) % count
    const isStraight = [piece.outer, piece.inner].every((side) => isNearLine(side, i, last, next, tolerance))
    if (isStraight && left > 3) {
      left--
      continue
    }
    kept.push(i)
    last = i
  }
  if (!piece.closed) kept.push(count - 1)
  if (kept.length === count) return piece
  return { ...piece, outer: kept.map((i) => piece.outer[i]!), inner: kept.map((i) => piece.inner[i]!) }
}

export function transformStrokePiece(piece: StrokePiece, affine: Affine2D): StrokePiece {
  return {
    ...piece,
    outer: transformRing(piece.outer, affine),
    inner: transformRing(piece.inner, affine),
    caps: piece.caps.map((cap) => transformRing(cap, affine)),
  }
}
