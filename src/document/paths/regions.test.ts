import { describe, expect, it } from 'vitest'
import type { Region } from '../records/geometry-types.ts'
import type { Contour, FillRule, PathValue, Vec2 } from '../records/value-types.ts'
import { cornerVertex } from './path-model.ts'
import { primitiveShapePath } from './primitive-shapes.ts'
import {
  clipRegionByRegion,
  fillRegions,
  rectRegion,
  regionArea,
  regionBounds,
  simplifyRegions,
  subtractRegions,
  transformRegions,
  unionRegions,
  unionRings,
} from './regions.ts'
import { pointInRing, ringInteriorPoint } from './rings.ts'
import { DEFAULT_STROKE_EXTRAS } from './stroke-geometry.ts'
import { simplifyStrokePiece, strokeOutlinePieces, strokeRegions } from './stroke-outlines.ts'

const polygon = (...points: [number, number][]): Contour => ({
  closed: true,
  vertices: points.map(([x, y]) => cornerVertex(x, y)),
})
const square = (x: number, y: number, size: number) =>
  polygon([x, y], [x + size, y], [x + size, y + size], [x, y + size])
const reversed = (contour: Contour): Contour => ({ ...contour, vertices: contour.vertices.toReversed() })
const rect = (x: number, y: number, size: number) => rectRegion({ x, y }, { x: x + size, y: y + size })
const covers = (region: Region, point: Vec2) =>
  region.some(
    ([boundary, ...holes]) => pointInRing(point, boundary!) && !holes.some((hole) => pointInRing(point, hole)),
  )

describe('fill regions', () => {
  const areaOf = (fillRule: FillRule, first: Contour, ...others: Contour[]) =>
    regionArea(fillRegions({ ...first, subpaths: others, fillRule }))

  it.each([
    ['a hole by even-odd', 'evenodd', square(0, 0, 100), square(20, 20, 50), 7500],
    ['no hole between equal directions', 'nonzero', square(0, 0, 100), square(20, 20, 50), 10000],
    ['a hole between opposite directions', 'nonzero', square(0, 0, 100), reversed(square(20, 20, 50)), 7500],
    ['an empty overlap by even-odd', 'evenodd', square(0, 0, 100), square(50, 50, 100), 15000],
    ['a filled overlap by winding', 'nonzero', square(0, 0, 100), square(50, 50, 100), 17500],
    ['an empty overlap of opposite directions', 'nonzero', square(0, 0, 100), reversed(square(50, 50, 100)), 15000],
  ] as const)('%s', (_, fillRule, first, second, area) => {
    expect(areaOf(fillRule, first, second)).toBeCloseTo(area, 3)
    expect(areaOf(fillRule, second, first)).toBeCloseTo(area, 3)
  })

  it('fill an eight on both sides, and a single contour whatever its direction', () => {
    expect(areaOf('nonzero', polygon([0, 0], [100, 100], [100, 0], [0, 100]))).toBeCloseTo(5000, 3)
    expect(areaOf('nonzero', reversed(square(0, 0, 10)))).toBeCloseTo(100, 6)
  })

  it('combine, clip and move', () => {
    const a = rect(0, 0, 10)
    const b = rect(5, 5, 10)
    expect(regionArea(unionRegions(a, b))).toBeCloseTo(175, 6)
    expect(regionArea(subtractRegions(a, b))).toBeCloseTo(75, 6)
    expect(regionArea(clipRegionByRegion(a, b))).toBeCloseTo(25, 6)
    expect(clipRegionByRegion(a, rect(50, 50, 10))).toEqual([])
    expect(regionBounds(transformRegions(a, [0, 2, -1, 0, 3, 4]))).toEqual({
      min: { x: -7, y: 4 },
      max: { x: 3, y: 24 },
    })
    expect(regionBounds(rect(0, 0, 0))).toBeNull()
    expect(unionRegions(a, [])).toBe(a)
  })

  it('keep everything when a coordinate makes the polygons unusable', () => {
    const broken: Region = [
      [
        [
          [0, 0],
          [NaN, 0],
          [5, 5],
        ],
      ],
    ]
    expect(unionRegions(rect(0, 0, 10), broken)).toHaveLength(2)
    expect(subtractRegions(rect(0, 0, 10), broken)).toEqual(rect(0, 0, 10))
    expect(
      unionRings([
        [
          [0, 0],
          [Infinity, 0],
          [5, 5],
        ],
      ]),
    ).toHaveLength(1)
  })

  it('lose points but no area when simplified', () => {
    const region = fillRegions(primitiveShapePath('ellipse', { x: 0, y: 0 }, { x: 20, y: 20 }))
    const simple = simplifyRegions(region)
    expect(simple[0]![0]!.length).toBeLessThan(region[0]![0]!.length)
    expect(regionArea(simple) / regionArea(region)).toBeGreaterThan(0.95)
  })

  it('find a point inside a ring without a usable middle', () => {
    const ring: [number, number][] = [
      [0, 0],
      [10, 0],
      [10, 10],
      [9, 10],
      [9, 1],
      [1, 1],
      [1, 10],
      [0, 10],
    ]
    for (const each of [ring, ring.toReversed()]) expect(pointInRing(ringInteriorPoint(each)!, each)).toBe(true)
    expect(
      ringInteriorPoint([
        [0, 0],
        [5, 5],
        [9, 9],
      ]),
    ).toBeNull()
  })
})

