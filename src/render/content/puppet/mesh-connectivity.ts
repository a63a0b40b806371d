/*
 * Works out how the vertices of a triangulated shape pull on one another. Alpha at each vertex
 * first marks it solid or not. The steps then share one job: they link vertices across opaque
 * edges, widen the support band, turn thin pieces solid, bridge separate pieces and bind what is
 * still loose. Later steps read the flags and links that earlier ones left in the job, so their
 * order matters, and the links are read out as rows only at the end.
 */
import type { Steps } from '../../../base/cooperative-tasks.ts'
import type { Rect } from '../../../document/records/value-types.ts'
import type { AnalysisGrid } from './analysis-grid.ts'
import { bindLooseVertices } from './mesh-bindings.ts'
import { type MeshJob, shortEdgeKey } from './mesh-job.ts'
import type { ShapeTriangles } from './mesh-triangulation.ts'
import { type AlphaTest, type PuppetCoverage, type PuppetMesh, SOLID_ALPHA } from './puppet-types.ts'
import { bridgeSolidComponents } from './solid-bridges.ts'
import { VertexGroups, VertexLinks } from './vertex-links.ts'

const STEP_TRIANGLES = 64

/**
 * Decides which vertices move together: those with nothing transparent between them, pieces that faint pixels connect,
 * and everything outside of the shape with the part of it that is nearest.
 */
export function* connectMesh(
  shape: ShapeTriangles,
  grid: AnalysisGrid,
  alphaAt: AlphaTest,
  coverageBounds: Rect | null,
): Steps<PuppetMesh> {
  const { verts, tris, coreIndexCount, pinVerts, coverage } = shape
  const solid = Uint8Array.from({ length: verts.length / 2 }, (_, vertex) =>
    alphaAt(verts[2 * vertex]!, verts[2 * vertex + 1]!) >= SOLID_ALPHA ? 1 : 0,
  )
  // A pin counts as solid even where the pixels below it are faint. Pins without a vertex are -1
  // and skipped.
  for (const vertex of pinVerts) if (vertex >= 0) solid[vertex] = 1
  const links = new VertexLinks(solid.length)
  // The support starts as a copy, so that it can grow past the solid vertices without changing
  // them.
  const job: MeshJob = { verts, tris, coreIndexCount, alphaAt, solid, support: solid.slice(), links }
  yield* joinAcrossShape(job)
  yield* joinSupport(job)
  keepThinPieces(job, new Set(pinVerts))
  yield* bridgeSolidComponents(job, grid)
  // Binding adds links of its own, so it has to end before the links are turned into rows.
  const blend = yield* bindLooseVertices(job)
  return {
    verts,
    tris,
    coreIndexCount,
    ...links.toRows(),
    solid,
    support: job.support,
    blend,
    coverage: coverage && coverageBounds && coverageRecord(coverage, coverageBounds, tris),
  }
}

/** Whether a straight line lies on the shape, looked at in equal steps, ends included. */
function isSolidLine(alphaAt: AlphaTest, ax: number, ay: number, bx: number, by: number, steps: number): boolean {
  for (let step = 0; step <= steps; step++) {
    const t = step / steps
    // Written as a negation so that an alpha of NaN also ends the line.
    if (!(alphaAt(ax + (bx - ax) * t, ay + (by - ay) * t) >= SOLID_ALPHA)) return false
  }
  return true
}

function* joinAcrossShape({ verts, tris, solid, links, alphaAt }: MeshJob): Steps<void> {
  const seen = new Set<number>()
  for (let k = 0; k < tris.length; k++) {
    if (k % (3 * STEP_TRIANGLES) === 0) yield
    // The third corner pairs with the first of its triangle: k = 5 goes with k = 3.
    const [a, b] = [tris[k]!, tris[k % 3 === 2 ? k - 2 : k + 1]!]
    const key = shortEdgeKey(a, b)
    if (!solid[a] || !solid[b] || seen.has(key)) continue
    seen.add(key)
    const [ax, ay, bx, by] = [verts[2 * a]!, verts[2 * a + 1]!, verts[2 * b]!, verts[2 * b + 1]!]
    // Samples lie at most one unit apart, and the middle is looked at even on tiny edges: a length
    // of 5.3 gives 6 steps, so 7 samples.
    const steps = Math.max(2, Math.ceil(Math.hypot(bx - ax, by - ay)))
    if (isSolidLine(alphaAt, ax, ay, bx, by, steps)) links.join(a, b)
  }
}

/** Vertices just outside of the shape belong to it when it reaches them across the triangle between them. */
function* joinSupport({ verts, tris, coreIndexCount, solid, support, links, alphaAt }: MeshJob): Steps<void> {
  for (let k = 0; k < coreIndexCount; k += 3) {
    if (k % (3 * STEP_TRIANGLES) === 0) yield
    const corners = [tris[k]!, tris[k + 1]!, tris[k + 2]!] as const
    const x = (verts[2 * corners[0]]! + verts[2 * corners[1]]! + verts[2 * corners[2]]!) / 3
    const y = (verts[2 * corners[0] + 1]! + verts[2 * corners[1] + 1]! + verts[2 * corners[2] + 1]!) / 3
    if (!(alphaAt(x, y) >= SOLID_ALPHA)) continue
    for (let edge = 0; edge < 3; edge++) {
      const [a, b] = [corners[edge]!, corners[(edge + 1) % 3]!]
      if (solid[a] && solid[b]) continue
      const [ax, ay, bx, by] = [verts[2 * a]!, verts[2 * a + 1]!, verts[2 * b]!, verts[2 * b + 1]!]
      const steps = Math.max(2, Math.ceil(2 * Math.hypot(bx - ax, by - ay)))
      // This line runs halfway between the edge and the triangle's centre, parallel to the edge
      // and half as long. It can be opaque although a corner isn't.
      if (!isSolidLine(alphaAt, (ax + x) / 2, (ay + y) / 2, (bx + x) / 2, (by + y) / 2, steps)) continue
      links.join(a, b)
      support[a] = support[b] = 1
    }
  }
}

/** Of lines so thin that all their vertices lie just outside, these are the shape: or the lines would be none. */
function keepThinPieces({ solid, support, links }: MeshJob, pins: ReadonlySet<number>): void {
  const groups = new VertexGroups(links)
  const thick = new Set<number>()
  for (let vertex = 0; vertex < solid.length; vertex++) {
    // Pins were made solid by force, so they don't prove that a piece has opaque vertices of its
    // own.
    if (solid[vertex] && !pins.has(vertex)) thick.add(groups.find(vertex))
  }
  for (let vertex = 0; vertex < solid.length; vertex++) {
    if (support[vertex] && !thick.has(groups.find(vertex))) solid[vertex] = 1
  }
}

function coverageRecord(
  { verts, tris }: { verts: Float32Array; tris: Uint16Array },
  bounds: Rect,
  ownTris: Uint16Array,
): PuppetCoverage {
  const uses = new Map<number, number>()
  for (let k = 0; k < ownTris.length; k++) {
    const key = shortEdgeKey(ownTris[k]!, ownTris[k % 3 === 2 ? k - 2 : k + 1]!)
    uses.set(key, (uses.get(key) ?? 0) + 1)
  }
  const outer = new Set<number>()
  // An edge that one triangle alone uses is on the outline. The key splits back into both
  // vertices: 131077 gives 2 and 5.
  for (const [key, count] of uses) if (count === 1) outer.add(Math.floor(key / 65536)).add(key % 65536)
  return { bounds, verts, tris, boundary: Uint16Array.from(outer).sort() }
}
