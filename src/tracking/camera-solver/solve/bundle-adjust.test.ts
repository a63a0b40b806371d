/*
 * Checks bundle adjustment against a made-up scene whose exact answer is known. Cameras on an
 * orbit see random points, the observations are computed without noise, and then poses, points and
 * focal length are disturbed. The adjustment has to undo all of this within its small iteration
 * limit.
 */
import { expect, it } from 'vitest'
import type { Triple } from '../../../document/records/tracking-types.ts'
import { seededRandom } from '../../../render/content/particles/seeded-random.ts'
import { toCameraFrame } from '../math/poses.ts'
import { rotationFromAxisAngle, turnBetween } from '../math/rotations.ts'
import { mat3Mul, vec3Add, vec3Distance, vec3Length } from '../math/three-space.ts'
import { SHOTS } from '../testing/synthetic-shots.ts'
import { bundleAdjust } from './bundle-adjust.ts'

// A wrong slope or elimination still creeps towards the truth; only right ones get there in a few steps.
it('returns to the exact scene in a few steps, where each point is seen by only some of the cameras', () => {
  // A fixed seed makes the scene and the disturbances the same on every run.
  const random = seededRandom(3)
  const jolt = (size: number): Triple => [size * (random() - 0.5), size * (random() - 0.5), size * (random() - 0.5)]
  const poses = Array.from({ length: 8 }, (_, index) => SHOTS.orbit(index / 7))
  const points = Array.from({ length: 100 }, () => vec3Add([0, 0, 7], jolt(5)))
  // Point 7 is seen by cameras 2, 3, 4 and 5; the highest start, 4, ends at camera 7.
  const cameraOf = points.flatMap((_, point) => [0, 1, 2, 3].map((step) => (point % 5) + step))
  // Four observations in a row belong to one point, so index >> 2 finds it: 28 to 31 give point 7.
  const seen = cameraOf.map((camera, index) => toCameraFrame(poses[camera]!, points[index >> 2]!))
  // Holding both end cameras pins down position, orientation and scale, which the observations
  // alone leave open; without that the result couldn't be compared with the true scene.
  const fixedCameras = poses.map((_, index) => index === 0 || index === 7)
  const cameras = poses.map(({ rotation, center }, index) => ({
    rotation: mat3Mul(rotationFromAxisAngle(jolt(fixedCameras[index] ? 0 : 0.02)), rotation),
    center: vec3Add(center, jolt(fixedCameras[index] ? 0 : 0.1)),
    focal: 1040,
  }))

  const result = bundleAdjust(
    {
      cameras,
      points: Float64Array.from(points.flatMap((point) => vec3Add(point, jolt(0.1)))),
      pointStarts: new Int32Array(points.length + 1).map((_, index) => 4 * index),
      cameraOf: Int32Array.from(cameraOf),
      u: Float64Array.from(seen, ([x, , z]) => (1000 * x) / z),
      v: Float64Array.from(seen, ([, y, z]) => (1000 * y) / z),
    },
    { fixedCameras, hasFixedCenters: false, hasFixedPoints: false, hasFreeFocal: true, huber: 100, maxIterations: 10 },
  )

  result.cameras.forEach(({ rotation, center, focal }, index) => {
    // Starts at 1040 and must end within 0.0005 of the 1000 used for the observations.
    expect(focal).toBeCloseTo(1000, 3)
    expect(vec3Distance(center, poses[index]!.center)).toBeLessThan(1e-5)
    expect(vec3Length(turnBetween(rotation, poses[index]!.rotation))).toBeLessThan(1e-6)
  })
  expect([...result.points]).toEqual(points.flat().map((value) => expect.closeTo(value, 4)))
})
