/*
 * Fills the outlines of a shape with triangles and sorts them into core, support and, if asked
 * for, the coverage around them. Points go into one Delaunay triangulation in a fixed order:
 * lattice, pins, then lines, whose edges are restored before and after refinement. Until the
 * vertices are numbered, places count from the grid's corner; the result is in layer pixels.
 * Numbering follows the order core, support, coverage, so the mesh proper is a prefix of the
 * coverage's vertices and triangles.
 */
import type { Steps } from '../../../base/cooperative-tasks.ts'
import type { Polyline } from '../../../document/paths/flatten.ts'
import type { Rect, Vec2 } from '../../../document/records/value-types.ts'
import { type AnalysisGrid, distanceAt } from './analysis-grid.ts'
import { DelaunayTriangulation, SUPER_VERTICES } from './delaunay.ts'
import type { MeshOutlines } from './mesh-outlines.ts'
import { recoverConstraintEdges, refineTriangulation } from './mesh-refinement.ts'
import { OutlineArea } from './outline-area.ts'
import type { TriangleSizes } from './triangle-sizes.ts'

interface TriangulationJob {
  grid: AnalysisGrid
  sizes: TriangleSizes
  outlines: MeshOutlines
  /** Counted from the grid's corner, as outlines are; null for those that lie too far away. */
  pins: readonly (Vec2 | null)[]
  triangles: number
  /**
   * In layer pixels, unlike the pins; null when only the shape itself is to be covered.
   */
  coverage: Rect | null
}

/** In layer pixels. */
export interface ShapeTriangles {
  verts: Float32Array
  tris: Uint16Array
  /**
   * How many entries of tris, three per triangle, belong to the core. They come first.
   */
  coreIndexCount: number
  /** By pin, its vertex or -1. */
  pinVerts: readonly number[]
  /** These vertices and more, with all triangles. */
  coverage: { verts: Float32Array; tris: Uint16Array } | null
}

const STEP_POINTS = 256
const MOST_VERTICES = 65535

/** Null when no triangle covers the shape. */
export function* triangulateShape(job: TriangulationJob): Steps<ShapeTriangles | null> {
  const { grid, sizes, outlines, pins, triangles, coverage } = job
  const mesh = new DelaunayTriangulation(...domainOf(grid, coverage))
  const support = new OutlineArea(outlines.support)
  const latticeCount = coverage ? yield* insertLattice(mesh, job, support, coverage) : 0
  // The vertex numbers got here are those of the triangulation, and numberVertices translates them
  // later.
  const pinVerts = pins.map((pin) => (pin ? mesh.insert(pin.x, pin.y) : -1))
  const closedLines = [...outlines.core, ...outlines.support].map((points): Polyline => ({ points, closed: true }))
  const lines = yield* insertLines(mesh, [...outlines.material, ...closedLines])
  const edges = yield* recoverConstraintEdges(mesh, lines.edges, 10, 0.5 * sizes.minEdge)
  // The budget grows with what is already there: 500 triangles, 80 line vertices and 3 pins
  // without a lattice give 600 + 160 + 3 + 64 = 827.
  const wanted = Math.round(1.2 * triangles) + 2 * lines.vertexCount + pins.length + 64 + latticeCount
  yield* refineTriangulation(mesh, edges, {
    ...sizes,
    distanceAt: (x, y) => distanceAt(grid, x, y),
    minSplit: 0.5 * sizes.minEdge,
    maxVertices: Math.min(60000, wanted),
  })
  // Refinement has split some of these edges in place and its new vertices may have displaced
  // others. Only the vertices added here matter, so the returned list isn't kept.
  yield* recoverConstraintEdges(mesh, edges, 6, 0.5 * sizes.minEdge)
  const kinds = yield* sortTriangles(mesh, new OutlineArea(outlines.core), support, coverage !== null)
  return kinds.core.length === 0 ? null : numberVertices(mesh, kinds, job, pinVerts)
}

function domainOf({ x, y, step, columns, rows }: AnalysisGrid, coverage: Rect | null): [w: number, h: number] {
  const [w, h] = [(columns - 1) * step, (rows - 1) * step]
  if (!coverage) return [w, h]
  // The coverage may begin before the grid's corner, so the end farther from it counts, doubled:
  // start -10 and size 100 give 180.
  const reach = (start: number, size: number) => 2 * Math.max(Math.abs(start), Math.abs(start + size))
  return [Math.max(w, reach(coverage.x - x, coverage.w)), Math.max(h, reach(coverage.y - y, coverage.h))]
}

/** Points in rows all over the coverage, except where the mesh has its own, and so close that its outline would break. */
function* insertLattice(
  mesh: DelaunayTriangulation,
  { grid, sizes: { supportLevel, sizeAt } }: TriangulationJob,
  support: OutlineArea,
  { x, y, w, h }: Rect,
): Steps<number> {
  // At most 48 cells lie along the longer side, and at least 12 along either. An area of 960 by
  // 300 has a spacing of 20, so 48 by 15 cells, with points on both borders.
  const spacing = Math.max(12, Math.max(w, h) / 48)
  const [columns, rows] = [Math.max(12, Math.ceil(w / spacing)), Math.max(12, Math.ceil(h / spacing))]
  let count = 0
  for (let row = 0; row <= rows; row++) {
    if (row % 8 === 0) yield
    for (let column = 0; column <= columns; column++) {
      const at = { x: x - grid.x + (w * column) / columns, y: y - grid.y + (h * row) / rows }
      // The margin is half of the 0.75 by which outline edges are sized, so points keep about half
      // an edge away from the support's outline.
      const isNear = distanceAt(grid, at.x, at.y) < supportLevel + 0.375 * sizeAt(at.x, at.y)
      if (!isNear && !support.contains(at.x, at.y) && mesh.insert(at.x, at.y) >= 0) count++
    }
  }
  return count
}

