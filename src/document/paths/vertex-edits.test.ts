import { describe, expect, it } from 'vitest'
import type { PathValue, PathVertex, Vec2 } from '../records/value-types.ts'
import { contourCubics, cubicPoint } from './bezier.ts'
import { cornerVertex, countPathVertices, listContours, vertexAtIndex } from './path-model.ts'
import { applyVertexMode, deletePathVertex, insertVertexOnSegment, nextVertexMode } from './vertex-edits.ts'

const at = (x: number, y: number, handle?: Vec2): PathVertex =>
  handle ? { p: { x, y }, in: { x: -handle.x, y: -handle.y }, out: handle } : cornerVertex(x, y)
const open = (...vertices: PathVertex[]): PathValue => ({ closed: false, vertices })
const triangle: PathValue = { closed: true, vertices: [cornerVertex(0, 0), cornerVertex(9, 0), cornerVertex(0, 9)] }

describe('deleting a vertex', () => {
  it('takes a contour that has too few along, but never the whole path', () => {
    expect(deletePathVertex(triangle, 1)).toBeNull()
    expect(deletePathVertex(triangle, 3)).toBeNull()
    const two: PathValue = { ...triangle, subpaths: [{ closed: true, vertices: triangle.vertices }] }
    expect(deletePathVertex(two, 4)).toEqual(triangle)
  })

  it('lets the neighbours reach over the gap, and ends without a handle into nothing', () => {
    const handle = { x: 10, y: 0 }
    const line = open(at(0, 0, handle), at(50, 0, handle), at(100, 0, handle))
    expect(deletePathVertex(line, 1)?.vertices.map((vertex) => [vertex.in.x, vertex.out.x])).toEqual([
      [-10, 20],
      [-20, 10],
    ])
    const spike = open(at(0, 0, handle), at(0, 80), at(0, 0, handle))
    expect(deletePathVertex(spike, 1)?.vertices[0]?.out).toEqual(handle)
    expect(deletePathVertex(line, 0)?.vertices).toMatchObject([{ in: { x: 0, y: 0 }, out: handle }, {}])
    expect(deletePathVertex(line, 2)?.vertices[1]?.out).toEqual({ x: 0, y: 0 })
  })
})

it('inserts a vertex into any segment without changing the curve', () => {
  const round = { closed: true, vertices: [at(0, 0, { x: 0, y: -40 }), at(100, 0, { x: 0, y: 60 })] }
  const path: PathValue = { ...triangle, subpaths: [round] }
  const edited = insertVertexOnSegment(path, 4, 0.25)!
  expect(countPathVertices(edited)).toBe(6)
  const before = contourCubics(round)[1]!
  const [first, second] = contourCubics(listContours(edited)[1]!).slice(1)
  for (const t of [0, 0.3, 1]) {
    const pairs = [
      [cubicPoint(first!, t), cubicPoint(before, t / 4)],
      [cubicPoint(second!, t), cubicPoint(before, 0.25 + t * 0.75)],
    ] as const
    for (const [now, then] of pairs) expect(Math.hypot(now.x - then.x, now.y - then.y)).toBeLessThan(1e-9)
  }
  expect(insertVertexOnSegment(path, 5, 0.5)).toBeNull()
})

it('converts a vertex from both handles to none, from none to smooth ones, and completes one', () => {
  const path = open(at(0, 0), at(60, 60), at(120, 0))
  const convert = (value: PathValue, index: number) =>
    applyVertexMode(value, index, nextVertexMode(vertexAtIndex(value, index)!), 40)
  const smooth = convert(path, 1)
  expect(smooth.vertices[1]).toMatchObject({ in: { x: -20 }, out: { x: 20 } })
  expect(convert(smooth, 1)).toEqual(path)
  expect(convert(path, 0).vertices[0]!.out).toEqual({ x: 20, y: 20 })
  const half = open(at(0, 0), { ...at(60, 60), in: { x: -7, y: 3 } })
  expect(convert(half, 1).vertices[1]!.out).toEqual({ x: 7, y: -3 })
  expect(convert(open(at(5, 5)), 0).vertices[0]!.out).toEqual({ x: 40, y: 0 })
})
