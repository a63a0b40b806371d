import { expect, it } from 'vitest'
import type { CameraTrack, Triple } from '../../document/records/tracking-types.ts'
import { fitOriginPlane, localAxesAtPoint } from './origin-plane.ts'
import { projectSolvedPoints } from './solve-projection.ts'

/** The second camera has turned a quarter to the right. */
function solveOf(...positions: Triple[]): CameraTrack {
  const frames = [0, -Math.PI / 2].map((turn) => ({
    rot: [0, turn, 0] as Triple,
    center: [0, 0, 0] as Triple,
    focal: 100,
    solved: true,
  }))
  const points = positions.map((pos, id) => ({ id, pos, error: 0, first: 0, last: 1 }))
  return {
    startFrame: 10,
    fps: 25,
    size: [200, 100],
    method: 'auto',
    methodUsed: 'typical',
    averageError: 0,
    frames,
    points,
  }
}

const near = (values: number[]) => values.map((value) => expect.closeTo(value, 9))

it('lays the origin on a floor, with its normal away from the camera and x to the right', () => {
  const origin = fitOriginPlane(solveOf([-1, 1, 4], [1, 1, 4], [0, 1, 7], [9, 9, 9]), [2, 0, 1], 0)
  const axes = [near([1, 0, 0]), near([0, 0, -1]), near([0, 1, 0])]
  expect(origin).toEqual({ position: near([0, 1, 5]), axes, size: 2, frame: 0, pointIds: [0, 1, 2] })
})

it('finds no origin on a line or behind the camera, where a single point faces the camera', () => {
  const line = solveOf([0, 0, 1], [0, 1, 2], [0, 2, 3])
  expect(fitOriginPlane(line, [0, 1, 2], 0)).toBeNull()
  expect(fitOriginPlane(solveOf([-1, 1, -4], [1, 1, -4], [0, 1, -7]), [0, 1, 2], 0)).toBeNull()
  expect(localAxesAtPoint(line, line.points[0]!, 1)?.axes[2]).toEqual(near([1, 0, 0]))
})

it('projects only the points that are in the picture of a frame', () => {
  const solve = solveOf([1, 1, 4], [0, 0, -4], [5, 1, 0])
  expect(projectSolvedPoints(solve, 10)).toEqual([{ id: 0, x: 125, y: 75, z: 4 }])
  expect(projectSolvedPoints(solve, 11)).toMatchObject([{ id: 2, x: expect.closeTo(100), y: expect.closeTo(70) }])
  expect(projectSolvedPoints(solve, 12)).toEqual([])
})
