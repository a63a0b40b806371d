/*
 * Estimates where a layer's picture can show after an effect that moves its pixels about. A caller
 * looks up a rule by effect id in `DISTORTED_BOUNDS` and hands it a job with the same bounds
 * twice, in the bounds' own pixels and in layer pixels. The rules derive a shape from the effect's
 * params, mostly in layer pixels, and `space.matrix` carries it back, through `uniteLocal` or
 * within the rule's own arithmetic. Results are united with the bounds from before, so they grow
 * or stay as they are, except for a bend without a direction.
 */
import type { EvaluatedEffect, EvaluatedParams } from '../../../document/evaluation/frame-types.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import { asFinite, asPoint } from '../../effects/catalogue/param-values.ts'
import {
  type Bounds,
  boundsAround,
  boundsOfPoints,
  cornersOf,
  intersectBounds,
  mapBounds,
  moveBounds,
  uniteBounds,
} from '../../../document/geometry/bounds.ts'
import { basic3DBounds, cornerPinBounds } from './quad-bounds.ts'
import { linearArrayBounds, radialArrayBounds } from './repeated-bounds.ts'
import { warpedBounds } from './warped-bounds.ts'
import type { Affine2D } from '../../../document/geometry/geometry-types.ts'

/** Where bounds are measured while effects change them. */
export interface EffectSpace {
  /** From layer pixels to those of the bounds. */
  readonly matrix: Affine2D
  /** The bounds' pixels per composition pixel. */
  readonly scale: number
  /** The layer's content before its effects. */
  readonly content: Bounds
  /** In layer pixels. */
  readonly contentSize: Vec2
  /** The layer's origin unless it is given. */
  readonly contentCenter?: Vec2
  /** As far as effects count that may draw anywhere; nothing without it. */
  readonly visible: Bounds | null
  /** The layer's effects, for those that follow one of its masks. */
  readonly effects?: readonly EvaluatedEffect[]
}

// Where a picture can show after effects that move its pixels within the layer.

interface DistortionJob {
  /**
   * In the pixels that `space.matrix` leads to, as is the result of a rule.
   */
  before: Bounds
  /** The same in layer pixels. */
  local: Bounds
  params: EvaluatedParams
  space: EffectSpace
}

const ORIGIN: Vec2 = { x: 0, y: 0 }

/** The layer's rectangle, on which effects work that don't have a centre of their own. */
function contentOf({ space }: DistortionJob): Bounds {
  return boundsAround(space.contentCenter ?? ORIGIN, space.contentSize.x, space.contentSize.y)
}

/**
 * The `local` given here is the new shape in layer pixels, not the job's own `local`. Uniting with
 * `before` keeps what the effect leaves in place.
 */
function uniteLocal({ before, space }: DistortionJob, local: Bounds): Bounds {
  return uniteBounds(before, mapBounds(space.matrix, local))
}

/** The corners moved away from a point, or towards it. */
function scaledAbout(local: Bounds, center: Vec2, factor: number): Bounds {
  const move = ({ x, y }: Vec2) => ({ x: center.x + (x - center.x) * factor, y: center.y + (y - center.y) * factor })
  return boundsOfPoints(cornersOf(local).map(move))
}

/** The least and greatest a·cos + b·sin for angles up to `half` on both sides of 0. */
function sweptRange(a: number, b: number, half: number): readonly [min: number, max: number] {
  // The sum is a single wave, size·cos(angle − peak), so its greatest value is `size` at `peak`
  // and its least is −`size` half a turn away. Those count only if the sweep passes them;
  // otherwise the ends decide. For a 3, b 4 and half π/2, the peak at 0.93 is within and the
  // maximum is 5, but the opposite point is not, and the minimum is −4 at the angle −π/2.
  const size = Math.hypot(a, b)
  const peak = Math.atan2(b, a)
  const [from, to] = [a * Math.cos(half) - b * Math.sin(half), a * Math.cos(half) + b * Math.sin(half)]
  // Wraps the angle into −π to π before comparing, since `peak + Math.PI` can go past half a turn.
  const isWithin = (angle: number) => Math.abs(Math.atan2(Math.sin(angle), Math.cos(angle))) <= half
  return [isWithin(peak + Math.PI) ? -size : Math.min(from, to, a), isWithin(peak) ? size : Math.max(from, to, a)]
}

