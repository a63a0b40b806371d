/*
 * Splits regions and strokes into convex polygons. A region is triangulated, and its triangles are
 * merged across shared edges for as long as the result stays convex; a stroke piece is cut into
 * quads between its two sides instead. Corners are matched by rounded keys rather than exact
 * coordinates, and parts run clockwise, which the signs in `isConvex` and `joinPieces` rely on.
 * Both ways end in `keepLargest`, which limits the number of parts.
 */
import { convexHullPoints } from '../../document/paths/convex-hull.ts'
import { polygonArea } from '../../document/paths/polylines.ts'
import { dedupePoints } from '../../document/paths/rings.ts'
import type { Region, RegionPolygon, RegionRing } from '../../document/records/geometry-types.ts'
import type { Vec2 } from '../../document/records/value-types.ts'
import { turn } from './ring-nodes.ts'
import { triangulate } from './triangulate.ts'

/** At least three points, clockwise on screen. */
export type ConvexPart = readonly Vec2[]

/** Bounds the tests of one body against another. */
export const MAX_COLLIDER_PARTS = 160
const LEAST_PART_AREA = 1e-7
const MAX_MERGE_PASSES = 64
/**
 * Corners that round to the same 1/4096 of a pixel get one key: x = 1 gives 4096, and x = 1.0001
 * gives 4096.41, also rounded to 4096.
 */
const EDGE_KEY_STEPS_PER_PIXEL = 4096

export function ringPoints(ring: RegionRing): Vec2[] {
  return ring.map(([x, y]) => ({ x, y }))
}

/**
 * Reverses the array in place, so callers must pass one that they own.
 */
function clockwise(points: Vec2[]): Vec2[] {
  return polygonArea(points) < 0 ? points.reverse() : points
}

/** Without repeated points and clockwise; null for what has no area. */
export function normalizePolygon(ring: RegionRing): ConvexPart | null {
  // Repeated points go first, as they would count towards the three that are needed.
  const points = dedupePoints(ringPoints(ring))
  return points.length >= 3 && Math.abs(polygonArea(points)) >= LEAST_PART_AREA ? clockwise(points) : null
}

function isConvex(points: readonly Vec2[]): boolean {
  // Expects clockwise points, for which a convex corner turns positive. The small tolerance lets
  // nearly straight corners pass.
  return points.every((point, i) => turn(points.at(i - 1)!, point, points[(i + 1) % points.length]!) >= -1e-6)
}

/**
 * Under the limit the order is kept; above it the smallest parts are given up, which costs the
 * least area.
 */
function keepLargest(parts: ConvexPart[]): ConvexPart[] {
  if (parts.length <= MAX_COLLIDER_PARTS) return parts
  return parts
    .map((part) => ({ part, area: polygonArea(part) }))
    .sort((a, b) => b.area - a.area)
    .slice(0, MAX_COLLIDER_PARTS)
    .map(({ part }) => part)
}

/** The same for one corner of two parts. */
export function pointKey({ x, y }: Vec2): string {
  return `${Math.round(x * EDGE_KEY_STEPS_PER_PIXEL)},${Math.round(y * EDGE_KEY_STEPS_PER_PIXEL)}`
}

/** A part while it is merged, with the key of each point. */
interface Piece {
  points: Vec2[]
  keys: string[]
}

const pieceOf = (points: Vec2[]): Piece => ({ points, keys: points.map(pointKey) })

/** Null unless the two share exactly one edge, in opposite directions, and are convex together. */
function joinPieces(a: Piece, b: Piece): Piece | null {
  const shared: [inA: number, inB: number][] = []
  for (const [i, from] of a.keys.entries()) {
    const to = a.keys[(i + 1) % a.keys.length]
    for (const [j, key] of b.keys.entries()) {
      const next = b.keys[(j + 1) % b.keys.length]
      // An edge that runs the same way in both means that they lie on the same side of it, so they
      // overlap instead of adjoining.
      if (key === from && next === to) return null
      if (key === to && next === from) shared.push([i, j])
    }
  }
  if (shared.length !== 1) return null
  const [inA, inB] = shared[0]!
  // Rotates the points to start at the end of the shared edge and stop at its start. With a = P,
  // Q, R and b = R, Q, S sharing QR, this gives R, P, Q and Q, S, R; without the two shared ends
  // of b the join is R, P, Q, S.
  const after = ({ points }: Piece, edge: number) => [...points.slice(edge + 1), ...points.slice(0, edge + 1)]
  const joined = dedupePoints([...after(a, inA), ...after(b, inB).slice(1, -1)])
  return joined.length >= 3 && isConvex(joined) ? pieceOf(joined) : null
}

