import type { Steps } from '../../../base/cooperative-tasks.ts'
import type { MeshJob } from './mesh-job.ts'
import { type BlendRows, SOLID_ALPHA } from './puppet-types.ts'

const STEP_VERTICES = 32
const BOUND_TO = 3
const RINGS = 3

/**
 * Binds every vertex outside of the shape to up to three nearby ones on it. Answers how much of whose motion each then
 * follows, or null when all vertices are on the shape.
 */
export function* bindLooseVertices(job: MeshJob): Steps<BlendRows | null> {
  const { solid } = job
  const components = labelComponents(job)
  const preferred = preferredComponents(job, components)
  const binder = new Binder(job, components, preferred)
  const bound = new Map<number, number[]>()
  for (let vertex = 0; vertex < solid.length; vertex++) {
    if (vertex % STEP_VERTICES === 0) yield
    const to = solid[vertex] ? [] : binder.bind(vertex)
    if (to.length > 0) bound.set(vertex, to)
  }
  return bound.size > 0 ? yield* blendRows(job, bound) : null
}

/** By vertex, the number of its piece of the shape; -1 for those tied to none. */
function labelComponents({ solid, links }: MeshJob): Int32Array {
  const components = new Int32Array(solid.length).fill(-1)
  let count = 0
  for (let start = 0; start < solid.length; start++) {
    if (!solid[start] || components[start]! >= 0) continue
    const reached = [start]
    components[start] = count
    for (const vertex of reached) {
      for (const neighbour of links.of[vertex]!) {
        if (components[neighbour]! >= 0) continue
        components[neighbour] = count
        reached.push(neighbour)
      }
    }
    count++
  }
  return components
}

/** Vertices outside belong to the piece with which they share a triangle, the most opaque one if there are several. */
function preferredComponents({ verts, tris, solid, alphaAt }: MeshJob, components: Int32Array): Int32Array {
  const preferred = new Int32Array(solid.length).fill(-1)
  const best = new Float32Array(solid.length)
  for (let k = 0; k < tris.length; k += 3) {
    const corners = [tris[k]!, tris[k + 1]!, tris[k + 2]!]
    const touched = new Set(corners.filter((vertex) => solid[vertex]).map((vertex) => components[vertex]!))
    if (touched.size !== 1 || corners.every((vertex) => solid[vertex])) continue
    const mean = (axis: 0 | 1) => corners.reduce((sum, vertex) => sum + verts[2 * vertex + axis]!, 0) / 3
    const alpha = alphaAt(mean(0), mean(1))
    for (const vertex of corners) {
      if (solid[vertex] || !(alpha > best[vertex]!)) continue
      best[vertex] = alpha
      preferred[vertex] = [...touched][0]!
    }
  }
  return preferred
}

class Binder {
  readonly #job: MeshJob
  readonly #components: Int32Array
  readonly #preferred: Int32Array
  readonly #solids: Int32Array
  /** By component, the solid vertex nearest to the one that is being bound, and how far it is, squared. */
  readonly #nearest: Int32Array
  readonly #distances: Float64Array

  constructor(job: MeshJob, components: Int32Array, preferred: Int32Array) {
    this.#job = job
    this.#components = components
    this.#preferred = preferred
    this.#solids = Int32Array.from([...job.solid.keys()].filter((vertex) => job.solid[vertex]))
    const count = components.reduce((most, component) => Math.max(most, component + 1), 0)
    this.#nearest = new Int32Array(count)
    this.#distances = new Float64Array(count)
  }

