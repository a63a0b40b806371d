import type { Affine2D, Region, RegionRing } from '../records/geometry-types.ts'
import type { PathValue, Vec2 } from '../records/value-types.ts'
import { flattenPathContours, type Polyline } from './flatten.ts'
import { pathFillRule } from './path-bounds.ts'
import { fillRings, intersectPolygons, subtractPolygons, unitePolygons } from './polygon-operations.ts'
import { dedupePoints, pointInRing, ringExtent, ringSignedArea, simplifyRing } from './rings.ts'

// Nothing here throws. Where polygons can't be combined, the result keeps what is there.

export type PathFlattener = (path: PathValue) => Polyline[]

function flattenFill(path: PathValue): Polyline[] {
  return flattenPathContours(path, 12)
}

export function toRegionRing(points: readonly Vec2[]): RegionRing {
  return points.map(({ x, y }) => [x, y])
}

function separatePolygons(rings: readonly RegionRing[]): Region {
  return rings.map((ring) => [ring])
}

/** The area that a path fills under its fill rule, also where its contours overlap or cross themselves. */
export function fillRegions(path: PathValue, flattener: PathFlattener = flattenFill): Region {
  const rings = flattener(path)
    .map(({ points }) => simplifyRing(toRegionRing(dedupePoints(points)), 0.05))
    .filter((ring) => ring.length >= 3 && ringExtent(ring) >= 0.5)
  if (rings.length === 0) return []
  try {
    return fillRings(rings, pathFillRule(path))
  } catch {
    return separatePolygons(rings)
  }
}

/** Holes don't count. */
export function regionContains(region: Region, point: Vec2): boolean {
  return region.some(
    ([outer = [], ...holes]) => pointInRing(point, outer) && !holes.some((hole) => pointInRing(point, hole)),
  )
}

export function rectRegion(min: Vec2, max: Vec2): Region {
  if (!(max.x > min.x && max.y > min.y)) return []
  return [
    [
      [
        [min.x, min.y],
        [max.x, min.y],
        [max.x, max.y],
        [min.x, max.y],
      ],
    ],
  ]
}

export function unionRegions(a: Region, b: Region): Region {
  if (a.length === 0) return b
  if (b.length === 0) return a
  try {
    return unitePolygons([a, b])
  } catch {
    return [...a, ...b]
  }
}

export function subtractRegions(a: Region, b: Region): Region {
  if (a.length === 0 || b.length === 0) return a
  try {
    return subtractPolygons(a, [b])
  } catch {
    return a
  }
}

/** What both regions cover. */
export function clipRegionByRegion(a: Region, b: Region): Region {
  if (a.length === 0 || b.length === 0) return []
  try {
    return intersectPolygons([a, b])
  } catch {
    return a
  }
}

/** What any of the rings encloses, whatever its direction. */
export function unionRings(rings: readonly RegionRing[]): Region {
  const usable = rings.filter((ring) => ring.length >= 3)
  if (usable.length === 0) return []
  try {
    return unitePolygons(usable.map((ring) => fillRings([ring], 'nonzero')))
  } catch {
    return separatePolygons(usable)
  }
}

export function regionArea(region: Region): number {
  let area = 0
  for (const polygon of region) {
    for (const [i, ring] of polygon.entries()) area += Math.abs(ringSignedArea(ring)) * (i === 0 ? 1 : -1)
  }
  return area
}

export function regionBounds(region: Region): { min: Vec2; max: Vec2 } | null {
  const min = { x: Infinity, y: Infinity }
  const max = { x: -Infinity, y: -Infinity }
  for (const [boundary] of region) {
    for (const [x, y] of boundary ?? []) {
      min.x = Math.min(min.x, x)
      min.y = Math.min(min.y, y)
      max.x = Math.max(max.x, x)
      max.y = Math.max(max.y, y)
    }
  }
  return min.x <= max.x ? { min, max } : null
}

export function transformRing(ring: RegionRing, [a, b, c, d, e, f]: Affine2D): RegionRing {
  return ring.map(([x, y]) => [a * x + c * y + e, b * x + d * y + f])
}

export function transformRegions(region: Region, affine: Affine2D): Region {
  return region.map((polygon) => polygon.map((ring) => transformRing(ring, affine)))
}

/** The region with fewer points, for keeping. Rings that shrink to nothing go. */
export function simplifyRegions(region: Region, tolerance = 0.2): Region {
  return region
    .map((polygon) => polygon.map((ring) => simplifyRing(ring, tolerance)).filter((ring) => ring.length >= 3))
    .filter((polygon) => polygon.length > 0)
}
