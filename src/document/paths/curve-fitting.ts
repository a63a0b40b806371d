import type { PathVertex, Vec2 } from '../records/value-types.ts'
import {
  contourCubics,
  type Cubic,
  cubicPoint,
  cubicsToVertices,
  type ReadonlyContour,
  straightCubic,
  subCurve,
} from './bezier.ts'
import { distanceToSegment, flattenContourAdaptive, flatteningTolerance, type FlatPoint, handleBox } from './flatten.ts'
import { canEncloseArea } from './path-bounds.ts'
import { cornerVertex } from './path-model.ts'
import { PointIndex } from './point-index.ts'
import { curvesBetween, type Projection, ReferenceCurves, wayForward } from './reference-curves.ts'

// Polygons that were cut out of curves become curves again: each part that still lies on its old curve takes over
// that curve's piece.

function cornersAt(points: readonly Vec2[]): PathVertex[] {
  return points.map(({ x, y }) => cornerVertex(x, y))
}

/** Where one flattened edge lies on its segment, also when it starts or ends at a vertex between two segments. */
function edgeOnSegment(from: FlatPoint, to: FlatPoint, count: number, closed: boolean) {
  const starts = [from]
  const ends = [to]
  if (from.t === 1 && (closed || from.seg + 1 < count)) starts.push({ ...from, seg: (from.seg + 1) % count, t: 0 })
  if (to.t === 0 && (closed || to.seg > 0)) ends.push({ ...to, seg: (to.seg + count - 1) % count, t: 1 })
  for (const start of starts) {
    const end = ends.find(({ seg, t }) => seg === start.seg && t - start.t > 1e-7)
    if (end) return { segment: start.seg, start: start.t, end: end.t }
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
    const edge = from && to && edgeOnSegment(from, to, cubics.length, closed)
    if (!edge) continue
    const piece = subCurve(cubics[edge.segment]!, edge.start, edge.end)
    const middle = cubicPoint(piece, 0.5)
    const a = points[i]!
    const b = points[next]!
    if (Math.hypot(middle.x - (a.x + b.x) / 2, middle.y - (a.y + b.y) / 2) > 2 * tolerance) continue
    vertices[i]!.out = { x: piece[1].x - piece[0].x, y: piece[1].y - piece[0].y }
    vertices[next]!.in = { x: piece[2].x - piece[3].x, y: piece[2].y - piece[3].y }
  }
  return vertices
}

function isNearPolyline(curves: readonly Cubic[], line: readonly Vec2[], distance: number): boolean {
  return curves.every((curve) =>
    [0.25, 0.5, 0.75].every((t) => {
      const { x, y } = cubicPoint(curve, t)
      for (let i = 1; i < line.length; i++) {
        const a = line[i - 1]!
        const b = line[i]!
        if (distanceToSegment(x, y, a.x, a.y, b.x, b.y) <= distance) return true
      }
      return false
    }),
  )
}

/** An edge of a polygon that runs along a reference. */
interface EdgeOnCurve {
  from: Projection
  to: Projection
  way: number
}

/** For the edge from each point to the next; null where it follows no reference. */
function edgesOnCurves(points: readonly Vec2[], curves: ReferenceCurves): (EdgeOnCurve | null)[] {
  const projections = points.map((point) => curves.project(point))
  const along = (from?: Projection | null, to?: Projection | null) => {
    const way = wayForward(from, to)
    return from && to && way !== null ? { from, to, way } : null
  }
  return points.map((point, index) => {
    const next = (index + 1) % points.length
    const [from, to] = [projections[index], projections[next]]
    return (
      along(from, to) ??
      along(from, from && curves.projectBeside(points[next]!, from)) ??
      along(to && curves.projectBeside(point, to), to)
    )
  })
}