function* insertLines(
  mesh: DelaunayTriangulation,
  lines: readonly Polyline[],
): Steps<{ edges: number[]; vertexCount: number }> {
  const edges: number[] = []
  let vertexCount = 0
  let seen = 0
  for (const { points, closed } of lines) {
    const vertices: number[] = []
    for (const { x, y } of points) {
      if (seen++ % STEP_POINTS === 0) yield
      const vertex = mesh.insert(x, y)
      // Neighbouring points can end up at the same vertex, which would make an edge without
      // length.
      if (vertex >= 0 && vertex !== vertices[vertices.length - 1]) vertices.push(vertex)
    }
    if (closed && vertices.length > 1 && vertices[0] === vertices[vertices.length - 1]) vertices.pop()
    // Lines that shrank to fewer vertices give no edges, though their vertices stay in the mesh.
    if (vertices.length < (closed ? 3 : 2)) continue
    vertexCount += vertices.length
    for (let i = 1; i < vertices.length; i++) edges.push(vertices[i - 1]!, vertices[i]!)
    // A closed line of 7, 8, 9 becomes the pairs 7-8, 8-9 and 9-7.
    if (closed) edges.push(vertices[vertices.length - 1]!, vertices[0]!)
  }
  return { edges, vertexCount }
}

interface TriangleKinds {
  core: number[]
  support: number[]
  /** Of the coverage alone. */
  outer: number[]
}

function* sortTriangles(
  { xs, ys, tv, alive }: DelaunayTriangulation,
  core: OutlineArea,
  support: OutlineArea,
  hasCoverage: boolean,
): Steps<TriangleKinds> {
  const kinds: TriangleKinds = { core: [], support: [], outer: [] }
  let seen = 0
  for (let triangle = 0; triangle < alive.length; triangle++) {
    const [a, b, c] = [tv[3 * triangle]!, tv[3 * triangle + 1]!, tv[3 * triangle + 2]!]
    // Triangles at the triangulation's own helper vertices aren't part of any result.
    if (!alive[triangle] || Math.min(a, b, c) < SUPER_VERTICES) continue
    if (seen++ % STEP_POINTS === 0) yield
    const x = (xs[a]! + xs[b]! + xs[c]!) / 3
    const y = (ys[a]! + ys[b]! + ys[c]!) / 3
    // The centroid decides, and the core is asked first; without coverage, triangles outside both
    // outlines are dropped.
    if (core.contains(x, y)) kinds.core.push(triangle)
    else if (support.contains(x, y)) kinds.support.push(triangle)
    else if (hasCoverage) kinds.outer.push(triangle)
  }
  return kinds
}

/** Vertices are numbered as triangles use them, so that the mesh's own come first. */
function numberVertices(
  { xs, ys, tv }: DelaunayTriangulation,
  { core, support, outer }: TriangleKinds,
  { grid, pins, coverage }: TriangulationJob,
  pinVerts: readonly number[],
): ShapeTriangles {
  const numbers = new Int32Array(xs.length).fill(-1)
  const places: number[] = []
  // Gives a vertex its number on first use and stores its place, so vertices that no listed
  // triangle uses are left out.
  const numberOf = (vertex: number) => {
    if (numbers[vertex]! < 0) {
      numbers[vertex] = places.length / 2
      places.push(xs[vertex]! + grid.x, ys[vertex]! + grid.y)
    }
    return numbers[vertex]!
  }
  const cornersOf = (triangles: readonly number[]) =>
    triangles.flatMap((triangle) => [0, 1, 2].map((k) => numberOf(tv[3 * triangle + k]!)))
  const coreTris = cornersOf(core)
  const tris = [...coreTris, ...cornersOf(support)]
  // Has to be read before the outer triangles are numbered, as it marks where the mesh's own
  // vertices end. It counts coordinates, two per vertex.
  const length = places.length
  const outerTris = coverage ? cornersOf(outer) : []
  // A pin is lost if no triangle uses its vertex, or only outer ones do, since that number would
  // lie past the mesh's own vertices.
  const numbered = pinVerts.map((vertex) => {
    const number = vertex < 0 ? -1 : numbers[vertex]!
    return number < length / 2 ? number : -1
  })
  // Inserting a pin may have answered a vertex that was already there, so the vertex is moved to
  // the pin's exact place. If two pins share one, the later pin decides.
  numbered.forEach((vertex, pin) => {
    if (vertex < 0) return
    places[2 * vertex] = pins[pin]!.x + grid.x
    places[2 * vertex + 1] = pins[pin]!.y + grid.y
  })
  // Triangles hold 16-bit numbers. With too many vertices the coverage is left out, and the mesh
  // itself is still returned.
  const hasCoverage = coverage !== null && places.length / 2 <= MOST_VERTICES
  return {
    verts: Float32Array.from(places.slice(0, length)),
    tris: Uint16Array.from(tris),
    coreIndexCount: coreTris.length,
    pinVerts: numbered,
    coverage: hasCoverage
      ? { verts: Float32Array.from(places), tris: Uint16Array.from([...tris, ...outerTris]) }
      : null,
  }
}
