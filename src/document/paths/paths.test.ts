import { describe, expect, it } from 'vitest'
import type { Contour, PathValue, Vec2 } from '../records/value-types.ts'
import { flattenPathContours, flattenPathToPolylines } from './flatten.ts'
import { effectiveStrokePosition, exactPathBounds, strokedPathBounds } from './path-bounds.ts'
import {
  cornerVertex,
  countPathVertices,
  listContours,
  locateVertex,
  mapPathVertices,
  pathsShareTopology,
  rebuildPath,
  segmentAtIndex,
  vertexAtIndex,
  vertexSlotAtIndex,
} from './path-model.ts'
import { primitiveShapePath } from './primitive-shapes.ts'

const contour = (closed: boolean, ...points: [number, number][]): Contour => ({
  closed,
  vertices: points.map(([x, y]) => cornerVertex(x, y)),
})

describe('path numbering', () => {
  // One lone vertex, a triangle and an open line.
  const path: PathValue = {
    ...contour(false, [0, 0]),
    subpaths: [contour(true, [1, 0], [2, 0], [2, 1]), contour(false, [5, 5], [6, 6])],
    fillRule: 'evenodd',
  }

  it('counts vertices and segments through all contours', () => {
    expect(countPathVertices(path)).toBe(6)
    expect([-1, 0, 1, 5, 6].map((index) => locateVertex(path, index))).toEqual([
      null,
      { contour: 0, local: 0 },
      { contour: 1, local: 0 },
      { contour: 2, local: 1 },
      null,
    ])
    expect(vertexAtIndex(path, 3)?.p).toEqual({ x: 2, y: 1 })
    expect(vertexAtIndex(path, 6)).toBeNull()
    expect([0, 2, 3, 4].map((index) => segmentAtIndex(path, index))).toEqual([
      { contour: 1, local: 0 },
      { contour: 1, local: 2 },
      { contour: 2, local: 0 },
      null,
    ])
  })

  it("hands out a contour's own vertex list for edits in place", () => {
    const slot = vertexSlotAtIndex(path, 2)
    expect(slot).toMatchObject({ i: 1, closed: true, count: 3 })
    expect(slot?.arr).toBe(path.subpaths?.[0]?.vertices)
  })

  it('drops empty contours but keeps the fill rule', () => {
    const [first, second, third] = listContours(path)
    const rebuilt = rebuildPath(path, [{ closed: true, vertices: [] }, third!, { ...first!, vertices: [] }, second!])
    expect(rebuilt).toEqual({ ...third, subpaths: [second], fillRule: 'evenodd' })
    expect(rebuildPath(path, [])).toEqual({ closed: false, vertices: [], fillRule: 'evenodd' })
  })

  it('tells which paths can be blended', () => {
    const moved = mapPathVertices(path, (vertex, index) => ({ ...vertex, p: { x: index, y: 0 } }))
    expect(moved.subpaths?.[1]?.vertices[1]?.p.x).toBe(5)
    expect(pathsShareTopology(path, moved)).toBe(true)
    const [main, triangle, line] = listContours(path)
    expect(pathsShareTopology(path, rebuildPath(path, [main!, triangle!, { ...line!, closed: true }]))).toBe(false)
    expect(pathsShareTopology(path, rebuildPath(path, [main!, triangle!]))).toBe(false)
    expect(pathsShareTopology(contour(true, [0, 0]), { ...contour(true, [9, 9]), subpaths: [] })).toBe(true)
  })
})

