/*
 * Refines cameras and points together so that the points are drawn closer to where they were
 * observed. Each round linearises at the current state, solves for a camera step, lets the points
 * follow and keeps the result only if the robust cost falls. The damping carries over between
 * rounds, and the loop ends when a round gains almost nothing.
 */
import type { Triple } from '../../../document/records/tracking-types.ts'
import { reprojectionError } from '../math/poses.ts'
import { rotationFromAxisAngle } from '../math/rotations.ts'
import { mat3Mul, vec3Add } from '../math/three-space.ts'
import type { AdjustOptions, Bundle, Camera } from './bundle.ts'
import { NormalEquations } from './normal-equations.ts'

/**
 * Finite, so that costs can still be subtracted when a point lies behind a camera.
 */
const BEHIND_CAMERA_COST = 1e6
const MAX_TRIES = 12

function robustTotalCost(bundle: Bundle, cameras: readonly Camera[], points: Float64Array, huber: number): number {
  const { pointStarts, cameraOf, u, v } = bundle
  const place: Triple = [0.5, 0.5, 0.5]
  let cost = 0
  for (let point = 0; point < pointStarts.length - 1; point++) {
    for (let axis = 0; axis < 3; axis++) place[axis] = points[3 * point + axis]!
    for (let seen = pointStarts[point]!; seen < pointStarts[point + 1]!; seen++) {
      const camera = cameras[cameraOf[seen]!]!
      const error = reprojectionError(camera, camera.focal, place, u[seen]!, v[seen]!)
      // Squared up to the limit and linear beyond it, meeting there without a jump: with huber 2,
      // an error of 2 costs 4 and an error of 5 costs 16 instead of 25.
      if (error <= huber) cost += error * error
      else cost += error === Infinity ? BEHIND_CAMERA_COST : huber * (2 * error - huber)
    }
  }
  return cost
}

function movedCameras(cameras: Camera[], equations: NormalEquations, step: Float64Array, options: AdjustOptions) {
  // The step is in the logarithm of the focal length, so the factor stays positive, and the clamp
  // holds it between about 0.61 and 1.65. Without a focal entry in the step it is 1.
  const zoom = Math.exp(Math.min(0.5, Math.max(-0.5, step[equations.focalColumn] ?? 0)))
  const three = (at: number): Triple => [step[at]!, step[at + 1]!, step[at + 2]!]
  return cameras.map(({ rotation, center, focal }, index): Camera => {
    // A negative column marks a camera whose pose is fixed; it still takes part in the shared
    // zoom. Otherwise three turn entries come first, then three for the centre.
    const column = equations.cameraColumns[index]!
    return {
      rotation: column < 0 ? rotation : mat3Mul(rotationFromAxisAngle(three(column)), rotation),
      center: column < 0 || options.hasFixedCenters ? center : vec3Add(center, three(column + 3)),
      focal: focal * zoom,
    }
  })
}

/** Levenberg-Marquardt on the Huber cost of all observations. The bundle given stays as it is. */
export function bundleAdjust(bundle: Bundle, options: AdjustOptions): Pick<Bundle, 'cameras' | 'points'> {
  const equations = new NormalEquations(bundle, options)
  let { cameras } = bundle
  const points = bundle.points.slice()
  const triedPoints = points.slice()
  let cost = robustTotalCost(bundle, cameras, points, options.huber)
  let damping = 1e-4

  /** Damps harder until a step lowers the cost; answers by how much. */
  function takeStep(): number {
    for (let tries = 0; tries < MAX_TRIES; tries++) {
      const step = equations.solveCameras(damping)
      if (!step) {
        damping *= 10
        continue
      }
      const tried = movedCameras(cameras, equations, step, options)
      // Clears what a rejected try left behind. movePoints gets no step as an argument, so it has
      // to follow solveCameras.
      triedPoints.set(points)
      equations.movePoints(triedPoints)
      const gain = cost - robustTotalCost(bundle, tried, triedPoints, options.huber)
      // A NaN gain fails this test too and counts as a rejected step.
      if (gain > 0) {
        cameras = tried
        points.set(triedPoints)
        cost -= gain
        // One rejection and then a success take 1e-4 to 4e-4 and on to about 1.3e-4.
        damping = Math.max(1e-9, damping / 3)
        return gain
      }
      damping *= 4
    }
    return 0
  }

  for (let iteration = 0; iteration < options.maxIterations; iteration++) {
    equations.linearize(cameras, points)
    // takeStep runs before cost is read, so the gain is compared with the lowered cost; a 0 after
    // all failed tries also ends the loop.
    if (takeStep() <= 1e-6 * Math.max(1e-12, cost)) break
  }
  return { cameras, points }
}