/** The longest stretch of edges from `start` that one run of reference curves can stand for. */
function fitSpan(
  points: readonly Vec2[],
  onCurves: readonly (EdgeOnCurve | null)[],
  start: number,
  longest: number,
  tolerance: number,
): { curves: Cubic[]; edges: number } | null {
  const count = points.length
  const first = onCurves[start]
  if (!first) return null
  let run = 1
  while (run < longest && onCurves[start + run]?.from === onCurves[start + run - 1]!.to) run++
  for (let edges = run; edges > 0; edges--) {
    const way = onCurves.slice(start, start + edges).reduce((sum, edge) => sum + edge!.way, 0)
    const curves = curvesBetween(first.from, way)
    const line = Array.from({ length: edges + 1 }, (_, i) => points[(start + i) % count]!)
    if (curves.length > 0 && isNearPolyline(curves, line, 2 * tolerance)) return { curves, edges }
  }
  return null
}

/** The ring from a point on that must be a vertex anyway, so that its start doesn't cut a curve in two. */
export function startingAtCorner(points: readonly Vec2[], curves: ReferenceCurves): readonly Vec2[] {
  const edges = edgesOnCurves(points, curves)
  const corner = edges.findIndex((edge, index) => !edge || edge.from !== edges.at(index - 1)?.to)
  return corner > 0 ? [...points.slice(corner), ...points.slice(0, corner)] : points
}

function straightened(cubic: Cubic): Cubic {
  const [from, a, b, to] = cubic
  const limit = Math.max(1e-9, 1e-9 * Math.hypot(to.x - from.x, to.y - from.y))
  const isStraight = [a, b].every(({ x, y }) => distanceToSegment(x, y, from.x, from.y, to.x, to.y) <= limit)
  return isStraight ? straightCubic(from, to) : cubic
}

/** Leaves out curves that are no longer than a rounding error. */
function withoutPoints(cubics: readonly Cubic[]): Cubic[] {
  return cubics.filter(([from, , , to]) => Math.hypot(to.x - from.x, to.y - from.y) > 1e-6)
}

export interface SmoothPathOptions {
  closed?: boolean
  /** How far the curves may be from the points. */
  tolerance?: number
  /** The shortest edge of a flattened curve. */
  epsilon?: number
}

/**
 * The polygon as few curves, taken from the references that it was cut out of. Parts that follow none of them stay
 * straight. Many polygons may share one `ReferenceCurves`.
 */
export function fitSmoothPath(
  points: readonly Vec2[],
  references: readonly ReadonlyContour[] | ReferenceCurves,
  options: SmoothPathOptions = {},
): PathVertex[] {
  const corners = cornersAt(points)
  if (points.length < 3) return corners
  const { closed = true } = options
  const { size } = handleBox([{ vertices: corners }])
  const tolerance = options.tolerance ?? flatteningTolerance(size)
  const curves =
    references instanceof ReferenceCurves
      ? references
      : new ReferenceCurves(references, tolerance, options.epsilon ?? Math.max(1e-5, 1e-7 * size))
  if (curves.isEmpty) return corners
  const onCurves = edgesOnCurves(points, curves)

  const edgeCount = closed ? points.length : points.length - 1
  const cubics: Cubic[] = []
  for (let i = 0; i < edgeCount;) {
    const span = fitSpan(points, onCurves, i, Math.min(edgeCount - i, closed ? edgeCount - 1 : edgeCount), tolerance)
    if (span) cubics.push(...span.curves.map(straightened))
    else cubics.push(straightCubic(points[i]!, points[(i + 1) % points.length]!))
    i += span?.edges ?? 1
  }
  const vertices = cubicsToVertices(withoutPoints(cubics), closed)
  if (closed ? !canEncloseArea(vertices) : vertices.length < 2) return corners
  const withoutStubs = ({ x, y }: Vec2) => (Math.hypot(x, y) <= 1e-6 * size ? { x: 0, y: 0 } : { x, y })
  return vertices.map((vertex) => ({ p: vertex.p, in: withoutStubs(vertex.in), out: withoutStubs(vertex.out) }))
}
