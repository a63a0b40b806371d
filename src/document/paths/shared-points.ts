import type { Region, RegionRing } from '../records/geometry-types.ts'
import { distanceToSegment } from './flatten.ts'

/** Pixels: areas that are so near to each other touch. Placed by hand, by typing or by snapping, they hardly do exactly. */
export const TOUCHING_DISTANCE = 0.02

type Point = RegionRing[number]

interface OwnedPoint {
  point: Point
  owner: number
}

/** Points of several regions, to be found by their place. */
class PointsByPlace {
  readonly #sorted: readonly OwnedPoint[]

  constructor(regions: readonly Region[]) {
    this.#sorted = regions
      .flatMap((region, owner) => region.flat(2).map((point): OwnedPoint => ({ point, owner })))
      .toSorted((a, b) => a.point[0] - b.point[0])
  }

  *within(left: number, right: number): Generator<OwnedPoint> {
    let [low, high] = [0, this.#sorted.length]
    while (low < high) {
      const middle = (low + high) >> 1
      if (this.#sorted[middle]!.point[0] < left) low = middle + 1
      else high = middle
    }
    for (let i = low; i < this.#sorted.length && this.#sorted[i]!.point[0] <= right; i++) yield this.#sorted[i]!
  }
}

function mapRings(regions: readonly Region[], map: (ring: RegionRing, owner: number) => RegionRing): Region[] {
  return regions.map((region, owner) => region.map((polygon) => polygon.map((ring) => map(ring, owner))))
}

/** Each point moved onto the nearest one of an earlier region that it touches. */
function withCommonCorners(regions: readonly Region[]): Region[] {
  const points = new PointsByPlace(regions)
  const corners = new Map<Point, Point>()
  const cornerFor = (point: Point, owner: number): Point => {
    const [x, y] = point
    let [nearest, distance] = [point, TOUCHING_DISTANCE]
    for (const other of points.within(x - TOUCHING_DISTANCE, x + TOUCHING_DISTANCE)) {
      const away = Math.hypot(other.point[0] - x, other.point[1] - y)
      if (other.owner < owner && away <= distance) [nearest, distance] = [other.point, away]
    }
    // That one may have moved itself.
    const corner = corners.get(nearest) ?? nearest
    corners.set(point, corner)
    return corner
  }
  return mapRings(regions, (ring, owner) => ring.map((point) => cornerFor(point, owner)))
}

/** The points of other regions that an edge touches, in its direction. */
function pointsOnEdge(points: PointsByPlace, [ax, ay]: Point, [bx, by]: Point, owner: number): Point[] {
  const found: { point: Point; way: number }[] = []
  const length = Math.hypot(bx - ax, by - ay)
  const [left, right] = [Math.min(ax, bx) - TOUCHING_DISTANCE, Math.max(ax, bx) + TOUCHING_DISTANCE]
  for (const { point, owner: other } of points.within(left, right)) {
    const [x, y] = point
    if (other === owner || distanceToSegment(x, y, ax, ay, bx, by) > TOUCHING_DISTANCE) continue
    const way = ((x - ax) * (bx - ax) + (y - ay) * (by - ay)) / length
    if (way > TOUCHING_DISTANCE && way < length - TOUCHING_DISTANCE) found.push({ point, way })
  }
  return found.toSorted((a, b) => a.way - b.way).map(({ point }) => point)
}

/**
 * The regions with the same points wherever they touch. Without them, areas that lie side by side would keep gaps
 * between them, or leave slivers of each other.
 */
export function withSharedPoints(regions: readonly Region[]): Region[] {
  const joined = withCommonCorners(regions)
  const points = new PointsByPlace(joined)
  return mapRings(joined, (ring, owner) =>
    ring.flatMap((point, index) => [point, ...pointsOnEdge(points, point, ring[(index + 1) % ring.length]!, owner)]),
  )
}
