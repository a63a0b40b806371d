import {
  Clipper64,
  ClipperOffset,
  ClipType,
  EndType,
  FillRule as ClipperFillRule,
  JoinType,
  PolyTree64,
  type Path64,
  type Paths64,
  type PolyPath64,
} from 'clipper2-ts'
import type { Region, RegionPolygon, RegionRing } from '../records/geometry-types.ts'
import type { FillRule, Vec2 } from '../records/value-types.ts'
import { ringSignedArea } from './rings.ts'

// Everything that combines or offsets polygons goes through here. The library works on whole numbers.
// Regions come back with simple rings that don't cross. Every operation throws on coordinates that no number grid holds.

const UNITS_PER_PIXEL = 1000
const LARGEST_UNIT = Number.MAX_SAFE_INTEGER / 4

function toUnit(value: number): number {
  const unit = Math.round(value)
  if (Math.abs(unit) <= LARGEST_UNIT) return unit
  throw new RangeError(`A polygon has the coordinate ${value / UNITS_PER_PIXEL}`)
}

function toPath(ring: Readonly<RegionRing>): Path64 {
  return ring.map(([x, y]) => ({ x: toUnit(x * UNITS_PER_PIXEL), y: toUnit(y * UNITS_PER_PIXEL) }))
}

function toRing(path: Path64 | null): RegionRing {
  return (path ?? []).map(({ x, y }) => [x / UNITS_PER_PIXEL, y / UNITS_PER_PIXEL])
}

/** Boundaries one way round and holes the other, so that they cancel where they overlap. */
function regionPaths(region: Region): Paths64 {
  return region.flatMap((polygon) =>
    polygon.map((ring, index) => {
      const path = toPath(ring)
      return ringSignedArea(ring) > 0 === (index === 0) ? path : path.reverse()
    }),
  )
}

function collectPolygons(parent: PolyPath64, region: Region): void {
  for (let i = 0; i < parent.count; i++) {
    const boundary = parent.child(i)
    const polygon: RegionPolygon = [toRing(boundary.poly)]
    for (let k = 0; k < boundary.count; k++) {
      const hole = boundary.child(k)
      polygon.push(toRing(hole.poly))
      collectPolygons(hole, region)
    }
    region.push(polygon)
  }
}

function combine(operation: ClipType, subject: Paths64, clip: Paths64, rule = ClipperFillRule.NonZero): Region {
  const clipper = new Clipper64()
  clipper.addSubject(subject)
  if (clip.length > 0) clipper.addClip(clip)
  const tree = new PolyTree64()
  if (!clipper.execute(operation, rule, tree)) throw new Error('Polygons could not be combined')
  const region: Region = []
  collectPolygons(tree, region)
  return region
}

/** What the rings fill together, their directions and overlaps counted as when a path is painted. */
export function fillRings(rings: readonly RegionRing[], fillRule: FillRule): Region {
  const rule = fillRule === 'evenodd' ? ClipperFillRule.EvenOdd : ClipperFillRule.NonZero
  return combine(ClipType.Union, rings.map(toPath), [], rule)
}

/** Combines pairs, then pairs of those, so that no region is gone through once for each other one. */
function combineAll(operation: ClipType, regions: readonly Region[]): Region {
  let left = regions
  if (left.length === 1) return combine(ClipType.Union, regionPaths(left[0]!), [])
  while (left.length > 1) {
    const combined: Region[] = []
    for (let i = 0; i < left.length; i += 2) {
      const second = left[i + 1]
      combined.push(second ? combine(operation, regionPaths(left[i]!), regionPaths(second)) : left[i]!)
    }
    left = combined
  }
  return left[0] ?? []
}

export function unitePolygons(regions: readonly Region[]): Region {
  return combineAll(ClipType.Union, regions)
}

export function intersectPolygons(regions: readonly Region[]): Region {
  return combineAll(ClipType.Intersection, regions)
}

/** What an odd number of the regions cover. */
export function excludePolygons(regions: readonly Region[]): Region {
  return combineAll(ClipType.Xor, regions)
}

