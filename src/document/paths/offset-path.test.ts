import { describe, expect, it } from 'vitest'
import type { Contour, PathValue, PathVertex, Vec2 } from '../records/value-types.ts'
import { contourArea } from './hole-contours.ts'
import { offsetPath } from './offset-path.ts'
import { exactPathBounds } from './path-bounds.ts'
import { cornerVertex, countPathVertices, listContours } from './path-model.ts'
import { primitiveShapePath } from './primitive-shapes.ts'
import { fillRegions, regionArea } from './regions.ts'

const polygon = (...points: [number, number][]): PathValue => ({
  closed: true,
  vertices: points.map(([x, y]) => cornerVertex(x, y)),
})
const reversed = <Shape extends Contour>(contour: Shape): Shape => ({
  ...contour,
  vertices: contour.vertices.toReversed().map((v): PathVertex => ({ p: v.p, in: v.out, out: v.in })),
})
const circle = (x: number, y: number, radius: number) =>
  primitiveShapePath('ellipse', { x, y }, { x: 2 * radius, y: 2 * radius })
const square = primitiveShapePath('rectangle', { x: 0, y: 0 }, { x: 100, y: 100 })
const areaOf = (path: PathValue) => regionArea(fillRegions(path))
const boxOf = (path: PathValue) => {
  const { minX, minY, maxX, maxY } = exactPathBounds(path)!
  return [minX, minY, maxX, maxY].map((value) => Math.round(value * 10) / 10)
}

