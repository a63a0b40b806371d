import { expect, it } from 'vitest'
import { mapPathAffine2D } from '../../../document/layers/shape-outlines.ts'
import { contourArea } from '../../../document/paths/hole-contours.ts'
import { cornerVertex, listContours } from '../../../document/paths/path-model.ts'
import { primitiveShapePath } from '../../../document/paths/primitive-shapes.ts'
import type { PathValue, PathVertex } from '../../../document/records/value-types.ts'
import { type BooleanOperation, combinePaths } from './combine-paths.ts'

const circle = (x: number, y: number) => primitiveShapePath('ellipse', { x, y }, { x: 100, y: 100 })
const areasOf = (paths: PathValue[]) => paths.flatMap(listContours).map((contour) => Math.abs(contourArea(contour)))

it('keeps areas that two curves enclose', () => {
  // Between the vertices of both circles.
  expect(areasOf(combinePaths('intersect', [circle(0, 0), circle(60, 60)]))).toEqual([expect.closeTo(543, -1)])
  const leaf: PathValue = {
    closed: true,
    vertices: [
      { p: { x: 200, y: 0 }, in: { x: 0, y: 20 }, out: { x: 0, y: -20 } },
      { p: { x: 250, y: 0 }, in: { x: 0, y: -20 }, out: { x: 0, y: 20 } },
    ],
  }
  expect(areasOf(combinePaths('union', [circle(0, 0), leaf]))).toHaveLength(2)
})

const isSmooth = ({ in: before, out: after }: PathVertex) => Math.hypot(before.x, before.y, after.x, after.y) > 1
const turned = ({ closed, vertices }: PathValue): PathValue => ({
  closed,
  vertices: vertices.toReversed().map((vertex) => ({ p: vertex.p, in: vertex.out, out: vertex.in })),
})
const sized = (kind: 'ellipse' | 'rectangle', x: number, side: number) =>
  primitiveShapePath(kind, { x, y: 0 }, { x: side, y: side })
const [topLeft, topRight, bottomRight, bottomLeft] = sized('rectangle', 0, 200).vertices as PathVertex[]
const doubled = { closed: true, vertices: [bottomRight!, bottomRight!, bottomLeft!, topLeft!, topRight!] }

it.each<[string, BooleanOperation, PathValue[], number[]]>([
  ['a circle out of a circle', 'subtract', [sized('ellipse', 3.3, 51), sized('ellipse', 0, 200)], [4, 4]],
  ['a circle out of a square', 'subtract', [sized('ellipse', 3.3, 51), sized('rectangle', 0, 200)], [0, 4]],
  ['a bite out of a circle', 'subtract', [circle(60, 0), circle(0, 0)], [6]],
  ['circles drawn against the clock', 'union', [turned(circle(60, 0)), turned(circle(0, 0))], [8]],
  ['a square that begins with a doubled corner', 'subtract', [sized('rectangle', 200, 200), doubled], [0]],
  ['circles drawn either way', 'exclude', [turned(circle(60, 0)), circle(0, 0)], [6, 6]],
])('keeps the curves of %s', (_, operation, paths, smooth) => {
  const contours = combinePaths(operation, paths).flatMap(listContours)
  expect(contours.map(({ vertices }) => vertices.filter(isSmooth).length)).toEqual(smooth)
  expect(contours.map(({ vertices }) => vertices.length)).toEqual(smooth.map((count) => count || 4))
})

it('does not bring back a corner that was cut off', () => {
  const frame = primitiveShapePath('rectangle', { x: 960, y: 540 }, { x: 1920, y: 1080 })
  const corner = (x: number, y: number) => ({ p: { x, y }, in: { x: 0, y: 0 }, out: { x: 0, y: 0 } })
  const mask = { closed: true, vertices: [corner(300, 200), corner(1500, 300), corner(900, 1100)] }
  const [path] = combinePaths('intersect', [frame, mask])
  expect(Math.max(...path!.vertices.map(({ p }) => p.y))).toBeCloseTo(1080, 1)
})

it('fills a ring by a disc whose points lie elsewhere on the curve that they share, without slivers between them', () => {
  const side = Math.SQRT1_2
  const disc = sized('ellipse', 0, 200)
  const ring = combinePaths('subtract', [disc, sized('ellipse', 0, 400)])
  const filled = combinePaths('union', [...ring, mapPathAffine2D(disc, [side, side, -side, side, 0, 0])])
  expect(filled.flatMap(listContours).map(({ vertices }) => vertices.length)).toEqual([4])
})

it('leaves only the fine tip of a shape whose rest is cut off', () => {
  const polygon = (...points: [number, number][]): PathValue => ({
    closed: true,
    vertices: points.map(([x, y]) => cornerVertex(x, y)),
  })
  const quill = polygon([0, -0.1], [5, -0.2], [900, -60], [900, 60], [7, 0.2], [0, 0.1])
  const rest = polygon([-797, -800], [3, 0], [803, 800], [2000, 800], [2000, -800])
  const [tip] = combinePaths('subtract', [rest, quill])
  expect(Math.max(...tip!.vertices.map(({ p }) => p.x))).toBeCloseTo(3, 0)
})

const turnedPolygon = (degrees: number, points: readonly (readonly [number, number])[]): PathValue => {
  const [sin, cos] = [Math.sin((degrees * Math.PI) / 180), Math.cos((degrees * Math.PI) / 180)]
  const vertices = points.map(([x, y]) => cornerVertex(200 + x * cos - y * sin, 150 + x * sin + y * cos))
  return { closed: true, vertices }
}

it('takes pieces that touch, at any angle, together and apart without slivers, gaps or corners on straight sides', () => {
  const corners = (paths: PathValue[]) => paths.flatMap(listContours).map(({ vertices }) => vertices.length)
  const found = Array.from({ length: 30 }, (_, index) => {
    // As well as they can be put side by side by hand.
    let pieces = index
    const beside = () => 0.005 * Math.sin(99 * pieces++)
    const piece = (...points: [number, number][]) => {
      const way = [beside(), beside()] as const
      return turnedPolygon(
        3.1 * index,
        points.map(([x, y]) => [x + way[0], y + way[1]] as const),
      )
    }
    const square = piece([0, 0], [140, 0], [140, 140], [0, 140])
    const triangles = [
      piece([0, 0], [60, 0], [0, 80]),
      piece([60, 0], [140, 0], [140, 60]),
      piece([140, 60], [140, 140], [80, 140]),
      piece([80, 140], [0, 140], [0, 80]),
    ]
    const inner = combinePaths('subtract', [...triangles, square])
    const angle = [piece([0, 0], [50, 0], [50, 100], [0, 100]), piece([50, 50], [100, 50], [100, 100], [50, 100])]
    return [inner, combinePaths('union', [...inner, ...triangles]), combinePaths('union', angle)].map(corners)
  })
  expect(found).toEqual(found.map(() => [[4], [4], [6]]))
})
