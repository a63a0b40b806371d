import type { Contour, PathValue, PathVertex } from '../records/value-types.ts'

// Vertices and segments are numbered from 0 through all contours, the main contour first. A closed contour of n
// vertices has n segments, the last one back to its first vertex; an open one has n - 1.

interface VertexLocation {
  /** Index in the contour list. */
  contour: number
  /** Index within that contour. */
  local: number
}

/** A contour's own vertex list, for callers that edit a working copy in place. */
interface VertexSlot {
  arr: readonly PathVertex[]
  i: number
  closed: boolean
  count: number
}

/** A vertex between two straight edges. */
export function cornerVertex(x: number, y: number): PathVertex {
  return { p: { x, y }, in: { x: 0, y: 0 }, out: { x: 0, y: 0 } }
}

/** The main contour, then the subpaths. The vertex lists are the path's own. */
export function listContours(path: PathValue): Contour[] {
  const contours: Contour[] = [{ closed: path.closed, vertices: path.vertices }]
  for (const { closed, vertices } of path.subpaths ?? []) contours.push({ closed: closed === true, vertices })
  return contours
}

/** A path from contours, without empty ones. The first becomes the main contour. */
export function rebuildPath(source: PathValue, contours: readonly Contour[]): PathValue {
  const [main, ...others] = contours.filter((contour) => contour.vertices.length > 0)
  return {
    closed: (main ?? source).closed,
    vertices: main?.vertices ?? [],
    ...(others.length > 0 && { subpaths: others.map(({ closed, vertices }) => ({ closed, vertices })) }),
    ...(source.fillRule && { fillRule: source.fillRule }),
  }
}

export function countPathVertices(path: PathValue): number {
  let count = path.vertices.length
  for (const subpath of path.subpaths ?? []) count += subpath.vertices.length
  return count
}

export function pathVertices(path: PathValue): PathVertex[] {
  return listContours(path).flatMap((contour) => contour.vertices)
}

/** The number of vertices before contour `contourIndex`. */
export function contourVertexOffset(path: PathValue, contourIndex: number): number {
  let offset = 0
  for (const contour of listContours(path).slice(0, Math.max(0, contourIndex))) offset += contour.vertices.length
  return offset
}

function segmentCount(contour: Contour): number {
  const count = contour.vertices.length
  return contour.closed ? count : Math.max(0, count - 1)
}

function locate(path: PathValue, index: number, sizeOf: (contour: Contour) => number): VertexLocation | null {
  if (!(index >= 0)) return null
  let local = index
  for (const [contour, each] of listContours(path).entries()) {
    const size = sizeOf(each)
    if (local < size) return { contour, local }
    local -= size
  }
  return null
}

export function locateVertex(path: PathValue, index: number): VertexLocation | null {
  return locate(path, index, (contour) => contour.vertices.length)
}

export function segmentAtIndex(path: PathValue, index: number): VertexLocation | null {
  return locate(path, index, segmentCount)
}

export function vertexSlotAtIndex(path: PathValue, index: number): VertexSlot | null {
  const location = locateVertex(path, index)
  const contour = location && listContours(path)[location.contour]
  if (!contour) return null
  return { arr: contour.vertices, i: location.local, closed: contour.closed, count: contour.vertices.length }
}

export function vertexAtIndex(path: PathValue, index: number): PathVertex | null {
  const slot = vertexSlotAtIndex(path, index)
  return slot?.arr[slot.i] ?? null
}

export function mapPathVertices(
  path: PathValue,
  mapping: (vertex: PathVertex, index: number) => PathVertex,
): PathValue {
  let index = 0
  const contours = listContours(path).map(({ closed, vertices }) => ({
    closed,
    vertices: vertices.map((vertex) => mapping(vertex, index++)),
  }))
  return rebuildPath(path, contours)
}

/** Whether two paths can be blended vertex by vertex. */
export function pathsShareTopology(a: PathValue, b: PathValue): boolean {
  const others = listContours(b)
  const contours = listContours(a)
  return (
    contours.length === others.length &&
    contours.every(
      ({ closed, vertices }, i) => closed === others[i]?.closed && vertices.length === others[i].vertices.length,
    )
  )
}
