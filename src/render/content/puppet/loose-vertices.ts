import type { PinWeights } from './pin-weights.ts'
import type { PuppetMesh } from './puppet-types.ts'
import { writeRotation } from './rigid-maps.ts'

/**
 * Moves the vertices of the band round the shape like the part of it that they are bound to. Where that part has an area,
 * their places follow from its vertices' places by fixed weights; elsewhere they turn with it.
 */
export class LooseVertices {
  readonly #mesh: PuppetMesh
  /** By entry of the blend rows; what moves along is a sum of places. */
  readonly #factors: Float64Array
  readonly #affine: number[] = []
  readonly #rigid: number[] = []
  readonly #cosines: Float64Array
  readonly #sines: Float64Array

  constructor(mesh: PuppetMesh, { snap }: PinWeights) {
    this.#mesh = mesh
    const vertexCount = snap.length
    const { blend } = mesh
    this.#factors = new Float64Array(blend?.to.length ?? 0)
    this.#cosines = new Float64Array(vertexCount)
    this.#sines = new Float64Array(vertexCount)
    if (!blend) return
    // Those that carry the picture stay where the solver put them: moved one by one, they would give it lumps.
    const isCore = mesh.support.slice()
    for (const vertex of mesh.tris.subarray(0, mesh.coreIndexCount)) isCore[vertex] = 1
    for (let vertex = 0; vertex < vertexCount; vertex++) {
      if (isCore[vertex] || snap[vertex]! >= 0 || blend.start[vertex] === blend.start[vertex + 1]) continue
      if (this.#setFactors(vertex)) this.#affine.push(vertex)
      else this.#rigid.push(vertex)
    }
  }

  /** False when the vertices that it follows lie on a line. */
  #setFactors(vertex: number): boolean {
    const { verts, blend } = this.#mesh
    const { start, to, weights } = blend!
    const [from, end] = [start[vertex]!, start[vertex + 1]!]
    let [sum, cx, cy] = [0, 0, 0]
    for (let e = from; e < end; e++) {
      sum += weights[e]!
      cx += weights[e]! * verts[2 * to[e]!]!
      cy += weights[e]! * verts[2 * to[e]! + 1]!
    }
    cx /= sum
    cy /= sum
    let [xx, xy, yy] = [0, 0, 0]
    for (let e = from; e < end; e++) {
      const [x, y] = [verts[2 * to[e]!]! - cx, verts[2 * to[e]! + 1]! - cy]
      xx += weights[e]! * x * x
      xy += weights[e]! * x * y
      yy += weights[e]! * y * y
    }
    const determinant = xx * yy - xy * xy
    if (!(determinant > 1e-8 * (xx + yy) ** 2)) return false
    const [dx, dy] = [verts[2 * vertex]! - cx, verts[2 * vertex + 1]! - cy]
    const [gx, gy] = [(yy * dx - xy * dy) / determinant, (xx * dy - xy * dx) / determinant]
    for (let e = from; e < end; e++) {
      const [x, y] = [verts[2 * to[e]!]! - cx, verts[2 * to[e]! + 1]! - cy]
      this.#factors[e] = weights[e]! * (1 / sum + x * gx + y * gy)
    }
    return true
  }

  follow(places: Float64Array): void {
    if (!this.#mesh.blend) return
    const { start, to } = this.#mesh.blend
    for (const vertex of this.#affine) {
      let x = 0
      let y = 0
      for (let e = start[vertex]!; e < start[vertex + 1]!; e++) {
        x += this.#factors[e]! * places[2 * to[e]!]!
        y += this.#factors[e]! * places[2 * to[e]! + 1]!
      }
      places[2 * vertex] = x
      places[2 * vertex + 1] = y
    }
    if (this.#rigid.length > 0) this.#turnAlong(places)
  }

  #turnAlong(places: Float64Array): void {
    const { verts, blend } = this.#mesh
    const { start, to, weights } = blend!
    const turned = new Set<number>()
    for (const vertex of this.#rigid) {
      let [x, y] = [0, 0]
      for (let e = start[vertex]!; e < start[vertex + 1]!; e++) {
        const target = to[e]!
        if (!turned.has(target)) this.#fitRotation(target, places)
        turned.add(target)
        const [cosine, sine] = [this.#cosines[target]!, this.#sines[target]!]
        const [dx, dy] = [verts[2 * vertex]! - verts[2 * target]!, verts[2 * vertex + 1]! - verts[2 * target + 1]!]
        x += weights[e]! * (places[2 * target]! + cosine * dx - sine * dy)
        y += weights[e]! * (places[2 * target + 1]! + sine * dx + cosine * dy)
      }
      places[2 * vertex] = x
      places[2 * vertex + 1] = y
    }
  }

  #fitRotation(vertex: number, places: Float64Array): void {
    const { verts, adj, adjStart, solid } = this.#mesh
    let [dot, cross] = [0, 0]
    for (let e = adjStart[vertex]!; e < adjStart[vertex + 1]!; e++) {
      const other = adj[e]!
      if (!solid[other]) continue
      const [ex, ey] = [verts[2 * vertex]! - verts[2 * other]!, verts[2 * vertex + 1]! - verts[2 * other + 1]!]
      const [fx, fy] = [places[2 * vertex]! - places[2 * other]!, places[2 * vertex + 1]! - places[2 * other + 1]!]
      dot += ex * fx + ey * fy
      cross += ex * fy - ey * fx
    }
    writeRotation(this.#cosines, this.#sines, vertex, dot, cross)
  }
}