/** The layer's corners turned about a point, up to `half` to both sides. */
function turnedAbout({ before, local, space }: DistortionJob, center: Vec2, half: number): Bounds {
  const [a, b, c, d, e, f] = space.matrix
  // The centre in the bounds' pixels. The corners below are offsets from it, so the matrix's e and
  // f must come in here and nowhere else.
  const middle = { x: a * center.x + c * center.y + e, y: b * center.x + d * center.y + f }
  return cornersOf(local).reduce((all, corner) => {
    const [x, y] = [corner.x - center.x, corner.y - center.y]
    // An offset x, y turned by t becomes x·cos t − y·sin t, x·sin t + y·cos t. Put through the
    // matrix and sorted by cos t and sin t, that leaves the two factors `sweptRange` takes.
    const [minX, maxX] = sweptRange(a * x + c * y, c * x - a * y, half)
    const [minY, maxY] = sweptRange(b * x + d * y, d * x - b * y, half)
    const swept = { minX: middle.x + minX, minY: middle.y + minY, maxX: middle.x + maxX, maxY: middle.y + maxY }
    return uniteBounds(all, swept)
  }, before)
}

function radialBlurBounds(job: DistortionJob): Bounds {
  const { before, local, params, space } = job
  const amount = asFinite(params['amount'], 20)
  if (asFinite(params['repeatEdge']) > 0.5 || amount < 0.001) return before
  const center = asPoint(params['center'])
  // Here `amount` is the whole sweep in degrees, half of it to either side: 20 gives 10 degrees,
  // about 0.175. From 360 on, the sweep is a full turn.
  if (asFinite(params['type']) < 0.5) return turnedAbout(job, center, Math.min(Math.PI, (amount * Math.PI) / 360))
  // At 100 the divisor below becomes 0 and past it negative, so there is no finite reach to
  // compute and the visible area stands in.
  if (amount >= 100) return space.visible ? uniteBounds(before, space.visible) : before
  // An amount of 20 puts corners at 1.25 times their distance from the centre, 50 at twice.
  return uniteLocal(job, scaledAbout(local, center, 1 / (1 - amount / 100)))
}

function zoomBlurBounds(job: DistortionJob): Bounds {
  const { before, local, params } = job
  const amount = asFinite(params['amount'], 20)
  if (asFinite(params['repeatEdge']) > 0.5 || Math.abs(amount) < 0.001) return before
  // 20 gives 1.2 and −50 gives 1 / 1.5, about 0.67. The second form has a divisor of at least 1,
  // so it can't divide by 0. A factor below 1 still matters when the centre lies outside the
  // layer, as the corners then move out towards it.
  const factor = amount > 0 ? 1 + amount / 100 : 1 / (1 - amount / 100)
  return uniteLocal(job, scaledAbout(local, asPoint(params['center']), factor))
}

/** The layer rolled about a line that stands at a right angle to the way from start to end. */
function bendBounds(job: DistortionJob): Bounds {
  const { before, local, params, space } = job
  const bend = asFinite(params['bend'])
  if (Math.abs(bend) < 0.001) return before
  const start = asPoint(params['start'], { x: 0, y: 150 })
  const end = asPoint(params['end'], { x: 0, y: -150 })
  const length = Math.hypot(end.x - start.x, end.y - start.y)
  // Without a distance between the points there is no direction, and the divisions below would
  // give NaN.
  if (length < 0.001) return mapBounds(space.matrix, local)
  // The radius at which an arc of `length` spans `bend` degrees: 300 pixels and 90 degrees give
  // about 191. It takes the sign of `bend`, which puts the centre on one side of the line or the
  // other.
  const radius = (length * 180) / (bend * Math.PI)
  const along = { x: (end.x - start.x) / length, y: (end.y - start.y) / length }
  const across = { x: -along.y, y: along.x }
  const corners = cornersOf(local).map(({ x, y }) => {
    const [dx, dy] = [x - start.x, y - start.y]
    return { along: dx * along.x + dy * along.y, across: dx * across.x + dy * across.y }
  })
  // The corner farthest along decides the angle, which is then used in both directions, so the
  // result may be larger than the bent layer. Past half a turn the circle is complete.
  const half = Math.min(Math.PI, Math.max(...corners.map((corner) => Math.abs(corner.along / radius))))
  // Signed distances from the centre of the roll, measured along `across`; a point on the line
  // through start and end has −radius.
  const radii = corners.map((corner) => corner.across - radius)
  const center = { x: start.x + across.x * radius, y: start.y + across.y * radius }
  const [a, b, c, d, e, f] = space.matrix
  const rangeOf = (p: number, q: number) => {
    const swept = sweptRange(p * across.x + q * across.y, p * along.x + q * along.y, half)
    // The radii can have either sign, so the least product may come from either end of the sweep.
    // All four are compared.
    const ends = swept.flatMap((side) => [side * Math.min(...radii), side * Math.max(...radii)])
    return [Math.min(...ends), Math.max(...ends)] as const
  }
  const [minX, maxX] = rangeOf(a, c)
  const [minY, maxY] = rangeOf(b, d)
  const middle = { x: a * center.x + c * center.y + e, y: b * center.x + d * center.y + f }
  const bent = { minX: middle.x + minX, minY: middle.y + minY, maxX: middle.x + maxX, maxY: middle.y + maxY }
  return uniteBounds(before, bent)
}

