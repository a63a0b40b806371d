import type { Steps } from '../../../base/cooperative-tasks.ts'
import { type DelaunayTriangulation, edgeKey, SUPER_VERTICES } from './delaunay.ts'

// Lines that a triangulation must follow are lists of edges: two vertices each. An edge that no triangle has is halved
// until all its parts are there.

/** A vertex in the middle of an edge, or -1 when none fits between its ends. */
function insertMiddle(mesh: DelaunayTriangulation, a: number, b: number): number {
  const { xs, ys } = mesh
  const middle = mesh.insert((xs[a]! + xs[b]!) / 2, (ys[a]! + ys[b]!) / 2)
  return middle === a || middle === b ? -1 : middle
}

function edgeLength({ xs, ys }: DelaunayTriangulation, a: number, b: number): number {
  const dx = xs[b]! - xs[a]!
  const dy = ys[b]! - ys[a]!
  return Math.sqrt(dx * dx + dy * dy)
}

/** The edges with those replaced by halves that the triangulation lacked. Shorter ones than `minLength` stay. */
export function* recoverConstraintEdges(
  mesh: DelaunayTriangulation,
  edges: number[],
  passes: number,
  minLength: number,
): Steps<number[]> {
  let current = edges
  for (let pass = 0; pass < passes; pass++) {
    yield
    const present = mesh.edgeKeys()
    const next: number[] = []
    for (let i = 0; i < current.length; i += 2) {
      const [a, b] = [current[i]!, current[i + 1]!]
      const isKept = present.has(edgeKey(a, b)) || edgeLength(mesh, a, b) < minLength
      const middle = isKept ? -1 : insertMiddle(mesh, a, b)
      if (middle < 0) next.push(a, b)
      else next.push(a, middle, middle, b)
    }
    const hasChanged = next.length !== current.length
    current = next
    if (!hasChanged) break
  }
  return current
}

interface RefinementRules {
  /** The wanted length of edges at a place. */
  sizeAt: (x: number, y: number) => number
  /** How far a place is outside the shape. */
  distanceAt: (x: number, y: number) => number
  /** Only triangles nearer than this are made better. */
  coreLevel: number
  /** No vertex is added from this distance on. */
  supportLevel: number
  minEdge: number
  /** Shorter edges aren't halved. */
  minSplit: number
  maxVertices: number
}

const MOST_SWEEPS = 60
/** Radius by shortest edge, for a smallest angle of 20 degrees. */
const WORST_SHAPE = 1 / (2 * Math.sin((20 * Math.PI) / 180))
/** Triangles between two steps. */
const STEP_TRIANGLES = 64

/** Adds vertices until triangles are small and regular enough. Changes the list of edges that it honours. */
export function* refineTriangulation(
  mesh: DelaunayTriangulation,
  edges: number[],
  rules: RefinementRules,
): Steps<void> {
  for (let sweep = 0; sweep < MOST_SWEEPS && mesh.vertexCount < rules.maxVertices; sweep++) {
    yield
    let inserted = 0
    let seen = 0
    for (const triangle of badTriangles(mesh, rules)) {
      if (!mesh.alive[triangle]) continue
      if (mesh.vertexCount >= rules.maxVertices) return
      if (improve(mesh, edges, triangle, rules)) inserted++
      if (++seen % STEP_TRIANGLES === 0) yield
    }
    if (inserted === 0) return
  }
}

function badTriangles(mesh: DelaunayTriangulation, rules: RefinementRules): number[] {
  const bad: number[] = []
  const { xs, ys, tv, alive } = mesh
  for (let triangle = 0; triangle < alive.length; triangle++) {
    if (!alive[triangle]) continue
    const a = tv[3 * triangle]!
    const b = tv[3 * triangle + 1]!
    const c = tv[3 * triangle + 2]!
    if (a < SUPER_VERTICES || b < SUPER_VERTICES || c < SUPER_VERTICES) continue
    const x = (xs[a]! + xs[b]! + xs[c]!) / 3
    const y = (ys[a]! + ys[b]! + ys[c]!) / 3
    if (!(rules.distanceAt(x, y) < rules.coreLevel)) continue
    const area = mesh.orient(a, b, xs[c]!, ys[c]!)
    if (!(area > 0)) continue
    const ab = edgeLength(mesh, a, b)
    const bc = edgeLength(mesh, b, c)
    const ca = edgeLength(mesh, c, a)
    const radius = (ab * bc * ca) / (2 * area)
    const shortest = Math.min(ab, bc, ca)
    const isThin = radius > WORST_SHAPE * shortest && shortest > 0.4 * rules.minEdge
    if (isThin || radius > 0.8 * rules.sizeAt(x, y)) bad.push(triangle)
  }
  return bad
}

/** Puts a vertex in the middle of the triangle's circle, or of an edge that such a vertex would be too close to. */
function improve(mesh: DelaunayTriangulation, edges: number[], triangle: number, rules: RefinementRules): boolean {
  const center = circumcenter(mesh, triangle)
  if (!center) return false
  const [x, y] = center
  const edge = encroachedEdge(mesh, edges, x, y)
  if (edge >= 0) {
    const [a, b] = [edges[edge]!, edges[edge + 1]!]
    const middle = edgeLength(mesh, a, b) < rules.minSplit ? -1 : insertMiddle(mesh, a, b)
    if (middle < 0) return false
    edges[edge + 1] = middle
    edges.push(middle, b)
    return true
  }
  if (rules.distanceAt(x, y) >= rules.supportLevel) return false
  const before = mesh.vertexCount
  mesh.insert(x, y)
  return mesh.vertexCount > before
}

function circumcenter({ xs, ys, tv }: DelaunayTriangulation, triangle: number): [x: number, y: number] | null {
  const [a, b, c] = [tv[3 * triangle]!, tv[3 * triangle + 1]!, tv[3 * triangle + 2]!]
  const [bx, by, cx, cy] = [xs[b]! - xs[a]!, ys[b]! - ys[a]!, xs[c]! - xs[a]!, ys[c]! - ys[a]!]
  const denominator = 2 * (bx * cy - by * cx)
  if (denominator === 0) return null
  const [b2, c2] = [bx * bx + by * by, cx * cx + cy * cy]
  return [xs[a]! + (cy * b2 - by * c2) / denominator, ys[a]! + (bx * c2 - cx * b2) / denominator]
}

/** Where in the list stands the first edge whose circle, from end to end, holds the point; -1 for none. */
function encroachedEdge({ xs, ys }: DelaunayTriangulation, edges: readonly number[], x: number, y: number): number {
  for (let i = 0; i < edges.length; i += 2) {
    const [a, b] = [edges[i]!, edges[i + 1]!]
    if ((x - xs[a]!) * (x - xs[b]!) + (y - ys[a]!) * (y - ys[b]!) < 0) return i
  }
  return -1
}
