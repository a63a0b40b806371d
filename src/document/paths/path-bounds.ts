import type { Bounds } from '../geometry/bounds.ts'
import type { StrokePosition } from '../records/layer-types.ts'
import type { FillRule, PathValue, PathVertex } from '../records/value-types.ts'
import { distinctPoints, flattenPathContours } from './flatten.ts'
import { listContours } from './path-model.ts'
import { maxMiterRatio, strokeBoundsWidth } from './stroke-geometry.ts'

export function pathFillRule(path: PathValue): FillRule {
  return path.fillRule === 'evenodd' ? 'evenodd' : 'nonzero'
}

/** Whether vertices can enclose an area: three of them, or two with a handle. */
export function canEncloseArea(vertices: readonly PathVertex[]): boolean {
  if (vertices.length !== 2) return vertices.length > 2
  return vertices.some((vertex) =>
    [vertex.in.x, vertex.in.y, vertex.out.x, vertex.out.y].some((component) => Math.abs(component) > 1e-6),
  )
}

/** Whether some contour can enclose an area. */
export function pathHasArea(path: PathValue): boolean {
  return listContours(path).some((contour) => canEncloseArea(contour.vertices))
}

function includePoint(bounds: Bounds, x: number, y: number): void {
  if (x < bounds.minX) bounds.minX = x
  if (x > bounds.maxX) bounds.maxX = x
  if (y < bounds.minY) bounds.minY = y
  if (y > bounds.maxY) bounds.maxY = y
}

/** Calls back with the value at each turning point of one axis of a cubic, without its ends. */
function visitExtrema(p0: number, p1: number, p2: number, p3: number, visit: (value: number) => void): void {
  const a = p3 - 3 * p2 + 3 * p1 - p0
  const b = 2 * (p2 - 2 * p1 + p0)
  const c = p1 - p0
  const visitRoot = (t: number) => {
    if (!(t > 0 && t < 1)) return
    const s = 1 - t
    visit(s * s * s * p0 + 3 * s * s * t * p1 + 3 * s * t * t * p2 + t * t * t * p3)
  }
  if (Math.abs(a) < 1e-9) {
    if (Math.abs(b) >= 1e-9) visitRoot(-c / b)
    return
  }
  const discriminant = b * b - 4 * a * c
  if (discriminant < 0) return
  // Of the two usual formulas, each root takes the one that doesn't subtract nearly equal numbers.
  const root = Math.sqrt(discriminant)
  const q = -(b + (b < 0 ? -root : root)) / 2
  visitRoot(q / a)
  if (q !== 0) visitRoot(c / q)
}

function includeSegment(bounds: Bounds, from: PathVertex, to: PathVertex): void {
  const { x, y } = from.p
  if (from.out.x !== 0 || to.in.x !== 0) {
    visitExtrema(x, x + from.out.x, to.p.x + to.in.x, to.p.x, (value) => includePoint(bounds, value, y))
  }
  if (from.out.y !== 0 || to.in.y !== 0) {
    visitExtrema(y, y + from.out.y, to.p.y + to.in.y, to.p.y, (value) => includePoint(bounds, x, value))
  }
}

/** The smallest box round the curves themselves, not their handles. Null without vertices. */
export function exactPathBounds(path: PathValue): Bounds | null {
  const bounds = { minX: Infinity, minY: Infinity, maxX: -Infinity, maxY: -Infinity }
  for (const { closed, vertices } of listContours(path)) {
    for (const [i, vertex] of vertices.entries()) {
      includePoint(bounds, vertex.p.x, vertex.p.y)
      const next = vertices[i + 1] ?? (closed ? vertices[0] : undefined)
      if (next) includeSegment(bounds, vertex, next)
    }
  }
  return bounds.minX <= bounds.maxX ? bounds : null
}

/** A stroke can lie on one side only when every contour is closed. */
export function effectiveStrokePosition(path: PathValue, position: StrokePosition | undefined): StrokePosition {
  if (position !== 'inside' && position !== 'outside') return 'center'
  return listContours(path).every((contour) => contour.closed) ? position : 'center'
}

/** Whether corners are mitred; without a join of its own, a stroke takes it from its cap. */
export function isMiterJoin(cap: string | undefined, join: string | undefined): boolean {
  return join ? join === 'miter' : cap !== undefined && cap !== 'round'
}

export function strokedPathBounds(
  path: PathValue,
  strokeWidth: number,
  cap: string | undefined,
  join: string | undefined,
  position: StrokePosition | undefined,
): Bounds | null {
  const bounds = exactPathBounds(path)
  if (!bounds) return null
  const width = strokeBoundsWidth(strokeWidth, effectiveStrokePosition(path, position))
  if (!(width > 0.01)) return bounds
  let ratio = 1
  if (isMiterJoin(cap, join)) {
    for (const contour of flattenPathContours(path)) {
      ratio = Math.max(ratio, maxMiterRatio(distinctPoints(contour), contour.closed))
    }
  }
  const growth = (width / 2) * ratio
  return {
    minX: bounds.minX - growth,
    minY: bounds.minY - growth,
    maxX: bounds.maxX + growth,
    maxY: bounds.maxY + growth,
  }
}
