import type { Bounds } from '../../../document/geometry/bounds.ts'
import type { Polyline } from '../../../document/paths/flatten.ts'
import { flattenPathContours } from '../../../document/paths/flatten.ts'
import { exactPathBounds } from '../../../document/paths/path-bounds.ts'
import type { PathValue, Vec2 } from '../../../document/records/value-types.ts'
import { isCrossed } from './collisions.ts'

export const STEPS_PER_SEGMENT = 16
const SHORTEST = 1e-8
const MAX_BANDS = 256

/** A straight piece of an outline. */
interface OutlinePiece {
  from: Vec2
  /** To the end of the piece. */
  way: Vec2
  length: number
  /** Along the whole path, up to the end of the piece. */
  reached: number
  /** Up to where its contour begins, and the contour's length. */
  contourStart: number
  contourLength: number
  closed: boolean
  /** Among the pieces of the path. */
  place: number
  /** Pieces of one curve have the same number. */
  curve: number
  /** Which way the curve runs at the piece's start and end. */
  bend?: readonly [Vec2, Vec2]
  /** Which side of the way is out of the shape: 1 on the left in a picture whose y grows downwards, else -1. */
  outside?: 1 | -1
}

/** A path prepared for finding many points on it and within it. In the path's own pixels. */
export class OutlineIndex {
  readonly pieces: readonly OutlinePiece[]
  readonly length: number
  readonly bounds: Bounds
  /** Horizontal bands of the bounds, each with the edges that pass through it as x1, y1, x2, y2. */
  readonly #bands: readonly number[][]

  constructor(path: PathValue) {
    const contours = flattenPathContours(path, STEPS_PER_SEGMENT)
    this.pieces = listPieces(contours)
    this.length = this.pieces.at(-1)?.reached ?? 0
    this.bounds = exactPathBounds(path) ?? { minX: 0, minY: 0, maxX: 1, maxY: 1 }
    this.#bands = sortIntoBands(contours, this.bounds)
  }

  pieceAt(distance: number): OutlinePiece | null {
    const { pieces } = this
    let low = 0
    let high = pieces.length - 1
    while (low < high) {
      const middle = (low + high) >> 1
      if (pieces[middle]!.reached < distance) low = middle + 1
      else high = middle
    }
    return pieces[low] ?? null
  }

  /** By the even-odd rule; open contours count as closed. */
  contains(x: number, y: number): boolean {
    const { minY, maxY } = this.bounds
    if (!(y >= minY && y <= maxY)) return false
    const edges = this.#bands[bandOf(y, this.bounds, this.#bands.length)]!
    let inside = false
    for (let i = 0; i < edges.length; i += 4) {
      if (isCrossed(edges[i]!, edges[i + 1]!, edges[i + 2]!, edges[i + 3]!, x, y)) inside = !inside
    }
    return inside
  }

  /** Which way the curve runs at a share of a piece: it bends on from piece to piece, but not at its corners. */
  directionAt(piece: OutlinePiece, share: number): Vec2 {
    const [start, end] = (piece.bend ??= this.#findBend(piece))
    return { x: start.x + (end.x - start.x) * share, y: start.y + (end.y - start.y) * share }
  }

  #findBend(piece: OutlinePiece): readonly [Vec2, Vec2] {
    const own = unitWay(piece)
    const between = (neighbour: OutlinePiece | undefined) =>
      neighbour?.curve === piece.curve ? middleDirection(own, unitWay(neighbour)) : null
    const start = between(this.pieces[piece.place - 1])
    const end = between(this.pieces[piece.place + 1])
    // At its ends a curve goes on bending as it does beside them.
    return [start ?? mirrored(end ?? own, own), end ?? mirrored(start ?? own, own)]
  }

  outsideOf(piece: OutlinePiece): 1 | -1 {
    return (piece.outside ??= this.#findOutside(piece))
  }

  #findOutside({ closed, from, way, length }: OutlinePiece): 1 | -1 {
    if (!closed) return 1
    const { minX, minY, maxX, maxY } = this.bounds
    const step = Math.max(1e-6, 1e-5 * Math.hypot(maxX - minX, maxY - minY)) / length
    return this.contains(from.x + way.x / 2 + way.y * step, from.y + way.y / 2 - way.x * step) ? -1 : 1
  }
}

const unitWay = ({ way, length }: OutlinePiece): Vec2 => ({ x: way.x / length, y: way.y / length })

/** Null where a curve turns back on itself. */
function middleDirection(a: Vec2, b: Vec2): Vec2 | null {
  const x = a.x + b.x
  const y = a.y + b.y
  const length = Math.hypot(x, y)
  return length > 1e-3 ? { x: x / length, y: y / length } : null
}

/** A direction on the other side of an axis. Both have the length 1. */
function mirrored({ x, y }: Vec2, axis: Vec2): Vec2 {
  const along = 2 * (x * axis.x + y * axis.y)
  return { x: along * axis.x - x, y: along * axis.y - y }
}

const indexes = new WeakMap<PathValue, OutlineIndex>()

/** Paths that aren't animated are the same on every frame. */
export function outlineIndexOf(path: PathValue): OutlineIndex {
  let index = indexes.get(path)
  if (!index) indexes.set(path, (index = new OutlineIndex(path)))
  return index
}

function listPieces(contours: readonly Polyline[]): OutlinePiece[] {
  const pieces: OutlinePiece[] = []
  let reached = 0
  let curves = 0
  for (const { points, closed } of contours) {
    const contourStart = reached
    const first = pieces.length
    const ends = closed ? points.length : points.length - 1
    for (let i = 0; i < ends; i++) {
      const from = points[i]!
      const to = points[(i + 1) % points.length]!
      const way = { x: to.x - from.x, y: to.y - from.y }
      const length = Math.hypot(way.x, way.y)
      if (!(length >= SHORTEST)) continue
      reached += length
      const curve = curves + Math.floor(i / STEPS_PER_SEGMENT)
      const place = pieces.length
      pieces.push({ from, way, length, reached, contourStart, contourLength: 0, closed, place, curve })
    }
    curves += Math.ceil(points.length / STEPS_PER_SEGMENT)
    for (let i = first; i < pieces.length; i++) pieces[i]!.contourLength = reached - contourStart
  }
  return pieces
}

function bandOf(y: number, { minY, maxY }: Bounds, count: number): number {
  const band = Math.floor(((y - minY) / Math.max(1e-9, maxY - minY)) * count)
  return Math.min(count - 1, Math.max(0, band))
}

function sortIntoBands(contours: readonly Polyline[], bounds: Bounds): number[][] {
  const total = contours.reduce((sum, { points }) => sum + points.length, 0)
  const bands = Array.from({ length: Math.min(MAX_BANDS, Math.max(1, total >> 3)) }, (): number[] => [])
  for (const { points } of contours) {
    for (const [i, from] of points.entries()) {
      const to = points[(i + 1) % points.length]!
      if (from.y === to.y) continue
      const first = bandOf(Math.min(from.y, to.y), bounds, bands.length)
      const last = bandOf(Math.max(from.y, to.y), bounds, bands.length)
      for (let band = first; band <= last; band++) bands[band]!.push(from.x, from.y, to.x, to.y)
    }
  }
  return bands
}
