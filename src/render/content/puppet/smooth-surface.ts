import { edgeKey } from './delaunay.ts'
import type { PuppetMesh } from './puppet-types.ts'

/** How often triangles are cut into four. */
const LEVELS = 2
/** How far a curved edge may leave its chord, as a part of it. */
const MOST_BULGE = 0.2

/** Edges by their two vertices, the lower first. */

/** New vertices in the middle of edges: two ends each, and whether the edge curves. */
interface MiddleVertices {
  ends: number[]
  curves: number[]
}

/**
 * A puppet's surface as it is drawn: between the mesh's vertices, which stay where they are, it curves instead of
 * having an edge at every triangle. Only what hangs together curves, so that gaps stay gaps.
 */
export class SmoothSurface {
  /** Begins with the vertices of the mesh and what it covers. */
  readonly rest: Float32Array
  readonly tris: Uint16Array | Uint32Array
  readonly #mesh: PuppetMesh
  readonly #levels: MiddleVertices[] = []
  /** By entry of the mesh's `adj`, what its way at rest adds to how places change across and down. */
  readonly #slopeX: Float64Array
  readonly #slopeY: Float64Array
  #last: { places: Float32Array; curved: Float32Array } | null = null

  constructor(mesh: PuppetMesh) {
    this.#mesh = mesh
    this.#slopeX = new Float64Array(mesh.adj.length)
    this.#slopeY = new Float64Array(mesh.adj.length)
    const hasSlope = this.#measureSlopes()
    const { verts, tris } = mesh.coverage ?? mesh
    let cut: CutTriangles = { tris: Array.from(tris), tied: tiedEdges(mesh, hasSlope), count: verts.length / 2 }
    for (let level = 0; level < LEVELS; level++) {
      const middles: MiddleVertices = { ends: [], curves: [] }
      cut = cutTriangles(cut, middles)
      this.#levels.push(middles)
    }
    this.tris = cut.count > 65535 ? Uint32Array.from(cut.tris) : Uint16Array.from(cut.tris)
    this.rest = new Float32Array(2 * cut.count)
    this.rest.set(verts)
    this.#forEachMiddle((vertex, a, b) => {
      this.rest[2 * vertex] = (this.rest[2 * a]! + this.rest[2 * b]!) / 2
      this.rest[2 * vertex + 1] = (this.rest[2 * a + 1]! + this.rest[2 * b + 1]!) / 2
    })
  }

  #forEachMiddle(visit: (vertex: number, a: number, b: number, isCurved: boolean) => void): void {
    let vertex = (this.#mesh.coverage ?? this.#mesh).verts.length / 2
    for (const { ends, curves } of this.#levels) {
      for (let at = 0; at < curves.length; at++) visit(vertex++, ends[2 * at]!, ends[2 * at + 1]!, curves[at] === 1)
    }
  }

  /** The straight function that fits the places round a vertex best has slopes that are sums over its neighbours. */
  #measureSlopes(): Uint8Array {
    const { verts, adj, adjStart, solid } = this.#mesh
    return solid.map((_solid, vertex) => {
      let [xx, xy, yy] = [0, 0, 0]
      const [from, end] = [adjStart[vertex]!, adjStart[vertex + 1]!]
      for (let e = from; e < end; e++) {
        const dx = verts[2 * adj[e]!]! - verts[2 * vertex]!
        const dy = verts[2 * adj[e]! + 1]! - verts[2 * vertex + 1]!
        const weight = 1 / Math.max(1e-6, dx * dx + dy * dy)
        this.#slopeX[e] = weight * dx
        this.#slopeY[e] = weight * dy
        xx += weight * dx * dx
        xy += weight * dx * dy
        yy += weight * dy * dy
      }
      const determinant = xx * yy - xy * xy
      const isClear = determinant > 1e-3 * (xx + yy) ** 2
      for (let e = from; e < end; e++) {
        const [x, y] = [this.#slopeX[e]!, this.#slopeY[e]!]
        this.#slopeX[e] = isClear ? (yy * x - xy * y) / determinant : 0
        this.#slopeY[e] = isClear ? (xx * y - xy * x) / determinant : 0
      }
      return isClear ? 1 : 0
    })
  }

  /** The places of all vertices of the surface, for those of the mesh with what it covers. */
  bend(places: Float32Array): Float32Array {
    if (this.#last?.places === places) return this.#last.curved
    const { rest } = this
    const curved = new Float32Array(rest.length)
    curved.set(places)
    const slopes = this.#slopesOf(places)
    this.#forEachMiddle((vertex, a, b, isCurved) => {
      const dx = rest[2 * b]! - rest[2 * a]!
      const dy = rest[2 * b + 1]! - rest[2 * a + 1]!
      for (let axis = 0; axis < 2; axis++) {
        const [from, to] = [curved[2 * a + axis]!, curved[2 * b + axis]!]
        const [k, ka, kb] = [4 * vertex + 2 * axis, 4 * a + 2 * axis, 4 * b + 2 * axis]
        // A cubic curve with the slopes of both ends.
        const leaving = slopes[ka]! * dx + slopes[ka + 1]! * dy
        const arriving = slopes[kb]! * dx + slopes[kb + 1]! * dy
        const most = MOST_BULGE * Math.hypot(curved[2 * b]! - curved[2 * a]!, curved[2 * b + 1]! - curved[2 * a + 1]!)
        const bulge = isCurved ? Math.min(most, Math.max(-most, (leaving - arriving) / 8)) : 0
        curved[2 * vertex + axis] = (from + to) / 2 + bulge
        // Along the edge the slope is that of the curve, across it the mean.
        const missing = (1.5 * (to - from) - 0.75 * (leaving + arriving)) / Math.max(1e-9, dx * dx + dy * dy)
        slopes[k] = (slopes[ka]! + slopes[kb]!) / 2 + missing * dx
        slopes[k + 1] = (slopes[ka + 1]! + slopes[kb + 1]!) / 2 + missing * dy
      }
    })
    this.#last = { places, curved }
    return curved
  }

  /** By vertex: how x changes across and down, then how y does. */
  #slopesOf(places: Float32Array): Float64Array {
    const { adj, adjStart, solid } = this.#mesh
    const slopes = new Float64Array(2 * this.rest.length)
    for (let vertex = 0; vertex < solid.length; vertex++) {
      for (let e = adjStart[vertex]!; e < adjStart[vertex + 1]!; e++) {
        const dx = places[2 * adj[e]!]! - places[2 * vertex]!
        const dy = places[2 * adj[e]! + 1]! - places[2 * vertex + 1]!
        slopes[4 * vertex]! += dx * this.#slopeX[e]!
        slopes[4 * vertex + 1]! += dx * this.#slopeY[e]!
        slopes[4 * vertex + 2]! += dy * this.#slopeX[e]!
        slopes[4 * vertex + 3]! += dy * this.#slopeY[e]!
      }
    }
    return slopes
  }
}

