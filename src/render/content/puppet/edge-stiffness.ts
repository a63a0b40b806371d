import { shortEdgeKey } from './mesh-job.ts'
import type { PuppetMesh } from './puppet-types.ts'

const LEAST = 0.05
/** Of edges along the shape's outline and of those that leave it, as a part of what they would have within. */
const ON_OUTLINE = 0.25
const OUTSIDE = 0.05

/**
 * By entry of `adj`, how strongly the edge keeps its length and direction. By the angles that face it, so that the
 * mesh's own pattern doesn't show in how it bends.
 */
export function edgeStiffness({ verts, tris, adj, adjStart, solid, support }: PuppetMesh): Float64Array {
  const cotangents = new Map<number, number>()
  for (let k = 0; k < tris.length; k++) {
    const triangle = k - (k % 3)
    const corner = tris[k]!
    const [b, c] = [tris[triangle + ((k + 1) % 3)]!, tris[triangle + ((k + 2) % 3)]!]
    const key = shortEdgeKey(b, c)
    cotangents.set(key, (cotangents.get(key) ?? 0) + 0.5 * cotangent(verts, corner, b, c))
  }
  const stiffness = new Float64Array(adj.length)
  for (let vertex = 0; vertex < solid.length; vertex++) {
    for (let e = adjStart[vertex]!; e < adjStart[vertex + 1]!; e++) {
      const other = adj[e]!
      const within = Math.max(LEAST, cotangents.get(shortEdgeKey(vertex, other)) ?? 0)
      const isWithin = solid[vertex] && solid[other]
      const isReached = support[vertex] && support[other]
      stiffness[e] = within * (isWithin ? 1 : isReached ? ON_OUTLINE : OUTSIDE)
    }
  }
  return stiffness
}

/** Of the angle at `corner` between the ways to two others. */
function cotangent(verts: Float32Array, corner: number, b: number, c: number): number {
  const [x, y] = [verts[2 * corner]!, verts[2 * corner + 1]!]
  const [bx, by] = [verts[2 * b]! - x, verts[2 * b + 1]! - y]
  const [cx, cy] = [verts[2 * c]! - x, verts[2 * c + 1]! - y]
  const cross = Math.abs(bx * cy - by * cx)
  return cross > 1e-12 ? (bx * cx + by * cy) / cross : 0
}
