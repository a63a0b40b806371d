/*
 * Checks the matrix functions together with the camera and orientation functions built on them.
 * Expected values are mostly small cases worked out by hand or products of simpler matrices, so
 * that a wrong sign, order or index shows up as a different number. Round trips, such as a matrix
 * times its inverse or projecting and unprojecting a point, cover the general case. Where there is
 * no answer, the tests expect null or an empty list instead of numbers.
 */
import { describe, expect, it } from 'vitest'
import type { Vec3 } from '../records/value-types.ts'
import {
  cameraViewMatrix,
  clipToNearPlane,
  defaultCompCamera,
  layerPlaneHomography,
  orthographicCamera,
  projectLayerPoint,
  projectViewPoint,
  unprojectToLayerPlane,
  viewMatrixFromWorld,
} from './camera-projection.ts'
import {
  applyHomography,
  decomposeRotationScale,
  eulerXYZToMat4,
  IDENTITY_MAT4,
  invertMat3,
  invertMat4,
  mat4ToEulerXYZ,
  multiplyMat3,
  multiplyMat4,
  rotationXMat4,
  rotationYMat4,
  rotationZMat4,
  transformPoint3,
  transformToMat4,
  translationMat4,
} from './matrix-math.ts'
import { nearestEquivalentAngle, slerpEulerXYZ } from './orientation.ts'

/** Matches the same numbers but for rounding. */
function near<T extends object>(expected: T): T {
  // Eight digits allow a difference below 5e-9. This also lets -0 pass for 0, which toEqual alone
  // would tell apart.
  const entries = Object.entries(expected).map(([key, value]) => [key, expect.closeTo(value, 8)])
  // An array has to be rebuilt as an array, since toEqual does not take a plain object with the
  // same keys for one.
  return (Array.isArray(expected) ? entries.map(([, value]) => value) : Object.fromEntries(entries)) as T
}

/**
 * No value is neutral and the y scale mirrors, so leaving out a step or swapping two of them
 * changes the result.
 */
const transform = {
  position: { x: 300, y: -40, z: 25 },
  orientation: { x: 10, y: 200, z: -30 },
  xRotation: 45,
  yRotation: -70,
  zRotation: 15,
  scale: { x: 50, y: -120, z: 80 },
  anchor: { x: 7, y: 9, z: -3 },
}

describe('rotations', () => {
  it('turn x to y, y to z and z to x for positive angles', () => {
    expect(transformPoint3(rotationZMat4(90), { x: 1, y: 0, z: 0 })).toEqual(near({ x: 0, y: 1, z: 0 }))
    expect(transformPoint3(rotationXMat4(90), { x: 0, y: 1, z: 0 })).toEqual(near({ x: 0, y: 0, z: 1 }))
    expect(transformPoint3(rotationYMat4(90), { x: 0, y: 0, z: 1 })).toEqual(near({ x: 1, y: 0, z: 0 }))
  })

  it('combine as x after y after z, and give their angles back', () => {
    // Read from right to left: a point is turned by z first, then by y, then by x.
    const product = multiplyMat4(rotationXMat4(10), multiplyMat4(rotationYMat4(20), rotationZMat4(30)))
    expect(eulerXYZToMat4({ x: 10, y: 20, z: 30 })).toEqual(near(product))
    expect(mat4ToEulerXYZ(product)).toEqual(near({ x: 10, y: 20, z: 30 }))
    // With y at 90 the x and z turns share one axis, so just their sum can be recovered: 10 + 30
    // gives x 40 and z 0.
    expect(mat4ToEulerXYZ(eulerXYZToMat4({ x: 10, y: 90, z: 30 }))).toEqual(near({ x: 40, y: 90, z: 0 }))
  })

  it('blend along the shortest way without jumping by a full turn', () => {
    const turn = (from: Vec3, to: Vec3, fraction: number) => slerpEulerXYZ(from, to, fraction)
    // From 350 to 10 the short way is 20 degrees upwards, a quarter of which leads to 355 and not
    // back through 180.
    expect(turn({ x: 0, y: 0, z: 350 }, { x: 0, y: 0, z: 10 }, 0.25)).toEqual(near({ x: 0, y: 0, z: 355 }))
    // Full turns survive: halfway from 720 to 760 is 740, not 20.
    expect(turn({ x: 720, y: 0, z: 0 }, { x: 760, y: 0, z: 0 }, 0.5)).toEqual(near({ x: 740, y: 0, z: 0 }))
    expect(turn({ x: 0, y: 0, z: 0 }, { x: 170, y: 0, z: 0 }, 0.9)).toEqual(near({ x: 153, y: 0, z: 0 }))
    // Here 0 and a full turn away from it are equally near the reference; the larger angle wins
    // both times, 360 over 0 and 0 over -360.
    expect([nearestEquivalentAngle(0, 180), nearestEquivalentAngle(0, -180)]).toEqual([360, 0])
  })
})

