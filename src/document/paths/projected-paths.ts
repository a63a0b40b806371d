import {
  clipToNearPlane,
  layerPlaneUnprojector,
  nearPlaneCrossing,
  projectViewPointClamped,
} from '../geometry/camera-projection.ts'
import { transformPoint3 } from '../geometry/matrix-math.ts'
import type { CameraView, Mat4 } from '../records/geometry-types.ts'
import type { Contour, PathValue, PathVertex, Vec2, Vec3 } from '../records/value-types.ts'
import { distinctPoints, flattenPathContours, type Polyline } from './flatten.ts'
import { listContours } from './path-model.ts'

const STEPS_PER_SEGMENT = 24
const MAX_STEP_FACTOR = 4

/** A flat path on a layer as it appears on screen. `matrix` takes the layer's pixels to view space. */
export function projectPath3D(path: PathValue, matrix: Mat4, camera: CameraView): PathValue | undefined {
  const polylines: Polyline[] = []
  for (const contour of listContours(path)) {
    const points = projectContour3D(contour, matrix, camera, STEPS_PER_SEGMENT, MAX_STEP_FACTOR)
    if (!points.every(isFinitePoint)) continue
    if (contour.closed && points.every((point) => point.z >= camera.near)) {
      const onScreen = points.map((point) => projectViewPointClamped(camera, point))
      polylines.push({ points: distinctPoints({ points: onScreen, closed: true }), closed: true })
    } else {
      for (const run of projectPolyline3D(camera, points, false)) polylines.push({ points: run, closed: false })
    }
  }
  return pathFromPolylines(polylines)
}

/**
 * View-space points along a contour. What lies nearer than the zoom distance appears enlarged and gets up to
 * `maxFactor` times as many steps.
 */
export function projectContour3D(
  contour: Pick<Contour, 'closed' | 'vertices'>,
  matrix: Mat4,
  camera: CameraView,
  steps: number,
  maxFactor: number,
): Vec3[] {
  const { vertices, closed } = contour
  const first = vertices[0]
  if (!first) return []
  const points = [pointOnPlane(matrix, first.p.x, first.p.y)]
  const segments = closed ? vertices.length : vertices.length - 1
  for (let i = 0; i < segments; i++) {
    appendSegment(points, vertices[i]!, vertices[(i + 1) % vertices.length]!, matrix, camera, steps, maxFactor)
  }
  return points
}

function pointOnPlane(matrix: Mat4, x: number, y: number): Vec3 {
  return transformPoint3(matrix, { x, y, z: 0 })
}

function appendSegment(
  points: Vec3[],
  from: PathVertex,
  to: PathVertex,
  matrix: Mat4,
  camera: CameraView,
  steps: number,
  maxFactor: number,
): void {
  const x1 = from.p.x + from.out.x
  const y1 = from.p.y + from.out.y
  const x2 = to.p.x + to.in.x
  const y2 = to.p.y + to.in.y
  const depthAt = (x: number, y: number) => {
    const depth = matrix[2] * x + matrix[6] * y + matrix[14]
    return Number.isFinite(depth) ? depth : Infinity
  }
  const nearest = Math.min(depthAt(from.p.x, from.p.y), depthAt(x1, y1), depthAt(x2, y2), depthAt(to.p.x, to.p.y))
  const enlargement = Math.ceil(camera.zoom / Math.max(nearest, camera.near) - 1e-6)
  const count = steps * Math.min(maxFactor, Math.max(1, enlargement))
  for (let k = 1; k <= count; k++) {
    const t = k / count
    const s = 1 - t
    const a = s * s * s
    const b = 3 * s * s * t
    const c = 3 * s * t * t
    const d = t * t * t
    const x = a * from.p.x + b * x1 + c * x2 + d * to.p.x
    points.push(pointOnPlane(matrix, x, a * from.p.y + b * y1 + c * y2 + d * to.p.y))
  }
}

function isFinitePoint(point: Vec3): boolean {
  return Number.isFinite(point.x) && Number.isFinite(point.y) && Number.isFinite(point.z)
}

/** The visible parts of a view-space polyline on screen; a closed one gives at most one polygon. */
export function projectPolyline3D(camera: CameraView, points: readonly Vec3[], closed: boolean): Vec2[][] {
  if (!points.every(isFinitePoint)) return []
  return clipToNearPlane(points, camera.near, closed).map((run) =>
    run.map((point) => projectViewPointClamped(camera, point)),
  )
}

/**
 * The parts of a polyline at or beyond the near plane. Unlike a clipped polygon, a closed polyline that is cut
 * falls into open runs.
 */
export function splitPolylineAtNearPlane(
  points: readonly Vec3[],
  closed: boolean,
  near: number,
): { runs: Vec3[][]; closed: boolean } {
  if (points.length < 2 || !points.every(isFinitePoint)) return { runs: [], closed: false }
  if (points.every((point) => point.z >= near)) return { runs: [[...points]], closed }
  const runs: Vec3[][] = []
  let run: Vec3[] | null = null
  const segments = closed ? points.length : points.length - 1
  for (let i = 0; i < segments; i++) {
    const from = points[i]!
    const to = points[(i + 1) % points.length]!
    const startsInside = from.z >= near
    const endsInside = to.z >= near
    if (startsInside || endsInside) {
      if (!run || !startsInside) runs.push((run = [startsInside ? from : nearPlaneCrossing(from, to, near)]))
      run.push(endsInside ? to : nearPlaneCrossing(from, to, near))
    }
    if (!endsInside) run = null
  }
  if (closed && runs.length > 1 && points[0]!.z >= near) {
    const last = runs.pop()!
    runs[0] = [...last, ...runs[0]!.slice(1)]
  }
  return { runs, closed: false }
}

/** A path on the screen laid onto a layer's plane. Parts that miss the plane are left out. */
export function unprojectPathToLayerPlane(path: PathValue, world: Mat4, camera: CameraView): PathValue | undefined {
  const unproject = layerPlaneUnprojector(world, camera)
  const polylines: Polyline[] = []
  for (const { points, closed } of flattenPathContours(path, STEPS_PER_SEGMENT)) {
    const onPlane = points.map(unproject)
    if (onPlane.every((point) => point !== null)) {
      polylines.push({ points: distinctPoints({ points: onPlane, closed }), closed })
      continue
    }
    let run: Vec2[] = []
    for (const point of [...onPlane, null]) {
      if (point) run.push(point)
      else {
        polylines.push({ points: run, closed: false })
        run = []
      }
    }
  }
  return pathFromPolylines(polylines)
}

/** A path of straight lines from those with at least two points; undefined when there are none. */
export function pathFromPolylines(polylines: readonly Polyline[]): PathValue | undefined {
  const contours = polylines
    .filter(({ points }) => points.length >= 2)
    .map(({ points, closed }) => ({ closed, vertices: points.map(cornerAt) }))
  const [main, ...subpaths] = contours
  if (!main) return undefined
  return subpaths.length > 0 ? { ...main, subpaths } : main
}

function cornerAt(p: Vec2): PathVertex {
  return { p, in: { x: 0, y: 0 }, out: { x: 0, y: 0 } }
}
