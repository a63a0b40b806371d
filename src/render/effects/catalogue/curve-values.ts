import { clamp } from '../../../base/clamp.ts'
import type { PathValue, PropertyValue, Vec2 } from '../../../document/records/value-types.ts'

// Curves are open paths in the unit square, of which shaders read up to eight points.

export const CURVE_POINT_LIMIT = 8
/** Points closer together than this would make a step that no one can see or grab. */
export const LEAST_POINT_DISTANCE = 0.004

export function curvePath(...points: readonly Vec2[]): PathValue {
  return { closed: false, vertices: points.map((p) => ({ p, in: { x: 0, y: 0 }, out: { x: 0, y: 0 } })) }
}

/** Maps every value to itself. */
export function identityCurvePath(): PathValue {
  return curvePath({ x: 0, y: 0 }, { x: 1, y: 1 })
}

/** Shifts nothing: 0.5 is no change. */
export function flatVsCurvePath(): PathValue {
  return curvePath({ x: 0, y: 0.5 }, { x: 1, y: 0.5 })
}

function pointsOf(value: PropertyValue | undefined): Vec2[] {
  const vertices: unknown = typeof value === 'object' && 'vertices' in value ? value.vertices : null
  if (!Array.isArray(vertices)) return []
  return (vertices as readonly { p?: Vec2 }[])
    .flatMap(({ p }) => (p && Number.isFinite(p.x) && Number.isFinite(p.y) ? [p] : []))
    .map(({ x, y }) => ({ x: clamp(x, 0, 1), y: clamp(y, 0, 1) }))
    .sort((a, b) => a.x - b.x)
}

/** The points of a tone curve by position; a curve of fewer than two changes nothing. */
export function toneCurvePoints(value: PropertyValue | undefined): Vec2[] {
  const points = pointsOf(value).slice(0, CURVE_POINT_LIMIT)
  return points.length < 2 ? identityCurvePath().vertices.map(({ p }) => p) : points
}

/** What a tone curve makes of a level. The shaders' `curveAt` is the same rule, so that editors draw what is rendered. */
export function sampleCurve(points: readonly Vec2[], level: number): number {
  if (points.length < 2) return level
  const next = points.findIndex(({ x }) => level < x)
  if (next <= 0) return points.at(next)!.y
  const widthOf = (segment: number) => Math.max(points[segment + 1]!.x - points[segment]!.x, 1e-4)
  const slopeOf = (segment: number) => (points[segment + 1]!.y - points[segment]!.y) / widthOf(segment)
  function tangentAt(index: number): number {
    const before = slopeOf(Math.max(0, index - 1))
    const after = slopeOf(Math.min(points.length - 2, index))
    // The harmonic mean keeps the curve from swinging beyond its points.
    return before * after > 0 ? (2 * before * after) / (before + after) : 0
  }
  const [from, to, width] = [points[next - 1]!, points[next]!, widthOf(next - 1)]
  const s = (level - from.x) / width
  const bend = s * (s - 1) * ((s - 1) * tangentAt(next - 1) + s * tangentAt(next)) * width
  return from.y + s * s * (3 - 2 * s) * (to.y - from.y) + bend
}

/** The points of a shift curve, from edge to edge; one over hues ends where it begins. */
export function normalizeCurvePoints(value: PropertyValue | undefined, wraps: boolean): Vec2[] {
  const sorted = pointsOf(value)
  const apart = sorted.filter((point, index) => {
    const before = sorted[index - 1]
    return !before || point.x - before.x >= LEAST_POINT_DISTANCE
  })
  const kept = apart.slice(0, CURVE_POINT_LIMIT)
  const points = kept.length < 2 ? flatVsCurvePath().vertices.map(({ p }) => p) : kept
  return points.map(({ x, y }, index) => {
    if (index === 0) return { x: 0, y }
    return index < points.length - 1 ? { x, y } : { x: 1, y: wraps ? (points[0]?.y ?? y) : y }
  })
}
