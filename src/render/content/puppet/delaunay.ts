/** The corners of a triangle so large that every point lies in it. */
export const SUPER_VERTICES = 3

/**
 * A Delaunay triangulation that grows point by point. Triangles that a new point replaces stay in the arrays as dead
 * ones, so numbers of triangles and vertices never change.
 */
export class DelaunayTriangulation {
  readonly xs: number[]
  readonly ys: number[]
  /** Three vertices a triangle. */
  readonly tv: number[] = []
  /** The triangles across its edges, of which entry k begins at vertex k; -1 where there is none. */
  readonly tn: number[] = []
  readonly alive: number[] = []
  readonly #mark: number[] = []
  #stamp = 0
  /** Where the search for the next point begins: points mostly come along lines. */
  #last = 0
  /** By vertex, the new triangle whose outer edge starts or ends there. */
  readonly #startingAt: number[] = []
  readonly #endingAt: number[] = []

  /** For points from 0 to width and height, and some way round. */
  constructor(width: number, height: number) {
    const reach = 10 * Math.max(width, height) + 10
    const [x, y] = [width / 2, height / 2]
    this.xs = [x - 2 * reach, x + 2 * reach, x]
    this.ys = [y - reach, y - reach, y + 2 * reach]
    this.#addTriangle(0, 1, 2)
  }

  get vertexCount(): number {
    return this.xs.length
  }

  get triangleCount(): number {
    return this.alive.length
  }

  #addTriangle(a: number, b: number, c: number): number {
    this.tv.push(a, b, c)
    this.tn.push(-1, -1, -1)
    this.alive.push(1)
    this.#mark.push(0)
    return this.alive.length - 1
  }

  /** Positive when the point lies to the left of the way from a to b. */
  orient(a: number, b: number, x: number, y: number): number {
    const { xs, ys } = this
    return (xs[b]! - xs[a]!) * (y - ys[a]!) - (ys[b]! - ys[a]!) * (x - xs[a]!)
  }

  /** Whether the point lies within the circle through a triangle's corners. */
  #isInCircle(triangle: number, x: number, y: number): boolean {
    const { xs, ys, tv } = this
    const a = tv[3 * triangle]!
    const b = tv[3 * triangle + 1]!
    const c = tv[3 * triangle + 2]!
    const ax = xs[a]! - x
    const ay = ys[a]! - y
    const bx = xs[b]! - x
    const by = ys[b]! - y
    const cx = xs[c]! - x
    const cy = ys[c]! - y
    const a2 = ax * ax + ay * ay
    const b2 = bx * bx + by * by
    const c2 = cx * cx + cy * cy
    return ax * (by * c2 - b2 * cy) - ay * (bx * c2 - b2 * cx) + a2 * (bx * cy - by * cx) > 0
  }

  /** The first edge of the triangle, from `from` on, beyond which the point lies; -1 when it lies inside. */
  #edgeTowards(triangle: number, x: number, y: number, from: number): number {
    for (let i = 0; i < 3; i++) {
      const edge = (from + i) % 3
      const [a, b] = [this.tv[3 * triangle + edge]!, this.tv[3 * triangle + ((edge + 1) % 3)]!]
      if (this.orient(a, b, x, y) < 0) return edge
    }
    return -1
  }

  /** The triangle with the point in it, or -1. */
  #locate(x: number, y: number): number {
    const { alive, tn } = this
    let triangle = this.#last
    for (let step = 0; step < alive.length + 16; step++) {
      const edge = this.#edgeTowards(triangle, x, y, step % 3)
      if (edge < 0) return triangle
      triangle = tn[3 * triangle + edge]!
      if (triangle < 0) return -1
    }
    // Rounding can make the walk go in circles.
    return alive.findIndex((isAlive, index) => isAlive === 1 && this.#edgeTowards(index, x, y, 0) < 0)
  }

  /** The vertex that now stands at the point, which may be an old one; -1 outside of everything. */
  insert(x: number, y: number): number {
    const { xs, ys, tv } = this
    const found = this.#locate(x, y)
    if (found < 0) return -1
    for (let k = 0; k < 3; k++) {
      const vertex = tv[3 * found + k]!
      const [dx, dy] = [xs[vertex]! - x, ys[vertex]! - y]
      if (dx * dx + dy * dy <= 1e-6) return vertex
    }
    const vertex = xs.length
    xs.push(x)
    ys.push(y)
    this.#fillCavity(this.#cavityAround(found, x, y), vertex)
    return vertex
  }

  /** All triangles whose circles hold the point. */
  #cavityAround(found: number, x: number, y: number): number[] {
    const stamp = ++this.#stamp
    const cavity = [found]
    this.#mark[found] = stamp
    for (let at = 0; at < cavity.length; at++) {
      for (let edge = 0; edge < 3; edge++) {
        const neighbour = this.tn[3 * cavity[at]! + edge]!
        if (neighbour < 0 || this.#mark[neighbour] === stamp || !this.#isInCircle(neighbour, x, y)) continue
        this.#mark[neighbour] = stamp
        cavity.push(neighbour)
      }
    }
    return cavity
  }

  /** Joins a vertex with the outline of the triangles that it replaces. */
  #fillCavity(cavity: readonly number[], vertex: number): void {
    const { tv, tn, alive } = this
    const firstNew = alive.length
    for (const old of cavity) {
      for (let edge = 0; edge < 3; edge++) {
        const outside = tn[3 * old + edge]!
        if (outside >= 0 && this.#mark[outside] === this.#stamp) continue
        const [start, end] = [tv[3 * old + edge]!, tv[3 * old + ((edge + 1) % 3)]!]
        const triangle = this.#addTriangle(start, end, vertex)
        tn[3 * triangle] = outside
        if (outside >= 0) this.#pointBack(outside, end, start, triangle)
        this.#startingAt[start] = triangle
        this.#endingAt[end] = triangle
      }
    }
    for (let triangle = firstNew; triangle < alive.length; triangle++) {
      const next = this.#startingAt[tv[3 * triangle + 1]!] ?? -1
      const before = this.#endingAt[tv[3 * triangle]!] ?? -1
      tn[3 * triangle + 1] = next >= firstNew ? next : -1
      tn[3 * triangle + 2] = before >= firstNew ? before : -1
    }
    for (const old of cavity) alive[old] = 0
    this.#last = firstNew
  }

  #pointBack(outside: number, from: number, to: number, triangle: number): void {
    for (let edge = 0; edge < 3; edge++) {
      const isShared = this.tv[3 * outside + edge] === from && this.tv[3 * outside + ((edge + 1) % 3)] === to
      if (isShared) this.tn[3 * outside + edge] = triangle
    }
  }

  edgeKeys(): Set<number> {
    const { tv, tn, alive } = this
    const keys = new Set<number>()
    for (let triangle = 0; triangle < alive.length; triangle++) {
      if (!alive[triangle]) continue
      for (let edge = 0; edge < 3; edge++) {
        // Of two triangles with a common edge, one is enough.
        if (tn[3 * triangle + edge]! > triangle) continue
        keys.add(edgeKey(tv[3 * triangle + edge]!, tv[3 * triangle + ((edge + 1) % 3)]!))
      }
    }
    return keys
  }
}

/** One number for an edge in both directions. */
export function edgeKey(a: number, b: number): number {
  return a < b ? a * 2097152 + b : b * 2097152 + a
}