export function subtractPolygons(region: Region, others: readonly Region[]): Region {
  const clip = others.length > 1 ? unitePolygons(others) : (others[0] ?? [])
  return combine(ClipType.Difference, regionPaths(region), regionPaths(clip))
}

/** An area grown by a distance with round corners, or shrunk by a negative one. Curves keep to the tolerance. */
export function growRegion(region: Region, distance: number, tolerance: number): Region {
  const offset = new ClipperOffset(2, tolerance * UNITS_PER_PIXEL)
  offset.addPaths(regionPaths(region), JoinType.Round, EndType.Polygon)
  const tree = new PolyTree64()
  offset.execute(distance * UNITS_PER_PIXEL, tree)
  const grown: Region = []
  collectPolygons(tree, grown)
  return grown
}

/** The whole numbers that the library works on: units per pixel from this point. */
export interface NumberGrid {
  origin: Vec2
  scale: number
}

function toGrid(points: readonly Vec2[], { origin, scale }: NumberGrid): Path64 {
  return points.map(({ x, y }) => ({ x: toUnit((x - origin.x) * scale), y: toUnit((y - origin.y) * scale) }))
}

function fromGrid(path: Path64 | null, { origin, scale }: NumberGrid): Vec2[] {
  return (path ?? []).map(({ x, y }) => ({ x: x / scale + origin.x, y: y / scale + origin.y }))
}

/** Which parts of a polygon that crosses itself count: those it goes round one way, the other way, or either. */
export type WindingSide = 'positive' | 'negative' | 'either'

const WINDING_RULES: Readonly<Record<WindingSide, ClipperFillRule>> = {
  positive: ClipperFillRule.Positive,
  negative: ClipperFillRule.Negative,
  either: ClipperFillRule.NonZero,
}

/** A polygon that crosses itself as ones that don't, each boundary followed by its holes. */
export function resolveCrossings(polygon: readonly Vec2[], side: WindingSide, grid: NumberGrid): Vec2[][][] {
  const clipper = new Clipper64()
  clipper.addSubject([toGrid(polygon, grid)])
  const tree = new PolyTree64()
  if (!clipper.execute(ClipType.Union, WINDING_RULES[side], tree)) throw new Error('A polygon could not be resolved')
  const polygons: Vec2[][][] = []
  const collect = (parent: PolyPath64) => {
    for (let i = 0; i < parent.count; i++) {
      const boundary = parent.child(i)
      const rings = [fromGrid(boundary.poly, grid)]
      polygons.push(rings)
      for (let k = 0; k < boundary.count; k++) {
        rings.push(fromGrid(boundary.child(k).poly, grid))
        collect(boundary.child(k))
      }
    }
  }
  collect(tree)
  return polygons
}

interface PolygonOffset {
  distance: number
  miterLimit: number
  grid: NumberGrid
  /** How the polygons are united before they grow. */
  fillRule: FillRule
}

/**
 * Closed polygons grown by a distance, or shrunk by a negative one, with mitred corners. Boundaries come back with a
 * positive area, holes with a negative one.
 */
export function offsetPolygons(polygons: readonly (readonly Vec2[])[], options: PolygonOffset): Vec2[][] {
  const { distance, miterLimit, grid, fillRule } = options
  const united: Paths64 = []
  const clipper = new Clipper64()
  clipper.addSubject(polygons.map((polygon) => toGrid(polygon, grid)))
  const rule = fillRule === 'evenodd' ? ClipperFillRule.EvenOdd : ClipperFillRule.NonZero
  if (!clipper.execute(ClipType.Union, rule, united)) throw new Error('Polygons could not be combined')
  const offset = new ClipperOffset(miterLimit)
  // The library never mitres at such a limit but cuts corners farther out.
  offset.addPaths(united, miterLimit > 1 ? JoinType.Miter : JoinType.Bevel, EndType.Polygon)
  const grown: Paths64 = []
  offset.execute(distance * grid.scale, grown)
  return grown.map((path) => fromGrid(path, grid))
}