describe('stroke regions', () => {
  const line: PathValue = { closed: false, vertices: [cornerVertex(0, 0), cornerVertex(100, 0)] }
  /** A regular 12-gon, as round ends are drawn. */
  const dotArea = (radius: number) => 3 * radius * radius

  it('follow the cap', () => {
    expect(regionArea(strokeRegions(line, 10, 'butt'))).toBeCloseTo(1000, 3)
    expect(regionArea(strokeRegions(line, 10, 'square'))).toBeCloseTo(1100, 3)
    expect(regionArea(strokeRegions(line, 10, 'round'))).toBeCloseTo(1000 + dotArea(5), 1)
  })

  it('draw a dot for a single point with round caps only, and nothing for hairlines', () => {
    const point: PathValue = { closed: false, vertices: [cornerVertex(5, 5)] }
    expect(regionArea(strokeRegions(point, 10, 'round'))).toBeCloseTo(dotArea(5), 2)
    expect(strokeRegions(point, 10, 'square')).toEqual([])
    expect(strokeRegions(line, 0.5)).toEqual([])
  })

  it('leave a hole in closed contours until the stroke fills it', () => {
    const miter = (width: number) => regionArea(strokeRegions(square(0, 0, 100), width, 'butt', 'miter'))
    expect(miter(10)).toBeCloseTo(110 ** 2 - 90 ** 2, 2)
    expect(miter(120)).toBeCloseTo(220 ** 2, 2)
  })

  it('keep both loops of an eight open', () => {
    const eight = polygon([0, 0], [200, 200], [200, 0], [0, 200])
    const region = strokeRegions(eight, 10)
    expect(covers(region, { x: 20, y: 100 })).toBe(false)
    expect(covers(region, { x: 180, y: 100 })).toBe(false)
    for (const point of [
      { x: 2, y: 100 },
      { x: 198, y: 100 },
      { x: 50, y: 50 },
      { x: 100, y: 101 },
    ]) {
      expect(covers(region, point)).toBe(true)
    }
  })

  it('fill where a line crosses itself', () => {
    const cross: PathValue = { ...polygon([0, 0], [100, 100], [100, 0], [0, 100]), closed: false }
    expect(covers(strokeRegions(cross, 10), { x: 50, y: 50 })).toBe(true)
  })

  it('are trimmed, also round the first point, and tapered', () => {
    const extras = { ...DEFAULT_STROKE_EXTRAS, trimStart: 25, trimEnd: 75 }
    expect(regionBounds(strokeRegions(line, 10, 'butt', 'miter', extras))).toEqual({
      min: { x: 25, y: -5 },
      max: { x: 75, y: 5 },
    })
    const wrapped = strokeRegions(square(0, 0, 100), 10, 'butt', 'miter', { ...extras, trimOffset: 180 })
    expect(covers(wrapped, { x: 0, y: 0 })).toBe(true)
    expect(covers(wrapped, { x: 100, y: 100 })).toBe(false)
    const tapered = { ...DEFAULT_STROKE_EXTRAS, taperStart: 50, taperEnd: 50 }
    expect(regionArea(strokeRegions(line, 10, 'butt', 'miter', tapered))).toBeCloseTo(500, 0)
    const ring = strokeRegions(square(0, 0, 100), 10, 'butt', 'miter', { ...tapered, taperEnd: 0 })
    expect(covers(ring, { x: 0, y: 2 })).toBe(true)
  })

  it('give pieces that lose their straight points', () => {
    const [piece] = strokeOutlinePieces(square(0, 0, 100), 10, 'butt', 'miter')
    expect(piece!.outer.length).toBe(48)
    expect(simplifyStrokePiece(piece!).outer).toHaveLength(4)
  })
})
