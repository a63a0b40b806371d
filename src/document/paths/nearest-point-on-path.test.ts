/*
 * Checks that segments are numbered across contours, that the closing edge counts, and that a lone
 * vertex yields null.
 */
import { expect, it } from 'vitest'
import { nearestPointOnPath } from './nearest-point-on-path.ts'

const corner = (x: number, y: number) => ({ p: { x, y }, in: { x: 0, y: 0 }, out: { x: 0, y: 0 } })

it('finds the segment over all contours, and the place on it', () => {
  const path = {
    closed: false,
    vertices: [corner(0, 0), corner(100, 0)],
    subpaths: [{ closed: true, vertices: [corner(0, 50), corner(100, 50), corner(50, 100)] }],
  }
  expect(nearestPointOnPath(path, { x: 30, y: 10 })).toMatchObject({ segment: 0, distance: expect.closeTo(10) })
  // The open line is segment 0, so the triangle's closing edge is 3. On its line y = x + 50, the
  // foot is (17.5, 67.5).
  expect(nearestPointOnPath(path, { x: 10, y: 75 })).toMatchObject({ segment: 3, point: { x: expect.closeTo(17.5) } })
  expect(nearestPointOnPath({ closed: false, vertices: [corner(0, 0)] }, { x: 0, y: 0 })).toBeNull()
})
