/*
 * Finds short connections between separate groups of solid vertices and links them. Solid vertices
 * claim nearby grid nodes, and their areas then grow in step over occupied nodes with visible
 * pixels between them. Where areas of different groups touch, the length of the way is noted for
 * that pair of vertices. Only when the flood has ended are the pairs joined, the shortest first.
 */
import type { Steps } from '../../../base/cooperative-tasks.ts'
import type { AnalysisGrid } from './analysis-grid.ts'
import { type MeshJob, shortEdgeKey } from './mesh-job.ts'
import type { AlphaTest } from './puppet-types.ts'
import { VertexGroups } from './vertex-links.ts'

const STEP_NODES = 8192

/** Ties pieces of the shape together that are connected through faint pixels, where the way is shortest. */
export function* bridgeSolidComponents(job: MeshJob, grid: AnalysisGrid): Steps<void> {
  const { solid, links } = job
  const groups = new VertexGroups(links)
  // Vertices that aren't solid all count as -1, which is taken out again before the groups are
  // counted.
  const groupCount = new Set(Array.from(solid.keys(), (vertex) => (solid[vertex] ? groups.find(vertex) : -1)))
  groupCount.delete(-1)
  if (groupCount.size < 2) return
  const flood = new BridgeFlood(job, grid, groups)
  yield* flood.run()
  // The flood compares the same groups, so merging has to wait until it is done. Since each merge
  // changes them, a later and longer pair gets no link unless merge still answers true.
  for (const [a, b] of flood.bridges()) if (groups.merge(a, b)) links.join(a, b)
}

/** Every vertex takes the nodes that it reaches first; where two meet, a bridge could be. */
class BridgeFlood {
  readonly #job: MeshJob
  readonly #grid: AnalysisGrid
  readonly #groups: VertexGroups
  /**
   * By node, the vertex that took it first, or -1.
   */
  readonly #owner: Int32Array
  readonly #ways: Float32Array
  readonly #queue: number[] = []
  /** The shortest way by pair of vertices. */
  readonly #found = new Map<number, number>()

  constructor(job: MeshJob, grid: AnalysisGrid, groups: VertexGroups) {
    this.#job = job
    this.#grid = grid
    this.#groups = groups
    this.#owner = new Int32Array(grid.occupied.length).fill(-1)
    this.#ways = new Float32Array(grid.occupied.length)
  }

  *run(): Steps<void> {
    const { solid } = this.#job
    for (let vertex = 0; vertex < solid.length; vertex++) if (solid[vertex]) this.#seed(vertex)
    // The queue grows while it is read, so the length must be looked up anew each time.
    for (let at = 0; at < this.#queue.length; at++) {
      if (at % STEP_NODES === 0) yield
      this.#spread(this.#queue[at]!)
    }
  }

  /** Pairs of vertices, the closest first. */
  bridges(): (readonly [a: number, b: number])[] {
    // Equal lengths are ordered by key, which keeps the result the same from run to run.
    const sorted = [...this.#found].toSorted((a, b) => a[1] - b[1] || a[0] - b[0])
    // Undoes the packing of two vertex numbers into one key: 196613 is 3 times 65536 plus 5, the
    // pair 3 and 5.
    return sorted.map(([key]) => [Math.floor(key / 65536), key % 65536])
  }

  #seed(vertex: number): void {
    const { verts, alphaAt } = this.#job
    const { occupied, x: left, y: top, step, columns, rows } = this.#grid
    const [x, y] = [verts[2 * vertex]!, verts[2 * vertex + 1]!]
    if (!(alphaAt(x, y) > 0)) return
    const [column, row] = [Math.round((x - left) / step), Math.round((y - top) / step)]
    let nearest = -1
    let way = Infinity
    // Looks at the closest node and those round it, cut off at the grid's border.
    for (let r = Math.max(0, row - 1); r <= Math.min(rows - 1, row + 1); r++) {
      for (let c = Math.max(0, column - 1); c <= Math.min(columns - 1, column + 1); c++) {
        const node = r * columns + c
        const [dx, dy] = [left + c * step - x, top + r * step - y]
        const distance = Math.hypot(dx, dy)
        if (!occupied[node] || distance >= way || !isVisibleWay(alphaAt, x, y, dx, dy)) continue
        nearest = node
        way = distance
      }
    }
    if (nearest < 0) return
    // The node already belongs to another vertex, so this one claims nothing and the two ways add
    // up to a possible bridge.
    if (this.#owner[nearest]! >= 0) this.#meet(vertex, this.#owner[nearest]!, way + this.#ways[nearest]!)
    else this.#take(nearest, vertex, way)
  }

  #take(node: number, vertex: number, way: number): void {
    this.#owner[node] = vertex
    this.#ways[node] = way
    this.#queue.push(node)
  }

  #meet(a: number, b: number, way: number): void {
    // Vertices of one group are connected already and need no bridge.
    if (a === b || this.#groups.find(a) === this.#groups.find(b)) return
    const key = shortEdgeKey(a, b)
    if (way < (this.#found.get(key) ?? Infinity)) this.#found.set(key, way)
  }

  #spread(node: number): void {
    const { columns, rows } = this.#grid
    const column = node % columns
    // Without the tests for the border, the step would wrap round: with 5 columns, node 10 begins
    // a row and node 9 ends the one above.
    if (column > 0) this.#reach(node, node - 1, -0.5, 0)
    if (column < columns - 1) this.#reach(node, node + 1, 0.5, 0)
    if (node >= columns) this.#reach(node, node - columns, 0, -0.5)
    if (node < (rows - 1) * columns) this.#reach(node, node + columns, 0, 0.5)
  }

  #reach(node: number, next: number, halfX: number, halfY: number): void {
    const { occupied, x, y, step, columns } = this.#grid
    const own = this.#owner[node]!
    const other = this.#owner[next]!
    if (!occupied[next] || other === own) return
    const middleX = x + ((node % columns) + halfX) * step
    const middleY = y + (Math.floor(node / columns) + halfY) * step
    // Halfway between two nodes there must be something visible too, or the flood would jump a
    // narrow gap.
    if (!(this.#job.alphaAt(middleX, middleY) > 0)) return
    // With a step of 2 and ways of 4 and 3, two areas that meet are 9 apart.
    if (other < 0) this.#take(next, own, this.#ways[node]! + step)
    else this.#meet(own, other, this.#ways[node]! + step + this.#ways[next]!)
  }
}

function isVisibleWay(alphaAt: AlphaTest, x: number, y: number, dx: number, dy: number): boolean {
  // The start itself is left out, as #seed has tested it before.
  return [0.25, 0.5, 0.75, 1].every((t) => alphaAt(x + dx * t, y + dy * t) > 0)
}
