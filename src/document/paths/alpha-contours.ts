import type { Vec2 } from '../records/value-types.ts'

/** Numbers on a grid, row by row. The sample (i, j) stands at those coordinates; the pixel's middle is half a pixel on. */
export interface AlphaField {
  data: Float32Array
  width: number
  height: number
}

interface TraceOptions {
  /** Samples at or above it are inside. */
  threshold?: number
  /** Smaller contours are left out. */
  minPoints?: number
}

/** The alpha of RGBA pixels, from 0 to 1. */
export function normalizeAlphaField(rgba: ArrayLike<number>, width: number, height: number): AlphaField {
  const data = new Float32Array(width * height)
  for (let k = 0; k < data.length; k++) data[k] = rgba[4 * k + 3]! / 255
  return { data, width, height }
}

const TOP = 0
const RIGHT = 1
const BOTTOM = 2
const LEFT = 3

/** From which edge of a cell to which the outline goes, by which corners are inside: 1, 2, 4, 8 clockwise. */
const LINKS: readonly (readonly number[])[] = [
  [],
  [LEFT, TOP],
  [TOP, RIGHT],
  [LEFT, RIGHT],
  [RIGHT, BOTTOM],
  [LEFT, TOP, RIGHT, BOTTOM],
  [TOP, BOTTOM],
  [LEFT, BOTTOM],
  [BOTTOM, LEFT],
  [BOTTOM, TOP],
  [TOP, RIGHT, BOTTOM, LEFT],
  [BOTTOM, RIGHT],
  [RIGHT, LEFT],
  [RIGHT, TOP],
  [TOP, LEFT],
  [],
]
/** The same for the two saddles when their middle is inside. */
const JOINED_5 = [LEFT, BOTTOM, RIGHT, TOP]
const JOINED_10 = [TOP, LEFT, BOTTOM, RIGHT]

/**
 * The closed lines along which a field crosses the threshold. Each point is listed once. On a screen, outer lines run
 * clockwise and those of holes the other way.
 */
export function traceAlphaContours(field: AlphaField, { threshold = 0.5, minPoints = 4 }: TraceOptions = {}): Vec2[][] {
  if (field.width < 1 || field.height < 1) return []
  const grid = withBorder(field, threshold - 1)
  const links = linkEdges(grid, threshold)
  const used = new Set<number>()
  const contours: Vec2[][] = []
  for (const start of links.keys()) {
    const points: Vec2[] = []
    for (let edge: number | undefined = start; edge !== undefined && !used.has(edge); edge = links.get(edge)) {
      used.add(edge)
      points.push(crossingOf(grid, edge, threshold))
    }
    if (points.length >= Math.max(1, minPoints)) contours.push(points.reverse())
  }
  return contours
}

/** Everything beyond the field is outside, so that every line is closed. */
function withBorder({ data, width, height }: AlphaField, outside: number): AlphaField {
  const bordered = new Float32Array((width + 2) * (height + 2)).fill(outside)
  for (let y = 0; y < height; y++) {
    bordered.set(data.subarray(y * width, (y + 1) * width), (y + 1) * (width + 2) + 1)
  }
  return { data: bordered, width: width + 2, height: height + 2 }
}

/** Horizontal edges are numbered like the samples where they start, vertical ones after all of those. */
function linkEdges({ data, width, height }: AlphaField, threshold: number): Map<number, number> {
  const links = new Map<number, number>()
  const verticals = width * height
  for (let y = 0; y < height - 1; y++) {
    let [topInside, bottomInside] = [0, 0]
    for (let x = 0, at = y * width; x < width - 1; x++, at++) {
      const topRight = data[at + 1]! >= threshold ? 1 : 0
      const bottomRight = data[at + width + 1]! >= threshold ? 1 : 0
      const kind = topInside + 2 * topRight + 4 * bottomRight + 8 * bottomInside
      topInside = topRight
      bottomInside = bottomRight
      if (kind === 0 || kind === 15) continue
      const edges = [at, verticals + at + 1, at + width, verticals + at]
      const ways = isJoinedSaddle(data, at, width, kind, threshold) ? (kind === 5 ? JOINED_5 : JOINED_10) : LINKS[kind]!
      for (let way = 0; way < ways.length; way += 2) links.set(edges[ways[way]!]!, edges[ways[way + 1]!]!)
    }
  }
  return links
}

function isJoinedSaddle(data: Float32Array, at: number, width: number, kind: number, threshold: number): boolean {
  if (kind !== 5 && kind !== 10) return false
  return (data[at]! + data[at + 1]! + data[at + width]! + data[at + width + 1]!) / 4 >= threshold
}

/** In the coordinates of the field without its border. */
function crossingOf({ data, width, height }: AlphaField, edge: number, threshold: number): Vec2 {
  const isVertical = edge >= width * height
  const at = isVertical ? edge - width * height : edge
  const from = data[at]!
  const difference = data[at + (isVertical ? width : 1)]! - from
  const t = Math.abs(difference) < 1e-12 ? 0.5 : Math.min(1, Math.max(0, (threshold - from) / difference))
  const x = (at % width) - 1
  const y = Math.floor(at / width) - 1
  return isVertical ? { x, y: y + t } : { x: x + t, y }
}
