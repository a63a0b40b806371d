import { projectViewPointClamped } from '../geometry/camera-projection.ts'
import { cross, dot } from '../geometry/matrix-math.ts'
import { projectPolyline3D } from '../paths/projected-paths.ts'
import type { Vec2, Vec3 } from '../records/value-types.ts'
import { type AxisTriple, type GizmoFrame, gizmoOriginPoint, mapAxes, UNIT_AXES, unitVector } from './gizmo-frame.ts'

// Sizes in display pixels, whatever the zoom of the viewport.
const ARROW_LENGTH = 94
const RING_RADIUS = 76
const VIEW_RING_RADIUS = RING_RADIUS * 1.16
const SCALE_HANDLE_DISTANCE = 62
/** Handles that come nearer to the origin point at the viewer, and can't be dragged. */
const SMALLEST_DISTANCE = 14
const SMALLEST_PLANE_AREA = 9
/** Where the plane handles lie, as shares of the arrows. */
const PLANE_START = 0.22
const PLANE_END = 0.39
export const RING_STEPS = 64

/** What is drawn and can be grabbed, in composition pixels. `axis` counts from 0 for x. */
export interface GizmoHandleGeometry {
  origin: Vec2
  move: AxisTriple<{ axis: number; tip: Vec2; degenerate: boolean }>
  rings: AxisTriple<{
    axis: number
    runs: Vec2[][]
    /** The half that faces the viewer. */
    frontRuns: Vec2[][]
  }>
  scale: { axis: number; pos: Vec2 }[]
  planes: { axis: number; points: Vec2[] }[]
  viewRadius: number
}

/** A length in display pixels as seen at the gizmo's depth. */
export function lengthInView({ camera, originView }: GizmoFrame, pixels: number, displayScale: number): number {
  return ((pixels / Math.max(displayScale, 1e-6)) * originView.z) / camera.zoom
}

export function along(from: Vec3, direction: Vec3, distance: number): Vec3 {
  return {
    x: from.x + direction.x * distance,
    y: from.y + direction.y * distance,
    z: from.z + direction.z * distance,
  }
}

/** Where a handle appears. One behind the camera is shown where its line from the origin comes to the camera. */
export function projectHandle({ camera, originView }: GizmoFrame, point: Vec3): Vec2 {
  if (point.z > camera.near) return projectViewPointClamped(camera, point)
  const share = (originView.z - 1.0001 * camera.near) / (originView.z - point.z)
  const line = { x: point.x - originView.x, y: point.y - originView.y, z: point.z - originView.z }
  return projectViewPointClamped(camera, along(originView, line, share))
}

/** Two directions that span the plane of a ring. */
export function ringBasis(axis: Vec3): { u: Vec3; v: Vec3 } {
  const [x, y] = UNIT_AXES
  const u = unitVector(cross(axis, Math.abs(axis.x) < 0.9 ? x : y), y)
  return { u, v: cross(axis, u) }
}

export function ringPoint({ originView }: GizmoFrame, { u, v }: { u: Vec3; v: Vec3 }, radius: number, angle: number) {
  return along(along(originView, u, radius * Math.cos(angle)), v, radius * Math.sin(angle))
}

/** The radius of a ring in display pixels; the fourth faces the viewer around the others. */
export function ringRadius(constraint: number): number {
  return constraint === 3 ? VIEW_RING_RADIUS : RING_RADIUS
}

/** `displayScale` is the number of display pixels for each pixel of the composition. */
export function gizmoHandles3D(frame: GizmoFrame, displayScale: number): GizmoHandleGeometry {
  const origin = gizmoOriginPoint(frame)
  const distance = ({ x, y }: Vec2) => Math.hypot(x - origin.x, y - origin.y) * displayScale
  const arrow = lengthInView(frame, ARROW_LENGTH, displayScale)
  const radius = lengthInView(frame, RING_RADIUS, displayScale)
  return {
    origin,
    move: mapAxes((unit, axis) => {
      const tip = projectHandle(frame, along(frame.originView, unitVector(frame.moveAxes[axis], unit), arrow))
      return { axis, tip, degenerate: !(distance(tip) >= SMALLEST_DISTANCE) }
    }),
    rings: mapAxes((_, axis) => ({ axis, ...ringRuns(frame, frame.rotationAxes[axis], radius) })),
    scale: scaleHandles(frame, displayScale).filter(({ pos }) => distance(pos) >= SMALLEST_DISTANCE),
    planes: planeHandles(frame, arrow).filter(
      ({ points }) => doubledArea(points) * displayScale * displayScale > 2 * SMALLEST_PLANE_AREA,
    ),
    viewRadius: VIEW_RING_RADIUS / Math.max(displayScale, 1e-6),
  }
}

function ringRuns(frame: GizmoFrame, axis: Vec3, radius: number): { runs: Vec2[][]; frontRuns: Vec2[][] } {
  const { camera, originView } = frame
  const basis = ringBasis(axis)
  const points = Array.from({ length: RING_STEPS + 1 }, (_, k) =>
    ringPoint(frame, basis, radius, (2 * Math.PI * k) / RING_STEPS),
  )
  const frontRuns: Vec2[][] = []
  for (let k = 0; k < RING_STEPS; k++) {
    const from = points[k]!
    const to = points[k + 1]!
    const outwards = {
      x: from.x + to.x - 2 * originView.x,
      y: from.y + to.y - 2 * originView.y,
      z: from.z + to.z - 2 * originView.z,
    }
    if (dot(outwards, originView) <= 1e-6) frontRuns.push(...projectPolyline3D(camera, [from, to], false))
  }
  return { runs: projectPolyline3D(camera, points, false), frontRuns }
}

function scaleHandles(frame: GizmoFrame, displayScale: number): GizmoHandleGeometry['scale'] {
  const { camera, originView, scaleAxes } = frame
  const length = lengthInView(frame, SCALE_HANDLE_DISTANCE, displayScale)
  return scaleAxes.flatMap((direction, axis) => {
    const point = along(originView, direction, length)
    return point.z > camera.near ? [{ axis, pos: projectViewPointClamped(camera, point) }] : []
  })
}

function planeHandles(frame: GizmoFrame, arrow: number): GizmoHandleGeometry['planes'] {
  const { originView, moveAxes } = frame
  return [0, 1, 2].map((axis) => {
    const first = moveAxes[((axis + 1) % 3) as 0 | 1 | 2]
    const second = moveAxes[((axis + 2) % 3) as 0 | 1 | 2]
    const corner = (a: number, b: number) =>
      projectHandle(frame, along(along(originView, first, a * arrow), second, b * arrow))
    const points = [
      corner(PLANE_START, PLANE_START),
      corner(PLANE_END, PLANE_START),
      corner(PLANE_END, PLANE_END),
      corner(PLANE_START, PLANE_END),
    ]
    return { axis, points }
  })
}

function doubledArea(points: readonly Vec2[]): number {
  let sum = 0
  for (const [i, from] of points.entries()) {
    const to = points[(i + 1) % points.length]!
    sum += from.x * to.y - from.y * to.x
  }
  return Math.abs(sum)
}

/** From the origin to a scale handle; null while the handle is hidden. */
export function scaleHandleOffset(frame: GizmoFrame, axis: number, displayScale: number): Vec2 | null {
  const { scale, origin } = gizmoHandles3D(frame, displayScale)
  const handle = scale.find((each) => each.axis === axis)
  return handle ? { x: handle.pos.x - origin.x, y: handle.pos.y - origin.y } : null
}
