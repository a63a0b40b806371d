import { cross, dot } from '../../../document/geometry/matrix-math.ts'
import type { LayerPlane } from '../../../document/layers/draw-order-3d.ts'
import type { Vec3 } from '../../../document/records/value-types.ts'
import type { CutPlane } from '../engine/engine-parts.ts'

// Flat polygons in the camera's view, which stands at the origin, in the order in which they are painted.

/** How near to a plane a point counts as lying in it. */
const IN_PLANE = 0.001
const PARALLEL = 1e-9

export type Polygon = readonly Vec3[]

export interface PlacedPolygon {
  readonly points: Polygon
  readonly plane: LayerPlane
}

/** A part of a polygon, with the planes that it was cut off along. */
export interface Fragment<Source> {
  readonly source: Source
  readonly cuts: readonly CutPlane[]
}

interface Facing {
  readonly normal: Vec3
  readonly offset: number
}

const distanceTo = ({ normal, offset }: Facing, point: Vec3) => dot(normal, point) - offset

function facingOf({ normal, offset }: LayerPlane): Facing | null {
  return normal && { normal, offset }
}

/** Whether the polygons cut through each other. */
export function doIntersect(a: PlacedPolygon, b: PlacedPolygon): boolean {
  const [planeA, planeB] = [facingOf(a.plane), facingOf(b.plane)]
  if (!planeA || !planeB) return false
  const { x, y, z } = cross(planeA.normal, planeB.normal)
  const length = Math.hypot(x, y, z)
  if (!(length > PARALLEL)) return false
  const along = { x: x / length, y: y / length, z: z / length }
  const first = planeCrossingInterval(a.points, planeB, along)
  const second = first && planeCrossingInterval(b.points, planeA, along)
  return second !== null && Math.min(first![1], second[1]) - Math.max(first![0], second[0]) > IN_PLANE
}

/** Where along a direction a polygon crosses a plane; null when it lies on one side. */
function planeCrossingInterval(points: Polygon, plane: Facing, direction: Vec3): [min: number, max: number] | null {
  const distances = points.map((point) => distanceTo(plane, point))
  if (!distances.some((d) => d > IN_PLANE) || !distances.some((d) => d < -IN_PLANE)) return null
  let [min, max] = [Infinity, -Infinity]
  const add = (point: Vec3) => {
    const position = dot(direction, point)
    min = Math.min(min, position)
    max = Math.max(max, position)
  }
  for (const [index, point] of points.entries()) {
    const distance = distances[index]!
    const next = (index + 1) % points.length
    if (Math.abs(distance) <= IN_PLANE) add(point)
    if (doesCross(distance, distances[next]!)) add(crossing(point, points[next]!, distance, distances[next]!))
  }
  return min <= max ? [min, max] : null
}

function doesCross(from: number, to: number): boolean {
  return (from > IN_PLANE && to < -IN_PLANE) || (from < -IN_PLANE && to > IN_PLANE)
}

function crossing(from: Vec3, to: Vec3, fromDistance: number, toDistance: number): Vec3 {
  const fraction = fromDistance / (fromDistance - toDistance)
  return {
    x: from.x + (to.x - from.x) * fraction,
    y: from.y + (to.y - from.y) * fraction,
    z: from.z + (to.z - from.z) * fraction,
  }
}

interface Piece<Source> extends Fragment<Source> {
  readonly points: Polygon
  readonly plane: Facing
}

/** The polygons from the farthest to the nearest, cut where they lie on both sides of another. */
export function paintersOrder<Source extends PlacedPolygon>(polygons: readonly Source[]): Fragment<Source>[] {
  const pieces = polygons.flatMap((source): Piece<Source>[] => {
    const plane = facingOf(source.plane)
    return plane ? [{ source, cuts: [], points: source.points, plane }] : []
  })
  const ordered: Fragment<Source>[] = []
  addInOrder(pieces, ordered)
  return ordered
}

function addInOrder<Source>(pieces: readonly Piece<Source>[], ordered: Fragment<Source>[]) {
  if (pieces.length === 0) return
  const { plane } = pieces[0]!
  const { normal, offset } = plane
  const isCameraBefore = offset <= 0
  // The nearer part is drawn over the farther one, so that a soft edge there shows no seam.
  const before: CutPlane = { normal, offset, isSoft: isCameraBefore }
  const behind: CutPlane = {
    normal: { x: -normal.x, y: -normal.y, z: -normal.z },
    offset: -offset,
    isSoft: !isCameraBefore,
  }
  const sides = { within: [pieces[0]!], before: [] as Piece<Source>[], behind: [] as Piece<Source>[] }
  for (const piece of pieces.slice(1)) {
    const distances = piece.points.map((point) => distanceTo(plane, point))
    const isBefore = distances.some((d) => d > IN_PLANE)
    const isBehind = distances.some((d) => d < -IN_PLANE)
    if (isBefore && isBehind) {
      const parts = split(piece.points, distances)
      sides.before.push({ ...piece, points: parts.before, cuts: [...piece.cuts, before] })
      sides.behind.push({ ...piece, points: parts.behind, cuts: [...piece.cuts, behind] })
    } else (isBefore ? sides.before : isBehind ? sides.behind : sides.within).push(piece)
  }
  addInOrder(isCameraBefore ? sides.behind : sides.before, ordered)
  for (const { source, cuts } of sides.within) ordered.push({ source, cuts })
  addInOrder(isCameraBefore ? sides.before : sides.behind, ordered)
}

function split(points: Polygon, distances: readonly number[]): { before: Vec3[]; behind: Vec3[] } {
  const before: Vec3[] = []
  const behind: Vec3[] = []
  for (const [index, point] of points.entries()) {
    const distance = distances[index]!
    const next = (index + 1) % points.length
    if (distance >= -IN_PLANE) before.push(point)
    if (distance <= IN_PLANE) behind.push(point)
    if (!doesCross(distance, distances[next]!)) continue
    const between = crossing(point, points[next]!, distance, distances[next]!)
    before.push(between)
    behind.push(between)
  }
  return { before, behind }
}