function fisheyeBounds(job: DistortionJob): Bounds {
  const { before, params, space } = job
  if (Math.abs(asFinite(params['convergence'], 100)) < 0.01) return before
  // Half the side of the square the effect fills, from the content's shorter side: 200 by 100 at
  // size 50 gives 50, thus a square of 100.
  const half = (Math.min(space.contentSize.x, space.contentSize.y) * Math.max(0.1, asFinite(params['size'], 50))) / 100
  return uniteLocal(job, boundsAround(asPoint(params['center']), 2 * half, 2 * half))
}

function mirrorBounds(job: DistortionJob): Bounds {
  const { local, params } = job
  const center = asPoint(params['center'])
  const angle = (asFinite(params['angle']) * Math.PI) / 180
  const normal = { x: Math.cos(angle), y: Math.sin(angle) }
  const reflected = cornersOf(local).map(({ x, y }) => {
    // Signed distance from the mirror line. Going back twice that far along the normal lands on
    // the reflection: at angle 0 and centre 0, x 30 becomes −30.
    const distance = (x - center.x) * normal.x + (y - center.y) * normal.y
    return { x: x - 2 * distance * normal.x, y: y - 2 * distance * normal.y }
  })
  return uniteLocal(job, boundsOfPoints(reflected))
}

function bulgeBounds({ before, params, space }: DistortionJob): Bounds {
  if (Math.abs(asFinite(params['height'], 1)) < 1e-4) return before
  const center = asPoint(params['center'])
  const rx = Math.max(1, asFinite(params['hRadius'], 200))
  const ry = Math.max(1, asFinite(params['vRadius'], 200))
  const [a, b, c, d, e, f] = space.matrix
  const middle = { x: a * center.x + c * center.y + e, y: b * center.x + d * center.y + f }
  // An ellipse under an affine matrix reaches hypot(a·rx, c·ry) to either side and hypot(b·rx,
  // d·ry) up and down, which is tighter than mapping its box when the layer is turned.
  const ellipse = boundsAround(middle, 2 * Math.hypot(a * rx, c * ry), 2 * Math.hypot(b * rx, d * ry))
  // A bulge that doesn't meet the picture has no pixels to move.
  return intersectBounds(before, ellipse) ? uniteBounds(before, ellipse) : before
}

function warpBounds(job: DistortionJob): Bounds {
  const { contentSize, contentCenter: { x, y } = ORIGIN } = job.space
  if (contentSize.x < 1 || contentSize.y < 1) return job.before
  // The bounds are moved so that the content's centre is the origin while `warpedBounds` works,
  // and moved back afterwards.
  return uniteLocal(job, moveBounds(warpedBounds(moveBounds(job.local, -x, -y), job.params, contentSize), x, y))
}

function extendBounds(job: DistortionJob): Bounds {
  const { minX, minY, maxX, maxY } = contentOf(job)
  // The names on the left follow the order of the ids. Negative settings count as 0, so the
  // rectangle can't shrink.
  const [right, left, down, up] = ['expandRight', 'expandLeft', 'expandDown', 'expandUp'].map((id) =>
    Math.max(0, asFinite(job.params[id])),
  )
  return uniteLocal(job, { minX: minX - left!, minY: minY - up!, maxX: maxX + right!, maxY: maxY + down! })
}

/** What is drawn out beyond the horizon can show anywhere. */
const onQuad =
  (boundsOf: typeof cornerPinBounds) =>
  (job: DistortionJob): Bounds => {
    const shown = boundsOf(job.local, contentOf(job), job.params)
    if (shown) return uniteLocal(job, shown)
    return job.space.visible ? uniteBounds(job.before, job.space.visible) : job.before
  }

export const DISTORTED_BOUNDS: ReadonlyMap<string, (job: DistortionJob) => Bounds> = new Map([
  ['radial-blur', radialBlurBounds],
  ['zoom-blur', zoomBlurBounds],
  ['bend', bendBounds],
  ['fisheye', fisheyeBounds],
  ['mosaic', (job) => uniteLocal(job, contentOf(job))],
  ['warp', warpBounds],
  ['mirror', mirrorBounds],
  ['bulge', bulgeBounds],
  ['tile-edges', extendBounds],
  ['corner-pin', onQuad(cornerPinBounds)],
  ['basic-3d', onQuad(basic3DBounds)],
  ['linear-array', (job) => uniteLocal(job, linearArrayBounds(job.local, job.params))],
  ['radial-array', (job) => uniteLocal(job, radialArrayBounds(job.local, job.params))],
])
