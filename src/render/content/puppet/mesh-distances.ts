/*
 * Finds shortest ways along the mesh's edges from a place to its vertices, with Dijkstra's
 * algorithm. The search starts at the vertex nearest to the place and takes the closest open
 * vertex from a binary heap until none is left. That heap is kept between calls, and each finished
 * search leaves it empty for the next.
 */
import type { PuppetMesh } from './puppet-types.ts'

/** Distances along a mesh's edges, which lead round transparent gaps. */
export class MeshDistances {
  readonly #mesh: PuppetMesh
  /** A heap: the nearest vertex first. */
  readonly #heap: { distance: number; vertex: number }[] = []

  constructor(mesh: PuppetMesh) {
    this.#mesh = mesh
  }

  /** By vertex; infinite for those that can't be reached. Places beside the mesh start at its nearest vertex. */
  from(x: number, y: number): Float64Array {
    const { verts, adj, adjStart, support } = this.#mesh
    const distances = new Float64Array(verts.length / 2).fill(Infinity)
    const start = this.#nearestTo(x, y)
    const gap = Math.hypot(verts[2 * start]! - x, verts[2 * start + 1]! - y)
    distances[start] = 0
    this.#push(0, start)
    for (let next = this.#pop(); next; next = this.#pop()) {
      // A vertex is pushed again when a shorter way turns up, and its older entries stay in the
      // heap. They are recognised by a distance above the recorded one.
      const { distance, vertex } = next
      // Only the shape and what it reaches passes a pull on.
      if (distance > distances[vertex]! || (vertex !== start && !support[vertex])) continue
      for (let e = adjStart[vertex]!; e < adjStart[vertex + 1]!; e++) {
        const other = adj[e]!
        const dx = verts[2 * other]! - verts[2 * vertex]!
        const dy = verts[2 * other + 1]! - verts[2 * vertex + 1]!
        const way = distance + Math.sqrt(dx * dx + dy * dy)
        if (way >= distances[other]!) continue
        distances[other] = way
        this.#push(way, other)
      }
    }
    // Infinite distances stay infinite when the gap is added.
    return gap > 1e-6 ? distances.map((distance) => distance + gap) : distances
  }

  #nearestTo(x: number, y: number): number {
    const { verts } = this.#mesh
    let nearest = 0
    let least = Infinity
    for (let vertex = 0; vertex < verts.length / 2; vertex++) {
      const dx = verts[2 * vertex]! - x
      const dy = verts[2 * vertex + 1]! - y
      const squared = dx * dx + dy * dy
      // Of equally near vertices, the one with the lowest number wins.
      if (squared >= least) continue
      least = squared
      nearest = vertex
    }
    return nearest
  }

  #push(distance: number, vertex: number): void {
    const heap = this.#heap
    let at = heap.length
    while (at > 0) {
      const parent = (at - 1) >> 1
      if (heap[parent]!.distance <= distance) break
      heap[at] = heap[parent]!
      at = parent
    }
    heap[at] = { distance, vertex }
  }

  #pop(): { distance: number; vertex: number } | undefined {
    const heap = this.#heap
    const top = heap[0]
    const last = heap.pop()
    // With one entry, top and last are the same and nothing needs to move; with none, undefined
    // ends the search.
    if (!last || heap.length === 0) return top
    let at = 0
    for (;;) {
      // Children of 2 are 5 and 6; the nearer one moves up until the last entry fits.
      let child = 2 * at + 1
      if (child + 1 < heap.length && heap[child + 1]!.distance < heap[child]!.distance) child++
      if (child >= heap.length || heap[child]!.distance >= last.distance) break
      heap[at] = heap[child]!
      at = child
    }
    heap[at] = last
    return top
  }
}
