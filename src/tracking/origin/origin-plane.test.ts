import { expect, it } from 'vitest'
import type { CameraTrack, Triple } from '../../document/records/tracking-types.ts'
import { seededRandom } from '../../render/content/particles/seeded-random.ts'
import { vec3Distance, vec3Scale } from '../camera-solver/math/three-space.ts'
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

/** The second camera stands a unit to the right of the first, and looks the same way. */
function solveOfDolly(places: Triple[]): CameraTrack {
  const solve = solveOf(...places)
  const [first] = solve.frames
  const frames = [0, 1].map((x) => ({ ...first!, focal: 800, center: [x, 0, 0] as Triple }))
  return { ...solve, size: [800, 400], averageError: 0.2, frames }
}

it('learns from the points around three picked ones how a floor lies, but leaves a box on it alone', () => {
  const random = seededRandom(4)
  // Each as far off as features creep: some pixels of parallax.
  const onFloor = Array.from({ length: 100 }, (): Triple => [4 * random() - 2, 1, 4 + 4 * random()])
  const onBox = [0, 1, 2, 3].map((corner): Triple => [0.1 * (corner & 1), 0.7, 6 + 0.1 * (corner >> 1)])
  const creeping = [...onFloor, ...onBox].map((place, id) =>
    vec3Scale(place, 1 + (id < 100 ? 0.02 : 0) * (random() - 0.5)),
  )
  const moved = solveOfDolly(creeping)
  const nearest = creeping
    .map((place, id) => ({ id, distance: vec3Distance(place, [0, 1, 6]) }))
    .filter(({ id }) => id < 100)
    .sort((a, b) => a.distance - b.distance)
    .slice(0, 3)
  const floor = fitOriginPlane(
    moved,
    nearest.map(({ id }) => id),
    0,
  )!
  expect(vec3Distance(floor.axes[2], [0, 1, 0])).toBeLessThan(0.01)
  const box = fitOriginPlane(moved, [100, 101, 102, 103], 0)!
  expect(box.position[1]).toBeCloseTo(0.7, 6)
})

it('gives a wall no more than its own size when points far behind its edge were picked with it', () => {
  const random = seededRandom(5)
  const onWall = Array.from({ length: 60 }, (): Triple => [2 * random() - 1, 2 * random() - 1, 6])
  const behind = [0, 1, 2, 3].map((row): Triple => [2.2, row / 2 - 1, 12])
  const places = [...onWall, ...behind]
  const wall = fitOriginPlane(solveOfDolly(places), [...places.keys()], 0)!
  expect(wall.position).toEqual([expect.closeTo(0, 0), expect.closeTo(0, 0), expect.closeTo(6, 6)])
  expect(wall.size).toBeLessThan(1.6)
  expect(wall.pointIds).toHaveLength(places.length)
})
