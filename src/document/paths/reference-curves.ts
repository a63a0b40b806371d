import type { Vec2 } from '../records/value-types.ts'
import {
  contourCubics,
  type Cubic,
  cubicDerivative,
  cubicPoint,
  type ReadonlyContour,
  reversedCubic,
  subCurve,
} from './bezier.ts'
import { distanceToSegment, flattenContourAdaptive } from './flatten.ts'
import { PointIndex } from './point-index.ts'

interface Reference {
  closed: boolean
  cubics: Cubic[]
}

/** A point's place on a reference: the segment's index plus the parameter on it. */
export interface Projection {
  reference: Reference
  position: number
}

interface Sample {
  p: Vec2
  reference: Reference
  segment: number
}

/** The parameter of the nearest point on a curve, and its distance. */
function nearestOnCubic(cubic: Cubic, point: Vec2): { t: number; distance: number } {
  const distanceAt = (t: number) => {
    const { x, y } = cubicPoint(cubic, t)
    return Math.hypot(x - point.x, y - point.y)
  }
  let t = 0
  let distance = Infinity
  for (let k = 0; k <= 24; k++) {
    const sampled = distanceAt(k / 24)
    if (sampled < distance) {
      distance = sampled
      t = k / 24
    }
  }
  let low = Math.max(0, t - 1 / 24)
  let high = Math.min(1, t + 1 / 24)
  for (let step = 0; step < 40 && high - low > 1e-12; step++) {
    // Towards the nearest point the direction to it stands at a right angle to the curve.
    const { x, y } = cubicPoint(cubic, t)
    const d = cubicDerivative(cubic, t)
    const slope = (x - point.x) * d.x + (y - point.y) * d.y
    if (slope > 0) high = t
    else low = t
    const squared = d.x * d.x + d.y * d.y
    const next = squared > 0 ? t - slope / squared : -1
    const isInside = next > low && next < high
    if (isInside && Math.abs(next - t) < 1e-13) break
    t = isInside ? next : (low + high) / 2
  }
  return { t, distance: Math.min(distance, distanceAt(t)) }
}

/** Curves that polygons were cut out of, prepared for finding points on them. */
export class ReferenceCurves {
  readonly #samples: Sample[] = []
  readonly #index: PointIndex
  readonly #tolerance: number

  /** `shortest` is the shortest edge of a flattened curve. */
  constructor(contours: readonly ReadonlyContour[], tolerance: number, shortest: number) {
    for (const contour of contours) {
      const { closed, vertices } = contour
      if (vertices.length < 2) continue
      const reference = { closed, cubics: contourCubics(contour) }
      for (const { p, seg } of flattenContourAdaptive(vertices, tolerance, shortest, closed)) {
        this.#samples.push({ p, reference, segment: seg })
      }
    }
    this.#index = new PointIndex(this.#samples.map(({ p }) => p))
    this.#tolerance = tolerance
  }

  get isEmpty(): boolean {
    return this.#samples.length === 0
  }

  /** Where a point lies on any of the curves, if within the tolerance. */
  project(point: Vec2): Projection | null {
    const sample = this.#samples[this.#index.nearest(point)]
    return sample ? this.#projectNear(point, sample.reference, sample.segment) : null
  }

  /** Where a point lies on the curve of a point beside it, if it does: a crossing lies on two curves. */
  projectBeside(point: Vec2, { reference, position }: Projection): Projection | null {
    return this.#projectNear(point, reference, Math.min(Math.floor(position), reference.cubics.length - 1))
  }

  #projectNear(point: Vec2, reference: Reference, segment: number): Projection | null {
    const count = reference.cubics.length
    let best: Projection | null = null
    let bestDistance = Infinity
    for (const candidate of [segment, segment - 1, segment + 1]) {
      if (!reference.closed && (candidate < 0 || candidate >= count)) continue
      const wrapped = (candidate + count) % count
      const { t, distance } = nearestOnCubic(reference.cubics[wrapped]!, point)
      if (distance > this.#tolerance || distance >= bestDistance) continue
      bestDistance = distance
      best = { reference, position: wrapped + t }
      // The neighbours matter only to points near the vertices between them.
      if (candidate === segment && t > 0.02 && t < 0.98) break
    }
    return best
  }
}

/** The ways from one projection to another along their reference, the shorter first; negative ones run against it. */
export function waysBetween(from: Projection, to: Projection): number[] {
  if (from.reference !== to.reference) return []
  const { closed, cubics } = from.reference
  const way = to.position - from.position
  if (!closed) return [way]
  const round = way > 0 ? way - cubics.length : way + cubics.length
  return Math.abs(way) <= Math.abs(round) ? [way, round] : [round, way]
}

/** The parts of the reference's curves that a way covers, in the direction of the reference. */
function* partsAlong({ reference, position }: Projection, way: number) {
  const { cubics } = reference
  const end = Math.max(position, position + way)
  let segment = Math.floor(Math.min(position, position + way))
  let start = Math.min(position, position + way) - segment
  while (segment + 1e-6 < end) {
    const stop = Math.min(1, end - segment)
    const cubic = cubics[(segment + cubics.length) % cubics.length]!
    if (stop - start > 1e-6) yield { cubic, start, stop }
    segment++
    start = 0
  }
}

/** Whether the way that leads from one point to another stays beside the straight line between them. */
export function isWayStraight(from: Projection, way: number, a: Vec2, b: Vec2, tolerance: number): boolean {
  let isCovered = false
  for (const { cubic, start, stop } of partsAlong(from, way)) {
    isCovered = true
    for (let k = 0; k <= 4; k++) {
      const { x, y } = cubicPoint(cubic, start + ((stop - start) * k) / 4)
      if (distanceToSegment(x, y, a.x, a.y, b.x, b.y) > tolerance) return false
    }
  }
  return isCovered
}

/** The reference's curves from a projection on, in the direction of the way. */
export function curvesAlong(from: Projection, way: number): Cubic[] {
  const curves = Array.from(partsAlong(from, way), ({ cubic, start, stop }) => subCurve(cubic, start, stop))
  return way > 0 ? curves : curves.map(reversedCubic).reverse()
}
