/** Which vertices are tied to each other, in the order in which they were joined. */
export class VertexLinks {
  readonly of: number[][]

  constructor(count: number) {
    this.of = Array.from({ length: count }, () => [])
  }

  join(a: number, b: number): void {
    if (a === b || this.of[a]!.includes(b)) return
    this.of[a]!.push(b)
    this.of[b]!.push(a)
  }

  /** All neighbours in one list, ascending for each vertex, and where each vertex's begin. */
  toRows(): { adj: Int32Array; adjStart: Int32Array } {
    const adjStart = new Int32Array(this.of.length + 1)
    this.of.forEach((neighbours, vertex) => (adjStart[vertex + 1] = adjStart[vertex]! + neighbours.length))
    const adj = new Int32Array(adjStart[this.of.length]!)
    this.of.forEach((neighbours, vertex) =>
      adj.set(
        neighbours.toSorted((a, b) => a - b),
        adjStart[vertex]!,
      ),
    )
    return { adj, adjStart }
  }
}

/** Groups that grow together. */
export class VertexGroups {
  readonly #parents: Int32Array
  readonly #heights: Uint8Array

  constructor(links: VertexLinks) {
    this.#parents = Int32Array.from(links.of, (_neighbours, vertex) => vertex)
    this.#heights = new Uint8Array(links.of.length)
    links.of.forEach((neighbours, vertex) => {
      for (const neighbour of neighbours) this.merge(vertex, neighbour)
    })
  }

  /** The same number for all vertices of a group. */
  find(vertex: number): number {
    const parents = this.#parents
    let at = vertex
    while (parents[at] !== at) at = parents[at] = parents[parents[at]!]!
    return at
  }

  /** Whether they were two groups. */
  merge(a: number, b: number): boolean {
    const [first, second] = [this.find(a), this.find(b)]
    if (first === second) return false
    const heights = this.#heights
    const [low, high] = heights[first]! < heights[second]! ? [first, second] : [second, first]
    if (heights[low] === heights[high]) heights[high]!++
    this.#parents[low] = high
    return true
  }
}
