import type { Vec2 } from '../records/value-types.ts'
import { contourCubics, type Cubic, cubicDerivative, cubicPoint, type ReadonlyContour, subCurve } from './bezier.ts'
import { flattenContourAdaptive } from './flatten.ts'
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

/** How far one projection lies before another along their reference; null when the way leads back. */
export function wayForward(from: Projection | null | undefined, to: Projection | null | undefined): number | null {
  if (!from || !to || from.reference !== to.reference) return null
  const { closed, cubics } = from.reference
  let way = to.position - from.position
  if (closed && way < 0) way += cubics.length
  return way > 1e-9 && (!closed || way <= cubics.length / 2) ? way : null
}

/** The reference's curves from one projection to a later one. */
export function curvesBetween(from: Projection, way: number): Cubic[] {
  const { cubics } = from.reference
  const curves: Cubic[] = []
  const end = from.position + way
  let segment = Math.floor(from.position)
  let start = from.position - segment
  while (segment + 1e-6 < end) {
    const stop = Math.min(1, end - segment)
    if (stop - start > 1e-6) curves.push(subCurve(cubics[segment % cubics.length]!, start, stop))
    segment++
    start = 0
  }
  return curves
}