/** Each piece is joined at most once. */
function mergeOnce(pieces: readonly Piece[]): Piece[] {
  const owners = new Map<string, Piece[]>()
  for (const piece of pieces) {
    for (const [i, from] of piece.keys.entries()) {
      const to = piece.keys[(i + 1) % piece.keys.length]!
      // Sorting the two keys gives both directions of an edge one entry.
      const edge = from < to ? `${from} ${to}` : `${to} ${from}`
      owners.set(edge, [...(owners.get(edge) ?? []), piece])
    }
  }
  const used = new Set<Piece>()
  const merged: Piece[] = []
  for (const [a, b, third] of owners.values()) {
    // An edge with three owners has no clear pair. Used pieces are skipped because the map still
    // holds them as they were before this pass.
    if (!a || !b || third || a === b || used.has(a) || used.has(b)) continue
    const joined = joinPieces(a, b)
    if (!joined) continue
    merged.push(joined)
    used.add(a).add(b)
  }
  return [...merged, ...pieces.filter((piece) => !used.has(piece))]
}

function mergeTriangles(triangles: readonly Vec2[][]): ConvexPart[] {
  let pieces = triangles
    .map((triangle) => clockwise(dedupePoints(triangle)))
    .filter((points) => points.length >= 3)
    .map(pieceOf)
  for (let pass = 0; pass < MAX_MERGE_PASSES; pass++) {
    const merged = mergeOnce(pieces)
    // Each join makes the list one shorter, so an equal length means that nothing more can be
    // joined.
    if (merged.length === pieces.length) break
    pieces = merged
  }
  return pieces.map(({ points }) => points).filter((points) => Math.abs(polygonArea(points)) > LEAST_PART_AREA)
}

function decomposePolygon([outer, ...holes]: RegionPolygon): ConvexPart[] {
  if (!outer || outer.length < 3) return []
  const triangles = triangulate(
    outer,
    holes.filter((hole) => hole.length >= 3),
  )
  if (triangles.length > 0) return mergeTriangles(triangles)
  // If no triangle was found, the hull of the outer ring stands in, with holes filled.
  const hull = convexHullPoints(ringPoints(outer))
  return hull.length >= 3 ? [hull] : []
}

/** Convex parts that cover the region and leave its holes free. */
export function decomposeRegion(region: Region): ConvexPart[] {
  return keepLargest(region.flatMap(decomposePolygon))
}

function splitQuad(quad: ConvexPart | null): ConvexPart[] {
  if (!quad) return []
  if (isConvex(quad)) return [quad]
  // Fans out from the first corner: points 0, 1, 2 and then 0, 2, 3. Slivers that this leaves are
  // filtered out below.
  const fan = quad.slice(2).map((point, i) => clockwise([quad[0]!, quad[i + 1]!, point]))
  return fan.filter((triangle) => polygonArea(triangle) >= LEAST_PART_AREA)
}

/** A quad for each segment between the two sides of a stroke. */
export function decomposeStrokePiece(outer: RegionRing, inner: RegionRing, closed: boolean): ConvexPart[] {
  const count = Math.min(outer.length, inner.length)
  if (count < 2) return []
  // An open stroke of 5 points has 4 segments; a closed one has 5, the last leading back to the
  // first point.
  const parts = outer.slice(0, closed ? count : count - 1).flatMap((point, i) => {
    const next = (i + 1) % count
    // Goes along the outer side and back along the inner one, so that the quad doesn't cross
    // itself.
    return splitQuad(normalizePolygon([point, outer[next]!, inner[next]!, inner[i]!]))
  })
  return keepLargest(parts)
}