interface CutTriangles {
  tris: number[]
  /** Edges whose ends move together. */
  tied: Set<number>
  /** Of vertices. */
  count: number
}

function tiedEdges({ adj, adjStart, solid }: PuppetMesh, hasSlope: Uint8Array): Set<number> {
  const tied = new Set<number>()
  for (let vertex = 0; vertex < solid.length; vertex++) {
    for (let e = adjStart[vertex]!; e < adjStart[vertex + 1]!; e++) {
      if (hasSlope[vertex] && hasSlope[adj[e]!]) tied.add(edgeKey(vertex, adj[e]!))
    }
  }
  return tied
}

/** Cuts triangles with a tied edge into four. All others have only straight edges, and stay. */
function cutTriangles({ tris, tied, count }: CutTriangles, middles: MiddleVertices): CutTriangles {
  const cut: CutTriangles = { tris: [], tied: new Set(), count }
  const known = new Map<number, number>()
  const middleOf = (a: number, b: number) => {
    const key = edgeKey(a, b)
    const found = known.get(key)
    if (found !== undefined) return found
    const middle = cut.count++
    known.set(key, middle)
    middles.ends.push(a, b)
    middles.curves.push(tied.has(key) ? 1 : 0)
    if (tied.has(key)) cut.tied.add(edgeKey(a, middle)).add(edgeKey(middle, b))
    return middle
  }
  for (let k = 0; k < tris.length; k += 3) {
    const [a, b, c] = [tris[k]!, tris[k + 1]!, tris[k + 2]!]
    const ties = [edgeKey(a, b), edgeKey(b, c), edgeKey(c, a)].filter((key) => tied.has(key)).length
    if (ties === 0) {
      cut.tris.push(a, b, c)
      continue
    }
    const [ab, bc, ca] = [middleOf(a, b), middleOf(b, c), middleOf(c, a)]
    cut.tris.push(a, ab, ca, ab, b, bc, ca, bc, c, ab, bc, ca)
    if (ties > 1) cut.tied.add(edgeKey(ab, bc)).add(edgeKey(bc, ca)).add(edgeKey(ca, ab))
  }
  return cut
}
