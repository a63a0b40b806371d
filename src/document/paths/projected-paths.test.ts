import { describe, expect, it } from 'vitest'
import { defaultCompCamera } from '../geometry/camera-projection.ts'
import { affine2DToMat4, multiplyMat4, rotationXMat4, rotationZMat4, translationMat4 } from '../geometry/matrix-math.ts'
import { inPlaneAffine, isAffineProjection, splitRigidInPlane } from '../layers/layer-planes.ts'
import type { PathValue, Vec2 } from '../records/value-types.ts'
import {
  projectContour3D,
  projectPath3D,
  splitPolylineAtNearPlane,
  unprojectPathToLayerPlane,
} from './projected-paths.ts'

/** 500 away from the middle, (180, 100). */
const camera = defaultCompCamera(360, 200)

function path(closed: boolean, ...points: [number, number][]): PathValue {
  const zero = { x: 0, y: 0 }
  return { closed, vertices: points.map(([x, y]) => ({ p: { x, y }, in: zero, out: zero })) }
}
const square = path(true, [-50, -50], [50, -50], [50, 50], [-50, 50])
const placesOf = (found: PathValue | undefined) => found!.vertices.map(({ p }): Vec2 => p)

describe('a path on a layer in space', () => {
  it('stays closed before the camera, and is drawn more finely the nearer it is', () => {
    const toView = (z: number) => multiplyMat4(camera.view, translationMat4(180, 100, z))
    const far = projectPath3D(square, toView(500), camera)!
    expect(far.closed).toBe(true)
    expect(far.vertices).toHaveLength(4 * 24)
    expect(far.vertices[24]!.p).toEqual({ x: 205, y: 75 })
    // At a quarter of the camera's distance, four times as many steps.
    expect(projectContour3D(square, toView(-375), camera, 24, 4)).toHaveLength(4 * 4 * 24 + 1)
  })

  it('falls into open lines where it passes the camera', () => {
    const floor = multiplyMat4(camera.view, multiplyMat4(translationMat4(180, 150, 0), rotationXMat4(90)))
    const cut = projectPath3D(path(true, [-50, -900], [50, -900], [50, 900], [-50, 900]), floor, camera)!
    expect(cut.closed).toBe(false)
    expect(Math.max(...placesOf(cut).map(({ y }) => y))).toBeCloseTo(100 + 50 * 500, 3)
  })

  it('is joined again where a closed line begins in the middle of a run', () => {
    const points = [5, 5, -5, 5, 5, -5, 5].map((z, x) => ({ x, y: 0, z }))
    const { runs, closed } = splitPolylineAtNearPlane(points, true, 0)
    expect(closed).toBe(false)
    expect(runs.map((run) => run.map(({ x }) => x))).toEqual([
      [5.5, 6, 0, 1, 1.5],
      [2.5, 3, 4, 4.5],
    ])
    expect(splitPolylineAtNearPlane(points.slice(0, 2), true, 0)).toEqual({ runs: [points.slice(0, 2)], closed: true })
  })

  it('comes back from the screen to the plane of the layer', () => {
    const world = multiplyMat4(translationMat4(180, 100, 40), rotationXMat4(30))
    const shown = projectPath3D(square, multiplyMat4(camera.view, world), camera)!
    const back = placesOf(unprojectPathToLayerPlane(shown, world, camera))
    expect(back[0]).toEqual({ x: expect.closeTo(-50), y: expect.closeTo(-50) })
    expect(Math.max(...back.map(({ x }) => x))).toBeCloseTo(50)
  })
})

describe('the plane of a layer', () => {
  const facing = translationMat4(180, 100, 0)
  const box = { center: { x: 0, y: 0 }, size: { x: 100, y: 100 } }

  it('needs no perspective only when it faces the camera at its own depth', () => {
    const looksFlat = (world: typeof facing) => isAffineProjection(world, camera, [1, 0, 0, 1, 180, 100], box)
    expect(looksFlat(facing)).toBe(true)
    expect(looksFlat(multiplyMat4(facing, rotationXMat4(1)))).toBe(false)
    expect(looksFlat(translationMat4(180, 100, 1))).toBe(false)
  })

  it('may hold other layers, as an affine seen from it', () => {
    const tilted = multiplyMat4(facing, rotationXMat4(40))
    const within = multiplyMat4(tilted, affine2DToMat4([0, 2, -2, 0, 7, 8]))
    const seen = inPlaneAffine(tilted, within)!
    expect(seen.map((value) => Math.round(value * 1e6) / 1e6 + 0)).toEqual([0, 2, -2, 0, 7, 8])
    expect(inPlaneAffine(facing, tilted)).toBeNull()
    expect(inPlaneAffine(facing, translationMat4(0, 0, 1))).toBeNull()
  })

  it('falls apart into a rigid place and what is scaled within it', () => {
    const { rigid, inPlane } = splitRigidInPlane(multiplyMat4(rotationZMat4(90), affine2DToMat4([3, 0, 0, 2, 0, 0])))
    expect(inPlane.map((value) => Math.round(value) + 0)).toEqual([3, 0, 0, 2, 0, 0])
    expect(rigid[1]).toBeCloseTo(1)
  })
})
