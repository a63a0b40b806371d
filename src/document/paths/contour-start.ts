import type { Contour, PathValue, PathVertex, Vec2 } from '../records/value-types.ts'
import { contourCubics, cubicPoint, cubicsToVertices, subCurve } from './bezier.ts'
import { distanceToSegment, type ExtentBox, handleBox } from './flatten.ts'
import { nearestPointOnPath } from './nearest-point-on-path.ts'
import { listContours, rebuildPath } from './path-model.ts'

// Trims, waves and text are measured from the first vertex of a closed contour, so it has to stay in its place
// whatever is done to the outline.

/** Pixels within which a vertex that is there serves as the start. */
const SAME_PLACE = 0.01

const distance = (a: Vec2, b: Vec2) => Math.hypot(a.x - b.x, a.y - b.y)
const rotated = <Item>(items: readonly Item[], first: number) => [...items.slice(first), ...items.slice(0, first)]

/** The same closed curve, from a place on one of its segments. */
function startAt(vertices: readonly PathVertex[], segment: number, t: number): PathVertex[] {
  const [cut, ...others] = rotated(contourCubics({ closed: true, vertices }), segment)
  const start = cubicPoint(cut!, t)
  if (t < 0.5 && distance(start, cut![0]) < SAME_PLACE) return rotated(vertices, segment)
  if (distance(start, cut![3]) < SAME_PLACE) return rotated(vertices, segment + 1)
  return cubicsToVertices([subCurve(cut!, t, 1), ...others, subCurve(cut!, 0, t)], true)
}

/**
 * Closed contours, each begun at its point nearest to one of the places. Of several places on a contour the first
 * counts, and contours stand in the order of their places.
 */
export function startNear(
  contours: readonly PathVertex[][],
  places: readonly Vec2[],
  tolerance: number,
): PathVertex[][] {
  const started = contours.map((vertices) => {
    let best = { vertices, place: places.length, distance: Infinity, segment: 0, t: 0 }
    // The likeliest first, so that few of many places are measured.
    const box = handleBox([{ vertices }])
    const near = places.map((point, place) => ({ point, place, atLeast: distanceToSquare(point, box) }))
    for (const { point, place, atLeast } of near.sort((a, b) => a.atLeast - b.atLeast)) {
      if (best.distance <= Math.max(tolerance, atLeast)) break
      const found = nearestPointOnPath({ closed: true, vertices }, point)
      if (found && found.distance < best.distance) best = { ...found, vertices, place }
    }
    return best
  })
  return started
    .sort((a, b) => a.place - b.place || a.distance - b.distance)
    .map(({ vertices, segment, t }) => (vertices.length > 0 ? startAt(vertices, segment, t) : vertices))
}

function distanceToSquare({ x, y }: Vec2, { minX, minY, size }: ExtentBox): number {
  return Math.hypot(Math.max(0, minX - x, x - minX - size), Math.max(0, minY - y, y - minY - size))
}

/** Whether the vertex and all handles between the two others lie on the line that joins those. */
function isOnStraightEdge(from: PathVertex, vertex: PathVertex, to: PathVertex): boolean {
  return contourCubics({ closed: false, vertices: [from, vertex, to] })
    .flat()
    .every(({ x, y }) => distanceToSegment(x, y, from.p.x, from.p.y, to.p.x, to.p.y) < 1e-6)
}

/** The same closed curve, from the middle of its closing segment. */
export function startMidEdge(vertices: readonly PathVertex[]): PathVertex[] {
  const started = startAt(vertices, vertices.length - 1, 0.5)
  const [first, ...others] = started
  if (started.length === vertices.length || !isOnStraightEdge(others.at(-1)!, first!, others[0]!)) return started
  return [{ p: first!.p, in: { x: 0, y: 0 }, out: { x: 0, y: 0 } }, ...others]
}

/** Undoes `startMidEdge` on a straight edge; null for a contour that starts elsewhere. */
function withoutMidEdgeStart({ closed, vertices }: Contour): PathVertex[] | null {
  if (!closed || vertices.length < 5) return null
  const [start, next, last] = [vertices[0]!, vertices[1]!, vertices.at(-1)!]
  const isHalfway = Math.abs(distance(last.p, start.p) - distance(start.p, next.p)) < 1e-6
  if (!isHalfway || !isOnStraightEdge(last, start, next)) return null
  const doubled = ({ x, y }: Vec2) => ({ x: 2 * x, y: 2 * y })
  return [{ ...next, in: doubled(next.in) }, ...vertices.slice(2, -1), { ...last, out: doubled(last.out) }]
}

/**
 * Runs a change that works edge by edge. An edge that is only cut by the contour's start, as a rectangle's top edge
 * is, counts as one. The change keeps the contours and the segment that closes each.
 */
export function withWholeEdges(path: PathValue, change: (path: PathValue) => PathValue): PathValue {
  const contours = listContours(path).filter(({ vertices }) => vertices.length > 0)
  const whole = contours.map(withoutMidEdgeStart)
  if (whole.every((vertices) => vertices === null)) return change(path)
  const joined = rebuildPath(
    path,
    contours.map(({ closed, vertices }, index) => ({ closed, vertices: whole[index] ?? vertices })),
  )
  const changed = change(joined)
  if (changed === joined) return path
  const started = listContours(changed).map((contour, index) =>
    whole[index] ? { closed: true, vertices: startMidEdge(contour.vertices) } : contour,
  )
  return rebuildPath(changed, started)
}