describe('offset path', () => {
  it('grows and shrinks a square with mitred or bevelled corners, whichever way it runs', () => {
    for (const path of [square, reversed(square)]) {
      const grown = offsetPath(path, 10)
      expect(grown.vertices).toHaveLength(4)
      expect(boxOf(grown)).toEqual([-60, -60, 60, 60])
      expect(areaOf(grown)).toBeCloseTo(14400, 3)
      expect(areaOf(offsetPath(path, -10))).toBeCloseTo(6400, 3)
      expect(areaOf(offsetPath(path, 10, 1))).toBeCloseTo(14400 - 200, 3)
      expect(offsetPath(path, -51).vertices).toEqual([])
    }
  })

  it('keeps circles round, also those drawn with two vertices, until they vanish', () => {
    const handle = 100 * (4 / 3)
    const twoVertices: PathValue = {
      closed: true,
      vertices: [
        { p: { x: -100, y: 0 }, in: { x: 0, y: handle }, out: { x: 0, y: -handle } },
        { p: { x: 100, y: 0 }, in: { x: 0, y: -handle }, out: { x: 0, y: handle } },
      ],
    }
    for (const path of [circle(0, 0, 100), twoVertices, reversed(twoVertices)]) {
      for (const amount of [0.5, 20, -60]) {
        const moved = offsetPath(path, amount)
        const wanted = 100 + amount
        expect(boxOf(moved)).toEqual([-wanted, -wanted, wanted, wanted])
        expect(areaOf(moved) / (Math.PI * wanted ** 2)).toBeGreaterThan(0.96)
      }
      expect(countPathVertices(offsetPath(path, -110))).toBe(0)
    }
  })

  it('lines up copies from the first to the last', () => {
    const widths = (path: PathValue) => listContours(path).map((c) => Math.sqrt(Math.abs(contourArea(c))))
    const expectWidths = (path: PathValue, wanted: number[]) => {
      for (const [i, width] of widths(path).entries()) expect(width).toBeCloseTo(wanted[i]!, 3)
    }
    expectWidths(offsetPath(square, 10, 4, 3), [120, 140, 160])
    expectWidths(offsetPath(square, 10, 4, 3, -1), [100, 120, 140])
    expect(offsetPath(square, 10, 4, 3, -1).vertices).toBe(square.vertices)
  })

  it('merges overlapping contours into one smooth outline, or leaves them apart', () => {
    const two: PathValue = { ...circle(0, 0, 50), subpaths: [circle(70, 0, 50)] }
    const merged = offsetPath(two, 10)
    expect(listContours(merged)).toHaveLength(1)
    expect(boxOf(merged)).toEqual([-60, -60, 130, 60])
    expect(merged.vertices.length).toBeLessThan(20)
    // Two discs of radius 60, 70 apart, without their common lens.
    const lens = 2 * 3600 * Math.acos(70 / 120) - 35 * Math.sqrt(4 * 3600 - 4900)
    expect(areaOf(merged) / (2 * Math.PI * 3600 - lens)).toBeCloseTo(1, 2)
    expect(listContours(offsetPath(two, 10, 4, 1, 0, false))).toHaveLength(2)
    expect(listContours(offsetPath({ ...circle(0, 0, 50), subpaths: [circle(110, 0, 50)] }, 10))).toHaveLength(1)
  })

  it('shrinks holes when the shape grows', () => {
    for (const hole of [circle(0, 0, 30), reversed(circle(0, 0, 30))]) {
      const ring: PathValue = { ...circle(0, 0, 80), subpaths: [hole], fillRule: 'evenodd' }
      for (const union of [true, false]) {
        const grown = offsetPath(ring, 10, 4, 1, 0, union)
        expect(areaOf(grown) / (Math.PI * (90 ** 2 - 20 ** 2))).toBeCloseTo(1, 2)
      }
      expect(listContours(offsetPath(ring, 31))).toHaveLength(1)
    }
  })

  it('moves open lines to one side and drops the loops that arise', () => {
    const line: PathValue = { closed: false, vertices: [cornerVertex(0, 0), cornerVertex(100, 0)] }
    expect(boxOf(offsetPath(line, 10))).toEqual([0, 10, 100, 10])
    expect(boxOf(offsetPath(line, -10))).toEqual([0, -10, 100, -10])
    // A notch narrower than the distance closes.
    const notch = [
      [0, 0],
      [50, 0],
      [50, -100],
      [60, -100],
      [60, 0],
      [110, 0],
    ] as const
    const path: PathValue = { closed: false, vertices: notch.map(([x, y]) => cornerVertex(x, y)) }
    expect(boxOf(offsetPath(path, 10))).toEqual([0, 10, 110, 10])
  })

  it('splits a dumbbell at its neck', () => {
    const dumbbell = polygon(
      [0, 0],
      [100, 0],
      [100, 45],
      [200, 45],
      [200, 0],
      [300, 0],
      [300, 100],
      [200, 100],
      [200, 55],
      [100, 55],
      [100, 100],
      [0, 100],
    )
    for (const path of [dumbbell, reversed(dumbbell)]) {
      const shrunk = offsetPath(path, -10)
      expect(listContours(shrunk)).toHaveLength(2)
      expect(areaOf(shrunk)).toBeCloseTo(2 * 6400, 1)
      const grown = offsetPath(path, 50)
      expect(listContours(grown)).toHaveLength(1)
      expect(areaOf(grown)).toBeCloseTo(400 * 200, 1)
    }
  })

  it('closes the gap of a letter C into a hole', () => {
    const c = polygon(
      [0, 0],
      [100, 0],
      [100, 45],
      [80, 45],
      [80, 20],
      [20, 20],
      [20, 80],
      [80, 80],
      [80, 55],
      [100, 55],
      [100, 100],
      [0, 100],
    )
    for (const path of [c, reversed(c)]) {
      const grown = offsetPath(path, 8)
      expect(listContours(grown)).toHaveLength(2)
      expect(areaOf(grown)).toBeCloseTo(116 ** 2 - 44 ** 2, 1)
    }
  })

  it('keeps both halves of a figure of eight curved', () => {
    const vertex = (x: number, y: number, dx: number, dy: number): PathVertex => ({
      p: { x, y },
      in: { x: -dx, y: -dy },
      out: { x: dx, y: dy },
    })
    const vertices = [vertex(0, 0, 60, 60), vertex(150, 0, 0, -60), vertex(0, 0.001, -60, 60), vertex(-150, 0, 0, -60)]
    const halves = listContours(offsetPath({ closed: true, vertices }, 12))
    const corners = halves.map((half) =>
      half.vertices.filter((v) => Math.hypot(v.in.x, v.in.y, v.out.x, v.out.y) < 0.1),
    )
    // Only where the halves meet.
    expect(corners.map(({ length }) => length <= 1)).toEqual([true, true])
  })

  it('stays at the wanted distance from a curved shape', () => {
    const vertex = (p: Vec2, out: Vec2): PathVertex => ({ p, in: { x: -out.x, y: -out.y }, out })
    const bean: PathValue = {
      closed: true,
      vertices: [
        vertex({ x: 0, y: -100 }, { x: 80, y: 0 }),
        vertex({ x: 120, y: 0 }, { x: 0, y: 60 }),
        vertex({ x: 60, y: 40 }, { x: -40, y: -30 }),
        vertex({ x: -60, y: 60 }, { x: -40, y: 10 }),
      ],
    }
    const samples = (path: PathValue) => fillRegions(path).flatMap(([ring]) => ring!)
    const source = samples(bean)
    for (const amount of [-15, 5, 40, 120]) {
      const distances = samples(offsetPath(bean, amount, 100)).map(([x, y]) =>
        Math.min(
          ...source.map(([ax, ay], i) => {
            const [bx, by] = source[(i + 1) % source.length]!
            const length = Math.max(1e-9, (bx - ax) ** 2 + (by - ay) ** 2)
            const t = Math.min(1, Math.max(0, ((x - ax) * (bx - ax) + (y - ay) * (by - ay)) / length))
            return Math.hypot(x - ax - (bx - ax) * t, y - ay - (by - ay) * t)
          }),
        ),
      )
      expect(Math.min(...distances)).toBeGreaterThan(Math.abs(amount) - 1.5)
      expect(Math.max(...distances)).toBeLessThan(Math.abs(amount) + 1.5)
    }
  })
})
