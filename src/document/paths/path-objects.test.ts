import { describe, expect, it } from 'vitest'
import type { Contour, PathValue } from '../records/value-types.ts'
import { cornerVertex, listContours } from './path-model.ts'
import { mergeIntoCompoundPath, polygonsToPaths, splitPathIntoObjects } from './path-objects.ts'
import { primitiveShapePath } from './primitive-shapes.ts'

const square = (x: number, y: number, side: number): Contour => ({
  closed: true,
  vertices: [
    cornerVertex(x, y),
    cornerVertex(x + side, y),
    cornerVertex(x + side, y + side),
    cornerVertex(x, y + side),
  ],
})
const compound = (main: Contour, ...subpaths: Contour[]): PathValue => ({ ...main, subpaths })
const circle = (x: number) => primitiveShapePath('ellipse', { x, y: 0 }, { x: 100, y: 100 })

describe('splitting a path', () => {
  it('keeps holes and islands with their outline, and puts lines last', () => {
    const line: Contour = { closed: false, vertices: [cornerVertex(0, 0), cornerVertex(500, 500)] }
    const path = compound(line, square(10, 10, 20), square(100, 0, 50), square(0, 0, 90), square(15, 15, 5))
    const objects = splitPathIntoObjects({ ...path, fillRule: 'evenodd' })
    expect(objects.map((object) => listContours(object).map(({ vertices }) => vertices[0]!.p.x))).toEqual([
      [0, 10, 15],
      [100],
      [0],
    ])
    expect(objects[0]?.fillRule).toBe('evenodd')
  })

  it('joins outlines that overlap, with the curves that they had', () => {
    const [joined, ...others] = splitPathIntoObjects(compound(circle(0), circle(60), circle(300)))
    expect(others).toHaveLength(1)
    expect(listContours(joined!)).toHaveLength(1)
  })

  it('parts what outlines that cross leave visible, also where one begins within another', () => {
    const band = [cornerVertex(-20, 30), cornerVertex(110, 30), cornerVertex(110, 60), cornerVertex(-20, 60)]
    const path = compound(square(0, 0, 90), { closed: true, vertices: band })
    expect(splitPathIntoObjects({ ...path, fillRule: 'evenodd' })).toHaveLength(4)
    expect(splitPathIntoObjects(path)).toHaveLength(1)
  })

  it.each([37, 60, 71.3, 88])('lets the curves of circles %f apart run to their crossings', (distance) => {
    const [{ vertices }] = splitPathIntoObjects(compound(circle(0), circle(distance))) as [PathValue]
    expect(vertices).toHaveLength(8)
    expect(vertices.filter(({ p }) => Math.abs(p.x - distance / 2) < 0.2)).toHaveLength(2)
    expect(vertices.every(({ out }) => Math.hypot(out.x, out.y) > 1)).toBe(true)
  })
})

it('makes paths of polygons without points on their sides', () => {
  const ring: [number, number][] = [
    [0, 0],
    [50, 0],
    [100, 0],
    [100, 100],
    [0, 100],
    [0, 0],
  ]
  const [path] = polygonsToPaths([[ring], [[[0, 0]]]], [], 0.1)
  expect(path).toEqual({ closed: true, vertices: square(0, 0, 100).vertices })
})

it('merges areas into one path, without lines', () => {
  const [a, b] = [square(0, 0, 10), square(20, 0, 10)]
  const line = { closed: false, vertices: [cornerVertex(0, 0), cornerVertex(5, 5)] }
  expect(mergeIntoCompoundPath([a, line, b])).toEqual({ ...a, subpaths: [b] })
  expect(mergeIntoCompoundPath([line, line])).toBeNull()
  expect(mergeIntoCompoundPath([line])).toBe(line)
})
