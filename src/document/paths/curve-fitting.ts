import type { Draft } from 'immer'
import type { PathVertex, Vec2 } from '../records/value-types.ts'
import {
  contourCubics,
  type Cubic,
  cubicPoint,
  cubicsToVertices,
  reversedCubic,
  straightCubic,
  subCurve,
} from './bezier.ts'
import { distanceToSegment, flattenContourAdaptive, type FlatPoint, handleBox } from './flatten.ts'
import { canEncloseArea } from './path-bounds.ts'
import { cornerVertex } from './path-model.ts'
import { PointIndex } from './point-index.ts'
import { curvesAlong, isWayStraight, type Projection, type ReferenceCurves, waysBetween } from './reference-curves.ts'
import { TOUCHING_DISTANCE } from './shared-points.ts'

// Polygons that were cut out of curves become curves again: each part that still lies on its old curve takes over
// that curve's piece.

function cornersAt(points: readonly Vec2[]): Draft<PathVertex>[] {
  return points.map(({ x, y }) => cornerVertex(x, y))
}

/** The part of one segment between two flattened points, of which either may be a vertex between two segments. */
function partBetween(from: FlatPoint, to: FlatPoint, cubics: readonly Cubic[], closed: boolean): Cubic | null {
  const count = cubics.length
  const starts = [from]
  const ends = [to]
  if (from.t === 1 && (closed || from.seg + 1 < count)) starts.push({ ...from, seg: (from.seg + 1) % count, t: 0 })
  if (to.t === 0 && (closed || to.seg > 0)) ends.push({ ...to, seg: (to.seg + count - 1) % count, t: 1 })
  for (const start of starts) {
    const end = ends.find(({ seg, t }) => seg === start.seg && t - start.t > 1e-7)
    if (end) return subCurve(cubics[start.seg]!, start.t, end.t)
  }
  return null
}

/** The points as vertices, with the handles of the reference wherever an edge follows one of its segments. */
export function fitToReferenceCurve(
  points: readonly Vec2[],
  reference: readonly PathVertex[],
  tolerance: number,
  shortest: number,
  closed = true,
): PathVertex[] {
  const vertices = cornersAt(points)
  const flat = flattenContourAdaptive(reference, tolerance, shortest, closed)
  if (flat.length < 2) return vertices
  const cubics = contourCubics({ closed, vertices: reference })
  const index = new PointIndex(flat.map(({ p }) => p))
  const nearest = points.map((point) => flat[index.nearest(point, 1.5 * tolerance)])
  const edges = closed ? points.length : points.length - 1
  for (let i = 0; i < edges; i++) {
    const next = (i + 1) % points.length
    const from = nearest[i]
    const to = nearest[next]
    if (!from || !to) continue
    const against = partBetween(to, from, cubics, closed)
    const piece = partBetween(from, to, cubics, closed) ?? (against && reversedCubic(against))
    if (!piece) continue
    const middle = cubicPoint(piece, 0.5)
    const a = points[i]!
    const b = points[next]!
    if (Math.hypot(middle.x - (a.x + b.x) / 2, middle.y - (a.y + b.y) / 2) > 2 * tolerance) continue
    vertices[i]!.out = { x: piece[1].x - piece[0].x, y: piece[1].y - piece[0].y }
    vertices[next]!.in = { x: piece[2].x - piece[3].x, y: piece[2].y - piece[3].y }
  }
  return vertices
}

/** Edges of a polygon that run along a reference. The way is negative when they run against it. */
interface Run {
  from: Projection
  way: number
  edges: number
}

/** Finds how far a closed polygon runs along the curves that it was cut out of. */
class RunFinder {
  readonly #points: readonly Vec2[]
  readonly #curves: ReferenceCurves
  readonly #tolerance: number
  readonly #projections: readonly (Projection | null)[]

  constructor(points: readonly Vec2[], curves: ReferenceCurves, tolerance: number) {
    this.#points = points
    this.#curves = curves
    this.#tolerance = tolerance
    this.#projections = points.map((point) => curves.project(point))
  }

