import { rectCorners } from '../geometry/bounds.ts'
import { type Cubic, cubicPoint } from '../paths/bezier.ts'
import { flattenPathContours } from '../paths/flatten.ts'
import type { PathValue, Vec2 } from '../records/value-types.ts'
import type { OverlayMapper } from './overlay-mapper.ts'

/** Points at equal steps of the curve's parameter, both ends included. */
export function flattenCubic(p0: Vec2, p1: Vec2, p2: Vec2, p3: Vec2, steps = 16): Vec2[] {
  const cubic: Cubic = [p0, p1, p2, p3]
  return Array.from({ length: steps + 1 }, (_, k) => cubicPoint(cubic, k / steps))
}

/** A path on a layer as an SVG path of straight lines on the picture. */
export function pathToPolylineSvg(mapper: OverlayMapper, path: PathValue, steps = 16): string {
  return polylinesToSvgPath(flattenPathContours(path, steps).flatMap(({ points }) => mapper.polyline(points)))
}

export function polylinesToSvgPath(runs: readonly (readonly Vec2[])[]): string {
  return runs
    .filter((run) => run.length >= 2)
    .map((run) => run.map(({ x, y }, i) => `${i === 0 ? 'M' : 'L'} ${x} ${y}`).join(' '))
    .join(' ')
}

/** The last point repeats the first. */
export function ellipsePoints(center: Vec2, rx: number, ry: number, segments = 64): Vec2[] {
  const points = Array.from({ length: segments }, (_, k) => {
    const angle = (2 * Math.PI * k) / segments
    return { x: center.x + rx * Math.cos(angle), y: center.y + ry * Math.sin(angle) }
  })
  return [...points, { ...points[0]! }]
}

/** From the upper left corner round to it again. */
export function rectPolyline(center: Vec2, size: Vec2): Vec2[] {
  const corners = rectCorners(center, size)
  return [...corners, corners[0]]
}
