/*
 * Turns pointer positions on screen into movement along or around the axes of a gizmo, and works
 * out the guides shown during a drag. Points are kept in view space, with the camera at the origin
 * and z as depth, and projected when a screen position is needed. Pointer positions go the other
 * way, as lines of sight that are met with an axis or with the plane of a ring. Where such a
 * meeting is badly defined, the drag distance falls back to screen movement and the ring angle to
 * the nearest sampled point. Nothing is stored between calls, so the caller passes the frame and
 * the drag's start again.
 */
import { projectViewPointClamped } from '../geometry/camera-projection.ts'
import { dot } from '../geometry/matrix-math.ts'
import { projectPolyline3D } from '../paths/projected-paths.ts'
import type { CameraView } from '../records/geometry-types.ts'
import type { Vec2, Vec3 } from '../records/value-types.ts'
import { type GizmoFrame, gizmoOriginPoint, UNIT_AXES, unitVector } from './gizmo-frame.ts'
import {
  along,
  gizmoHandles3D,
  lengthInView,
  projectHandle,
  RING_STEPS,
  ringBasis,
  ringPoint,
  ringRadius,
} from './gizmo-handles.ts'

type AxisIndex = 0 | 1 | 2

const AXES_OF_OPERATION = { move: 'moveAxes', rotate: 'rotationAxes', scale: 'scaleAxes' } as const

/** The line through the gizmo along an axis, to both ends no longer than given; null when it is seen end-on. */
export function axisDragLine(
  frame: GizmoFrame,
  operation: keyof typeof AXES_OF_OPERATION,
  axis: AxisIndex,
  maxHalfLength: number,
): [Vec2, Vec2] | null {
  const { camera, originView } = frame
  const direction = unitVector(frame[AXES_OF_OPERATION[operation]][axis], UNIT_AXES[axis])
  const origin = gizmoOriginPoint(frame)
  // An axis parallel to the picture has no vanishing point, and the division by z below would
  // fail. A small step along it gives its direction on screen instead.
  if (Math.abs(direction.z) < 1e-9) {
    const ahead = projectViewPointClamped(camera, along(originView, direction, 0.01 * Math.max(originView.z, 1)))
    const length = Math.hypot(ahead.x - origin.x, ahead.y - origin.y)
    if (!(length > 1e-9)) return null
    const x = ((ahead.x - origin.x) / length) * maxHalfLength
    const y = ((ahead.y - origin.y) / length) * maxHalfLength
    return [
      { x: origin.x - x, y: origin.y - y },
      { x: origin.x + x, y: origin.y + y },
    ]
  }
  // The screen point that the axis approaches at endless distance, where the origin no longer
  // matters. With a zoom of 1000, a centre of 180 and the direction 0.6, 0, 0.8, x is 180 + 750 =
  // 930.
  const vanishing = {
    x: camera.centerX + (camera.zoom * direction.x) / direction.z,
    y: camera.centerY + (camera.zoom * direction.y) / direction.z,
  }
  // The other end is where the axis reaches a depth just beyond the near plane, as points at or
  // behind it can't be projected properly. The ends therefore run from far to near, whichever way
  // the axis points.
  const nearest = along(originView, direction, (1.0001 * camera.near - originView.z) / direction.z)
  const ends = [vanishing, projectViewPointClamped(camera, nearest)] as const
  const line: [Vec2, Vec2] = [within(origin, ends[0], maxHalfLength), within(origin, ends[1], maxHalfLength)]
  return Math.hypot(line[1].x - line[0].x, line[1].y - line[0].y) < 0.5 ? null : line
}

/** The point, pulled towards the origin to at most the given distance. */
function within(origin: Vec2, point: Vec2, maxDistance: number): Vec2 {
  const distance = Math.hypot(point.x - origin.x, point.y - origin.y)
  // A point that is not finite collapses onto the origin, so no NaN reaches the line.
  if (!Number.isFinite(distance)) return { ...origin }
  if (distance <= maxDistance) return point
  const share = maxDistance / distance
  return { x: origin.x + (point.x - origin.x) * share, y: origin.y + (point.y - origin.y) * share }
}