  /** The longest run from a point on; null when its edge follows no reference. */
  from(index: number, longest: number): Run | null {
    const own = this.#projections[index % this.#points.length] ?? null
    // Where two curves cross, the next point tells which of them goes on.
    const next = this.#projections[(index + 1) % this.#points.length]
    const other = next && next.reference !== own?.reference ? this.#projectOnto(next, index) : null
    const [a, b] = [own, other].map((from) => from && this.#follow(from, index, longest))
    return (b && b.edges > (a?.edges ?? 0) ? b : a) ?? null
  }

  #projectOnto(beside: Projection, index: number): Projection | null {
    const at = index % this.#points.length
    const own = this.#projections[at]
    return own?.reference === beside.reference ? own : this.#curves.projectBeside(this.#points[at]!, beside)
  }

  #follow(from: Projection, index: number, longest: number): Run | null {
    const count = this.#points.length
    let way = 0
    let edges = 0
    for (let at = from; edges < longest; edges++) {
      const to = this.#projectOnto(at, index + edges + 1)
      if (!to) break
      const [start, end] = [this.#points[(index + edges) % count]!, this.#points[(index + edges + 1) % count]!]
      const step = waysBetween(at, to).find(
        (each) => way * each >= 0 && isWayStraight(at, each, start, end, this.#tolerance),
      )
      if (step === undefined || (edges === count - 1 && !isWholeWay(from, way + step))) break
      way += step
      at = to
    }
    return edges > 0 ? { from, way, edges } : null
  }
}

function straightened(cubic: Cubic): Cubic {
  const [from, a, b, to] = cubic
  const limit = Math.max(1e-9, 1e-9 * Math.hypot(to.x - from.x, to.y - from.y))
  const isStraight = [a, b].every(({ x, y }) => distanceToSegment(x, y, from.x, from.y, to.x, to.y) <= limit)
  return isStraight ? straightCubic(from, to) : cubic
}

/** Leaves out curves that only lead from a corner to one that it touches. */
function withoutPoints(cubics: readonly Cubic[]): Cubic[] {
  return cubics.filter(([from, , , to]) => Math.hypot(to.x - from.x, to.y - from.y) > TOUCHING_DISTANCE)
}

/** Whether a way leads round its whole reference, and not only across a narrow part of it back to where it began. */
function isWholeWay({ reference, position }: Projection, way: number): boolean {
  const rest = reference.cubics.length - Math.abs(way)
  const end = { reference, position: position + way }
  return rest <= 0 || withoutPoints(curvesAlong(end, Math.sign(way) * rest)).length === 0
}

/**
 * The closed polygon as few curves, taken from the references that it was cut out of. Parts that follow none of them
 * stay straight.
 */
export function fitSmoothPath(points: readonly Vec2[], curves: ReferenceCurves, tolerance: number): PathVertex[] {
  const corners = cornersAt(points)
  if (points.length < 3 || curves.isEmpty) return corners
  const count = points.length
  const runs = new RunFinder(points, curves, tolerance)
  const first = runs.from(0, count)
  const cubics: Cubic[] = []
  if (first?.edges === count) {
    const { from, way } = first
    cubics.push(...curvesAlong({ ...from, position: 0 }, Math.sign(way) * from.reference.cubics.length))
  } else {
    // The first run ends where a vertex must be anyway: a start there cuts no curve in two.
    const start = first?.edges ?? 0
    for (let i = start; i < start + count;) {
      const run = runs.from(i, start + count - i)
      if (run) cubics.push(...curvesAlong(run.from, run.way).map(straightened))
      else cubics.push(straightCubic(points[i % count]!, points[(i + 1) % count]!))
      i += run?.edges ?? 1
    }
  }
  const vertices = cubicsToVertices(withoutPoints(cubics), true)
  if (!canEncloseArea(vertices)) return corners
  const { size } = handleBox([{ vertices: corners }])
  const withoutStubs = ({ x, y }: Vec2) => (Math.hypot(x, y) <= 1e-6 * size ? { x: 0, y: 0 } : { x, y })
  return vertices.map((vertex) => ({ p: vertex.p, in: withoutStubs(vertex.in), out: withoutStubs(vertex.out) }))
}
