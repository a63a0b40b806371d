import type { Contour, PathValue, PathVertex, Vec2 } from '../records/value-types.ts'
import { contourCubics, subCurve } from './bezier.ts'
import { cornerVertex, listContours, locateVertex, rebuildPath, segmentAtIndex } from './path-model.ts'

// Nothing here changes the path that it is given. Vertices and segments are counted through all contours.

const NONE: Readonly<Vec2> = { x: 0, y: 0 }

const scaled = ({ x, y }: Vec2, factor: number): Vec2 => ({ x: x * factor, y: y * factor })
const between = (from: Vec2, to: Vec2): Vec2 => ({ x: to.x - from.x, y: to.y - from.y })
const lengthOf = ({ x, y }: Vec2) => Math.hypot(x, y)

/** Whether a handle is long enough to count. */
export function hasHandle({ x, y }: Vec2): boolean {
  return Math.hypot(x, y) > 1e-6
}

/** The path with one contour put in place of another; null takes it away. */
function withContour(path: PathValue, index: number, contour: Contour | null): PathValue {
  return rebuildPath(path, listContours(path).toSpliced(index, 1, ...(contour ? [contour] : [])))
}

/**
 * The path without one vertex: its neighbours' handles grow to bridge the gap. A contour with too few vertices left
 * goes as a whole. Null when there is no such vertex, or nothing would remain.
 */
export function deletePathVertex(path: PathValue, index: number): PathValue | null {
  const place = locateVertex(path, index)
  if (!place) return null
  const { closed, vertices } = listContours(path)[place.contour]!
  const at = place.local
  if (vertices.length <= (closed ? 3 : 2)) {
    const rest = withContour(path, place.contour, null)
    return rest.vertices.length > 0 ? rest : null
  }
  const kept = vertices.toSpliced(at, 1)
  if (!closed && at === 0) kept[0] = { ...kept[0]!, in: { ...NONE } }
  else if (!closed && at === kept.length) kept[at - 1] = { ...kept[at - 1]!, out: { ...NONE } }
  else bridgeGap(kept, at, vertices[at]!.p)
  return withContour(path, place.contour, { closed, vertices: kept })
}

/** `at` is the index of the vertex after the gap. */
function bridgeGap(vertices: PathVertex[], at: number, missing: Vec2) {
  const before = (at + vertices.length - 1) % vertices.length
  const after = at % vertices.length
  const from = vertices[before]!
  const to = vertices[after]!
  const way = lengthOf(between(from.p, missing)) + lengthOf(between(missing, to.p))
  const factor = way > 1e-6 ? Math.min(2, lengthOf(between(from.p, to.p)) / way + 1) : 1
  vertices[before] = { ...from, out: scaled(from.out, factor) }
  vertices[after] = { ...vertices[after]!, in: scaled(to.in, factor) }
}

/** The path with a vertex more on one of its segments, at the curve's parameter `t`. The curve keeps its shape. */
export function insertVertexOnSegment(path: PathValue, segment: number, t: number): PathValue | null {
  const place = segmentAtIndex(path, segment)
  const contour = place && listContours(path)[place.contour]
  if (!contour) return null
  const cubic = contourCubics(contour)[place.local]!
  const [start, startControl, arriving, middle] = subCurve(cubic, 0, t)
  const [, leaving, endControl, end] = subCurve(cubic, t, 1)
  const vertices = [...contour.vertices]
  const next = (place.local + 1) % vertices.length
  vertices[place.local] = { ...vertices[place.local]!, out: between(start, startControl) }
  vertices[next] = { ...vertices[next]!, in: between(end, endControl) }
  vertices.splice(place.local + 1, 0, { p: middle, in: between(middle, arriving), out: between(middle, leaving) })
  return withContour(path, place.contour, { closed: contour.closed, vertices })
}

/** The path with a corner more at the end of its last contour. */
export function appendVertex(path: PathValue, { x, y }: Vec2): PathValue {
  const last = listContours(path).length - 1
  const { closed, vertices } = listContours(path)[last]!
  return withContour(path, last, { closed, vertices: [...vertices, cornerVertex(x, y)] })
}

export function closeLastContour(path: PathValue): PathValue {
  const last = listContours(path).length - 1
  return withContour(path, last, { closed: true, vertices: listContours(path)[last]!.vertices })
}

interface ContourEnds {
  first: number
  last: number
  closed: boolean
  count: number
}

/** Of the contour that is drawn on; null while that is empty. */
export function lastContourEnds(path: PathValue): ContourEnds | null {
  const contours = listContours(path)
  const { closed, vertices } = contours.at(-1)!
  const first = contours.slice(0, -1).reduce((sum, contour) => sum + contour.vertices.length, 0)
  return vertices.length > 0 ? { first, last: first + vertices.length - 1, closed, count: vertices.length } : null
}

/** Whether the vertex is no smooth one, whose handles lie on one line. */
export function areHandlesBroken(vertex: PathVertex | null): boolean {
  if (!vertex || !hasHandle(vertex.in) || !hasHandle(vertex.out)) return true
  const { in: arriving, out: leaving } = vertex
  const cosine = (arriving.x * leaving.x + arriving.y * leaving.y) / (lengthOf(arriving) * lengthOf(leaving))
  return cosine > -0.999
}

/** "complete" gives a vertex with one handle the opposite one. */
type VertexMode = 'corner' | 'complete' | 'smooth'

/** What converting a vertex makes of it. */
export function nextVertexMode(vertex: PathVertex): VertexMode {
  const count = [vertex.in, vertex.out].filter(hasHandle).length
  return count === 2 ? 'corner' : count === 1 ? 'complete' : 'smooth'
}

/** `loneHandle` is the length of the handles that a smooth vertex without neighbours gets. */
export function applyVertexMode(path: PathValue, index: number, mode: VertexMode, loneHandle: number): PathValue {
  const place = locateVertex(path, index)
  if (!place) return path
  const contour = listContours(path)[place.contour]!
  const vertex = contour.vertices[place.local]!
  const vertices = contour.vertices.with(place.local, {
    p: vertex.p,
    ...handlesInMode(vertex, mode, () => smoothTangent(contour, place.local, loneHandle)),
  })
  return withContour(path, place.contour, { closed: contour.closed, vertices })
}

function handlesInMode(vertex: PathVertex, mode: VertexMode, tangent: () => Vec2): Pick<PathVertex, 'in' | 'out'> {
  if (mode === 'corner') return { in: { ...NONE }, out: { ...NONE } }
  const [hasIn, hasOut] = [hasHandle(vertex.in), hasHandle(vertex.out)]
  if (mode === 'complete' && hasIn && hasOut) return { in: vertex.in, out: vertex.out }
  if (mode === 'complete' && hasIn) return { in: vertex.in, out: scaled(vertex.in, -1) }
  const out = mode === 'complete' && hasOut ? vertex.out : tangent()
  return { in: scaled(out, -1), out }
}

function smoothTangent({ closed, vertices }: Contour, at: number, loneHandle: number): Vec2 {
  const count = vertices.length
  if (count < 2) return { x: loneHandle, y: 0 }
  const before = vertices[closed ? (at + count - 1) % count : Math.max(0, at - 1)]!
  const after = vertices[closed ? (at + 1) % count : Math.min(count - 1, at + 1)]!
  const isEnd = !closed && (at === 0 || at === count - 1)
  return scaled(between(before.p, after.p), isEnd ? 1 / 3 : 1 / 6)
}