  /** The vertices that it is now tied to. */
  bind(vertex: number): number[] {
    const { support, links, solid } = this.#job
    const component = this.#components[vertex]!
    const preferred = support[vertex] && component >= 0 ? component : this.#preferred[vertex]!
    this.#findNearest(vertex)
    const chosen = preferred >= 0 ? preferred : this.#leastGap(vertex)
    if (chosen < 0) return []
    if (support[vertex] && component < 0) this.#spread(vertex, chosen)
    const winner = this.#nearest[chosen]!
    const candidates = [winner, ...links.of[winner]!.filter((neighbour) => solid[neighbour])]
    const byDistance = candidates.map((to) => ({ to, distance: this.#squaredDistance(vertex, to) }))
    const bound = byDistance.toSorted((a, b) => a.distance - b.distance).slice(0, BOUND_TO)
    return bound.map(({ to }) => {
      links.join(vertex, to)
      return to
    })
  }

  #squaredDistance(a: number, b: number): number {
    const { verts } = this.#job
    const [dx, dy] = [verts[2 * a]! - verts[2 * b]!, verts[2 * a + 1]! - verts[2 * b + 1]!]
    return dx * dx + dy * dy
  }

  #findNearest(vertex: number): void {
    this.#distances.fill(Infinity)
    for (const solid of this.#solids) {
      const component = this.#components[solid]!
      const distance = this.#squaredDistance(vertex, solid)
      if (distance >= this.#distances[component]!) continue
      this.#distances[component] = distance
      this.#nearest[component] = solid
    }
  }

  /** The component whose straight way to the vertex leaves the shape last. */
  #leastGap(vertex: number): number {
    let [chosen, least, way] = [-1, Infinity, Infinity]
    this.#distances.forEach((squared, component) => {
      const distance = Math.sqrt(squared)
      const gap = this.#distances.length > 1 ? this.#gapBetween(this.#nearest[component]!, vertex, distance) : 0
      const isTie = Math.abs(gap - least) <= 1e-6
      if (isTie ? distance < way : gap < least) [chosen, least, way] = [component, gap, distance]
    })
    return chosen
  }

  /** How much of the way lies beyond the place where it leaves the shape. */
  #gapBetween(from: number, to: number, distance: number): number {
    const { verts, alphaAt } = this.#job
    const [x, y] = [verts[2 * from]!, verts[2 * from + 1]!]
    const [dx, dy] = [verts[2 * to]! - x, verts[2 * to + 1]! - y]
    const steps = Math.max(1, Math.ceil(2 * distance))
    for (let step = 1; step <= steps; step++) {
      const t = step / steps
      if (!(alphaAt(x + dx * t, y + dy * t) >= SOLID_ALPHA)) return distance * (1 - (step - 0.5) / steps)
    }
    return 0
  }

  /** All vertices of the band that hang together follow the same component. */
  #spread(start: number, component: number): void {
    const { support, links } = this.#job
    const components = this.#components
    components[start] = component
    const reached = [start]
    for (const vertex of reached) {
      for (const neighbour of links.of[vertex]!) {
        if (!support[neighbour] || components[neighbour]! >= 0) continue
        components[neighbour] = component
        reached.push(neighbour)
      }
    }
  }
}

/** Weights fall with the distance, over an area a few edges wide, so that neighbours follow nearly the same. */
function* blendRows(job: MeshJob, bound: ReadonlyMap<number, number[]>): Steps<BlendRows> {
  const { solid } = job
  const rows = new BlendWeights(job)
  const start = new Int32Array(solid.length + 1)
  for (let vertex = 0; vertex < solid.length; vertex++) {
    if (vertex % STEP_VERTICES === 0) yield
    const to = bound.get(vertex)
    if (to) rows.add(vertex, to)
    start[vertex + 1] = rows.to.length
  }
  return { start, to: Int32Array.from(rows.to), weights: Float32Array.from(rows.weights) }
}

class BlendWeights {
  readonly to: number[] = []
  readonly weights: number[] = []
  readonly #verts: Float32Array
  readonly #neighbours: readonly (readonly number[])[]
  /** By vertex, the sum of the lengths of its edges to solid ones. */
  readonly #lengths: Float64Array
  /** By vertex, the last one that gathered it. */
  readonly #gatheredBy: Int32Array

  constructor({ verts, solid, links }: MeshJob) {
    this.#verts = verts
    this.#neighbours = links.of.map((neighbours) => neighbours.filter((neighbour) => solid[neighbour]))
    this.#gatheredBy = new Int32Array(solid.length).fill(-1)
    this.#lengths = Float64Array.from(this.#neighbours, (neighbours, vertex) =>
      neighbours.reduce((sum, neighbour) => sum + this.#distance(vertex, neighbour), 0),
    )
  }

  #distance(a: number, b: number): number {
    const verts = this.#verts
    return Math.hypot(verts[2 * a]! - verts[2 * b]!, verts[2 * a + 1]! - verts[2 * b + 1]!)
  }

  add(vertex: number, bound: readonly number[]): void {
    const targets = this.#withRings(vertex, bound)
    const distances = targets.map((target) => this.#distance(vertex, target))
    const nearest = Math.min(...distances)
    let [edges, length] = [0, 0]
    for (const target of targets) {
      edges += this.#neighbours[target]!.length
      length += this.#lengths[target]!
    }
    const width = Math.max(1, 1.25 * (edges > 0 ? length / edges : nearest))
    const raw = distances.map((distance) => Math.exp(-(((distance - nearest) / width) ** 2)))
    const sum = raw.reduce((total, weight) => total + weight, 0)
    targets.forEach((target, index) => {
      this.to.push(target)
      this.weights.push(raw[index]! / sum)
    })
  }

  /** With everything that is up to three edges farther on the shape. */
  #withRings(vertex: number, bound: readonly number[]): number[] {
    const gathered = [...bound]
    for (const target of bound) this.#gatheredBy[target] = vertex
    let from = 0
    for (let ring = 0; ring < RINGS; ring++) {
      const end = gathered.length
      for (; from < end; from++) {
        for (const neighbour of this.#neighbours[gathered[from]!]!) {
          if (this.#gatheredBy[neighbour] === vertex) continue
          this.#gatheredBy[neighbour] = vertex
          gathered.push(neighbour)
        }
      }
    }
    return gathered
  }
}