/**
 * The result has a depth of 1 and is not a unit vector, so multiplying it by a depth gives the
 * point seen there.
 */
function sightThrough(camera: CameraView, { x, y }: Vec2): Vec3 {
  return { x: (x - camera.centerX) / camera.zoom, y: (y - camera.centerY) / camera.zoom, z: 1 }
}

/** How far the pointer has moved along a move axis, in lengths of that axis. */
export function axisDragDistance(
  frame: GizmoFrame,
  axis: AxisIndex,
  start: Vec2,
  pointer: Vec2,
  displayScale: number,
): number {
  const { camera, originView } = frame
  const direction = frame.moveAxes[axis]
  // The axis keeps its length, because the result counts in units of the position. An axis scaled
  // to nothing can't be moved along.
  const length = Math.hypot(direction.x, direction.y, direction.z)
  if (length <= 1e-12) return 0
  if (!gizmoHandles3D(frame, displayScale).move[axis].degenerate) {
    const from = nearestAlongAxis(frame, direction, start)
    const to = nearestAlongAxis(frame, direction, pointer)
    // Taking the difference of two places on the axis keeps the layer under the pointer in
    // perspective, wherever along the axis it was grabbed.
    if (from !== null && to !== null) return to - from
    const origin = gizmoOriginPoint(frame)
    const ahead = projectHandle(frame, along(originView, direction, 1 / length))
    // The step above covers one unit of view space, so this is the screen movement for one whole
    // axis. If that is 6 pixels to the right, a pointer 12 pixels to the right gives 12 * 6 / 36 =
    // 2.
    const perUnit = { x: (ahead.x - origin.x) * length, y: (ahead.y - origin.y) * length }
    const squared = perUnit.x * perUnit.x + perUnit.y * perUnit.y
    if (squared > 1e-12) {
      return ((pointer.x - start.x) * perUnit.x + (pointer.y - start.y) * perUnit.y) / squared
    }
  }
  // The axis points at the viewer: upwards is away.
  const away = direction.z >= 0 ? 1 : -1
  // Screen y grows downwards, hence start minus pointer. Pixels become view units at the gizmo's
  // depth: 50 pixels at depth 1000 and zoom 500 are 100 units, or 50 lengths of an axis 2 long.
  return ((((start.y - pointer.y) * originView.z) / camera.zoom) * away) / length
}

/** Where on the axis the line of sight through a screen point passes closest; null when it runs alongside. */
function nearestAlongAxis({ camera, originView }: GizmoFrame, direction: Vec3, screen: Vec2): number | null {
  const sight = sightThrough(camera, screen)
  const axisAxis = dot(direction, direction)
  const axisSight = dot(direction, sight)
  const sightSight = dot(sight, sight)
  const axisOrigin = dot(direction, originView)
  const sightOrigin = dot(sight, originView)
  // This is the squared sine of the angle between both lines, times their squared lengths. The
  // limit below scales with those lengths, so it depends on the angle alone.
  const spread = axisAxis * sightSight - axisSight * axisSight
  if (!(spread > 1e-6 * axisAxis * sightSight)) return null
  // For an axis of 2, 0, 0 from depth 1000 and a sight of 0.1, 0, 1 the spread is 4 and the
  // distance 200 / 4 = 50, which is x = 100, just where the sight passes.
  const distance = (axisSight * sightOrigin - sightSight * axisOrigin) / spread
  const depth = (axisAxis * sightOrigin - axisSight * axisOrigin) / spread
  // The sight has a z of 1, so its parameter is a depth and can be compared with the near plane.
  return depth > camera.near && Number.isFinite(distance) ? distance : null
}

interface RotationArc {
  /** The area that was swept. */
  sectors: Vec2[][]
  /**
   * The curved edge alone, in pieces as projection leaves it; it is there even when nothing was
   * swept.
   */
  arc: Vec2[][]
  start: Vec2
  end: Vec2
}