describe('primitive shapes', () => {
  it('draws an ellipse that spans its size and stays round', () => {
    const path = primitiveShapePath('ellipse', { x: 10, y: 20 }, { x: 200, y: 200 })
    expect(exactPathBounds(path)).toEqual({ minX: -90, minY: -80, maxX: 110, maxY: 120 })
    for (const { x, y } of flattenPathContours(path)[0]!.points) {
      expect(Math.abs(Math.hypot(x - 10, y - 20) - 100)).toBeLessThan(0.03)
    }
  })

  it('puts the first tip of polygons and stars at the top and goes on clockwise', () => {
    const size = { x: 300, y: 100 }
    const square = primitiveShapePath('polygon', { x: 0, y: 0 }, size, { points: 4, phaseDeg: 90 })
    const star = primitiveShapePath('star', { x: 0, y: 0 }, size, { points: 2, innerRatio: 0 })
    const points = square.vertices.map(({ p }) => [Math.round(p.x), Math.round(p.y)].map((value) => value + 0))
    expect(points).toEqual([
      [50, 0],
      [0, 50],
      [-50, 0],
      [0, -50],
    ])
    expect(star.vertices.map(({ p }) => Number(Math.hypot(p.x, p.y).toFixed(6)))).toEqual([50, 2.5, 50, 2.5, 50, 2.5])
    expect(star.vertices[1]!.p.x).toBeGreaterThan(0)
  })
})

describe('bounds', () => {
  const arch: PathValue = {
    closed: false,
    vertices: [
      { p: { x: 0, y: 0 }, in: { x: 0, y: 0 }, out: { x: -30, y: -40 } },
      { p: { x: 100, y: 0 }, in: { x: 30, y: -40 }, out: { x: 0, y: 0 } },
    ],
  }

  it('reach as far as the curve, not as its handles', () => {
    const bounds = exactPathBounds(arch)!
    const xs = flattenPathContours(arch, 20000)[0]!.points.map((point) => point.x)
    expect(bounds.minY).toBeCloseTo(-30, 9)
    expect(bounds.maxY).toBe(0)
    expect(bounds.minX).toBeCloseTo(Math.min(...xs), 5)
    expect(bounds.maxX).toBeCloseTo(Math.max(...xs), 5)
    expect(exactPathBounds({ closed: true, vertices: [] })).toBeNull()
  })

  it('grow by the visible side of the stroke and by mitred corners', () => {
    const square = contour(true, [0, 0], [100, 0], [100, 100], [0, 100])
    const growth = (...stroke: [string | undefined, string | undefined, 'inside' | 'center' | 'outside']) =>
      0 - strokedPathBounds(square, 10, ...stroke)!.minX
    expect(growth('round', undefined, 'center')).toBe(5)
    expect(growth('butt', undefined, 'center')).toBeCloseTo(5 * Math.SQRT2, 9)
    expect(growth('butt', 'round', 'outside')).toBe(10)
    expect(growth('round', 'miter', 'inside')).toBe(0)
    expect(effectiveStrokePosition({ ...square, subpaths: [contour(false, [0, 0], [9, 9])] }, 'inside')).toBe('center')
  })
})

describe('adaptive flattening', () => {
  const distanceFromCircle = (points: readonly Vec2[], radius: number) =>
    Math.max(
      ...points.map((point, i) => {
        const next = points[(i + 1) % points.length]!
        return radius - Math.hypot((point.x + next.x) / 2, (point.y + next.y) / 2)
      }),
    )

  it('stays within the tolerance of the size, with few points', () => {
    const circle = (size: number) =>
      flattenPathToPolylines(primitiveShapePath('ellipse', { x: 0, y: 0 }, { x: size, y: size }))[0]!.points
    expect(distanceFromCircle(circle(2000), 1000)).toBeLessThan(0.75)
    expect(distanceFromCircle(circle(20), 10)).toBeLessThan(0.05)
    expect(circle(2000).length).toBeLessThan(130)
  })

  it('keeps a loop that ends where it starts', () => {
    const loop: PathValue = {
      closed: false,
      vertices: [
        { p: { x: 0, y: 0 }, in: { x: 0, y: 0 }, out: { x: 100, y: 100 } },
        { p: { x: 0, y: 0 }, in: { x: -100, y: 100 }, out: { x: 0, y: 0 } },
      ],
    }
    const lowest = Math.max(...flattenPathToPolylines(loop)[0]!.points.map((point) => point.y))
    expect(lowest).toBeCloseTo(75, 1)
  })
})