describe('matrices', () => {
  it('place a layer by anchor, scale, rotations, orientation and position, in this order', () => {
    // The list starts with the step that acts last. Multiplying from left to right makes the
    // anchor's translation at the end the first to reach a point.
    const steps = [
      translationMat4(300, -40, 25),
      rotationXMat4(10),
      rotationYMat4(200),
      rotationZMat4(-30),
      rotationXMat4(45),
      rotationYMat4(-70),
      rotationZMat4(15),
      [0.5, 0, 0, 0, 0, -1.2, 0, 0, 0, 0, 0.8, 0, 0, 0, 0, 1] as const,
      translationMat4(-7, -9, 3),
    ]
    expect(transformToMat4(transform)).toEqual(near(steps.reduce(multiplyMat4)))
  })

  it('have inverses unless they are flat', () => {
    const matrix = transformToMat4(transform)
    expect(multiplyMat4(matrix, invertMat4(matrix)!)).toEqual(near(IDENTITY_MAT4))
    const tilted = layerPlaneHomography(matrix, defaultCompCamera(800, 600))
    expect(multiplyMat3(tilted, invertMat3(tilted)!)).toEqual(near([1, 0, 0, 0, 1, 0, 0, 0, 1]))
    // An x scale of 0 gives a zero column and with it a determinant of 0.
    expect(invertMat4(transformToMat4({ ...transform, scale: { x: 0, y: 100, z: 100 } }))).toBeNull()
    // The second column is twice the first, so this determinant is 0 as well.
    expect(invertMat3([1, 2, 3, 2, 4, 6, 0, 0, 1])).toBeNull()
  })

  it('fall apart into a proper rotation and a scale', () => {
    // The determinant of the axes is negative, and the mirroring has to appear in y alone. The
    // translation of 9, 9, 9 must not leak into either part.
    const mirrored = decomposeRotationScale([2, 0, 0, 0, 0, -3, 0, 0, 0, 0, 4, 0, 9, 9, 9, 1])
    expect(mirrored.scale).toEqual(near({ x: 2, y: -3, z: 4 }))
    expect(mirrored.rotation).toEqual(near(IDENTITY_MAT4))
    // Just the x axis has a length here, yet the rotation must still be complete and invertible.
    const flat = decomposeRotationScale([0, 5, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1])
    expect(flat.scale).toEqual(near({ x: 5, y: 0, z: 0 }))
    expect(multiplyMat4(flat.rotation, invertMat4(flat.rotation)!)).toEqual(near(IDENTITY_MAT4))
  })
})