/** What a drag of a ring has swept, from where the pointer took hold. Ring 3 is the one that faces the viewer. */
export function rotationDragArc(
  frame: GizmoFrame,
  constraint: AxisIndex | 3,
  pointer: Vec2,
  degrees: number,
  displayScale: number,
): RotationArc {
  const { camera, originView } = frame
  const axis = constraint === 3 ? UNIT_AXES[2] : frame.rotationAxes[constraint]
  const basis = ringBasis(axis)
  const radius = lengthInView(frame, ringRadius(constraint), displayScale)
  const pointAt = (angle: number) => ringPoint(frame, basis, radius, angle)
  // An angle counts from the first basis vector, so both ways of finding it must use the same
  // basis as pointAt.
  const from = angleUnderPointer(frame, axis, basis, pointer) ?? nearestRingAngle(frame, pointAt, pointer)
  const sweep = (Math.min(360, Math.max(-360, degrees)) * Math.PI) / 180
  // A quarter turn takes 16 of the 64 steps. At least one step remains, so a sweep of zero doesn't
  // divide by zero.
  const steps = Math.max(1, Math.ceil((Math.abs(sweep) / (2 * Math.PI)) * RING_STEPS))
  const points = Array.from({ length: steps + 1 }, (_, k) => pointAt(from + (sweep * k) / steps))
  return {
    sectors: Math.abs(sweep) > 1e-8 ? projectPolyline3D(camera, [originView, ...points], true) : [],
    arc: projectPolyline3D(camera, points, false),
    start: projectHandle(frame, points[0]!),
    end: projectHandle(frame, points.at(-1)!),
  }
}

/** The angle at which the line of sight meets the plane of a ring; null when it doesn't. */
function angleUnderPointer(
  { camera, originView }: GizmoFrame,
  axis: Vec3,
  { u, v }: { u: Vec3; v: Vec3 },
  pointer: Vec2,
): number | null {
  const sight = sightThrough(camera, pointer)
  const slope = dot(axis, sight)
  if (!(Math.abs(slope) > 1e-8)) return null
  // The point at this depth along the sight, less the origin, is perpendicular to the axis, which
  // puts it in the ring's plane.
  const depth = dot(axis, originView) / slope
  if (!(depth > camera.near)) return null
  const hit = { x: sight.x * depth - originView.x, y: sight.y * depth - originView.y, z: depth - originView.z }
  return Math.atan2(dot(hit, v), dot(hit, u))
}

/**
 * Compares on screen and not in space, so it also works for a ring seen edge-on. The answer is one
 * of 64 samples, 5.625° apart; the first wins a tie.
 */
function nearestRingAngle(frame: GizmoFrame, pointAt: (angle: number) => Vec3, pointer: Vec2): number {
  let nearest = 0
  let smallest = Infinity
  for (let k = 0; k < RING_STEPS; k++) {
    const angle = (2 * Math.PI * k) / RING_STEPS
    const { x, y } = projectHandle(frame, pointAt(angle))
    const distance = Math.hypot(x - pointer.x, y - pointer.y)
    if (distance >= smallest) continue
    smallest = distance
    nearest = angle
  }
  return nearest
}

/** How a drag round the gizmo turns: about its origin, and which way. */
interface RotationSweep {
  kind: 'sweep'
  center: Vec2
  sign: 1 | -1
}

export function rotationSweepFrame(frame: GizmoFrame, axis: AxisIndex): RotationSweep {
  // From the camera to the gizmo, not simply the view's z, since a gizmo off to the side is seen
  // at a slant.
  const away = unitVector(frame.originView, UNIT_AXES[2])
  // An axis that points back at the viewer turns the other way on screen. One seen almost exactly
  // from the side counts as positive.
  return { kind: 'sweep', center: gizmoOriginPoint(frame), sign: dot(frame.rotationAxes[axis], away) < -1e-6 ? -1 : 1 }
}
