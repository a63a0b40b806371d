import { expect, it } from 'vitest'
import { contourArea } from '../../../document/paths/hole-contours.ts'
import { listContours } from '../../../document/paths/path-model.ts'
import { primitiveShapePath } from '../../../document/paths/primitive-shapes.ts'
import type { PathValue } from '../../../document/records/value-types.ts'
import { combinePaths } from './combine-paths.ts'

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