describe('the composition camera', () => {
  const camera = defaultCompCamera(1920, 1080)

  it('shows the composition plane as it is, and farther points smaller', () => {
    expect(projectLayerPoint(IDENTITY_MAT4, camera, { x: 17, y: 1000 })).toEqual(
      near({ x: 17, y: 1000, depth: camera.zoom }),
    )
    // At twice the distance the offset from the centre halves: 1160 is 200 right of 960 and
    // appears 100 right of it, at 1060.
    const far = projectLayerPoint(IDENTITY_MAT4, camera, { x: 1160, y: 540, z: camera.zoom })
    expect(far).toEqual(near({ x: 1060, y: 540, depth: 2 * camera.zoom }))
    expect(projectViewPoint(camera, { x: 0, y: 0, z: 1 })).toBeNull()
  })

  it('finds the point of a tilted layer under a screen point', () => {
    const world = transformToMat4({ ...transform, position: { x: 900, y: 500, z: 100 } })
    const screen = projectLayerPoint(world, camera, { x: 30, y: -20 })!
    expect(unprojectToLayerPlane(world, camera, screen)).toEqual(near({ x: 30, y: -20 }))
    const { x, y } = applyHomography(layerPlaneHomography(world, camera), { x: 30, y: -20 })!
    expect({ x, y }).toEqual(near({ x: screen.x, y: screen.y }))
    // Turned by 90 degrees around the centre, the layer is seen exactly from its edge, so no
    // single point of it lies under the screen point.
    const edgeOn = multiplyMat4(translationMat4(960, 540, 0), rotationYMat4(90))
    expect(unprojectToLayerPlane(edgeOn, camera, { x: 960, y: 540 })).toBeNull()
    expect(unprojectToLayerPlane(translationMat4(0, 0, -3000), camera, { x: 960, y: 540 })).toBeNull()
  })

  it('shows no perspective when it is orthographic', () => {
    const view = translationMat4(-50, -50, 10)
    const flat = orthographicCamera(view, 200, 400, 400)
    for (const z of [0, 5000]) {
      // The view moves the point to 10, -10, which appears 20 right of and 20 above the centre at
      // 200, 200. The depths 0 and 5000 must give the same place.
      const point = projectLayerPoint(IDENTITY_MAT4, flat, { x: 60, y: 40, z })!
      expect([point.x, point.y]).toEqual([expect.closeTo(220, 2), expect.closeTo(180, 2)])
    }
    expect(cameraViewMatrix(flat)).toEqual(near(view))
  })

  it('ignores scale, and takes another basis when its own is flat', () => {
    const turned = multiplyMat4(translationMat4(5, 6, 7), rotationYMat4(90))
    const big = multiplyMat4(turned, [3, 0, 0, 0, 0, 2, 0, 0, 0, 0, 9, 0, 0, 0, 0, 1])
    expect(viewMatrixFromWorld(big)).toEqual(near(invertMat4(turned)!))
    const flat = [0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 5, 6, 7, 1] as const
    // The first substitute is flat too and must be passed over. Only the axes come from the
    // second; the position 5, 6, 7 remains that of the matrix itself.
    expect(viewMatrixFromWorld(flat, [flat, rotationYMat4(90)])).toEqual(near(invertMat4(turned)!))
    expect(viewMatrixFromWorld(flat)).toEqual(near(translationMat4(-5, -6, -7)))
  })
})

describe('clipToNearPlane', () => {
  // Five points at x from 0 to 4, of which just the middle one, with z -1, is on the wrong side of
  // a plane at z 1.
  const line = [3, 3, -1, 3, 3].map((z, x) => ({ x, y: 0, z }))

  it('cuts a corner off a polygon', () => {
    const [polygon, ...others] = clipToNearPlane(line.slice(0, 3), 1)
    expect(others).toEqual([])
    // Both cuts are halfway along their edges, since z 1 is midway between 3 and -1. The closing
    // edge from x 2 to x 0 is cut at 1, the edge from 1 to 2 at 1.5.
    expect(polygon).toEqual([{ x: 1, y: 0, z: 1 }, line[0], line[1], { x: 1.5, y: 0, z: 1 }])
  })

  it('cuts an open line in two, and drops single points', () => {
    expect(clipToNearPlane(line, 1, false)).toEqual([
      [line[0], line[1], { x: 1.5, y: 0, z: 1 }],
      [{ x: 2.5, y: 0, z: 1 }, line[3], line[4]],
    ])
    expect(clipToNearPlane([line[2]!, { x: 3, y: 0, z: 1 }].slice(0, 1), 1, false)).toEqual([])
    expect(clipToNearPlane([], 1)).toEqual([])
  })
})
