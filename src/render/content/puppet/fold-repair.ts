import type { Steps } from '../../../base/cooperative-tasks.ts'

/** Triangles keep at least this part of their area, and their orientation. */
const LEAST_AREA = 0.01
/** Steps go a little too far, so that neighbours need fewer. */
const EAGERNESS = 1.5
const STEP_TRIANGLES = 20_000

interface FoldRepairOptions {
  sweeps: number
  /** Every other sweep goes backwards, so that folds leave in both directions. */
  alternates?: boolean
}

/** Unfolds triangles that a deformation has turned over, by moving those of their corners that may move. */
export class FoldRepair {
  readonly #tris: Uint16Array
  readonly #isMovable: Uint8Array
  /** Twice the area of each triangle at rest; 0 for those that nothing can be done about. */
  readonly #areas: Float64Array

  constructor(rest: Float32Array, tris: Uint16Array, isMovable: Uint8Array) {
    this.#tris = tris
    this.#isMovable = isMovable
    this.#areas = new Float64Array(tris.length / 3)
    for (let triangle = 0; triangle < this.#areas.length; triangle++) {
      const [a, b, c] = [tris[3 * triangle]!, tris[3 * triangle + 1]!, tris[3 * triangle + 2]!]
      const area = doubledArea(rest, a, b, c)
      const canChange = isMovable[a] || isMovable[b] || isMovable[c]
      this.#areas[triangle] = canChange && Math.abs(area) >= 1e-10 ? area : 0
    }
  }

  /** Changes the places of vertices, given as pairs of x and y. */
  *run(places: Float32Array | Float64Array, { sweeps, alternates = false }: FoldRepairOptions): Steps<void> {
    const count = this.#areas.length
    let seen = 0
    for (let sweep = 0; sweep < sweeps; sweep++) {
      let repaired = 0
      const isBackward = alternates && sweep % 2 === 1
      for (let at = 0; at < count; at++) {
        if (this.#unfold(places, isBackward ? count - 1 - at : at)) repaired++
      }
      if (repaired === 0) return
      seen += count
      if (seen > STEP_TRIANGLES) {
        seen = 0
        yield
      }
    }
  }

  #unfold(places: Float32Array | Float64Array, triangle: number): boolean {
    const rest = this.#areas[triangle]!
    if (rest === 0) return false
    const a = this.#tris[3 * triangle]!
    const b = this.#tris[3 * triangle + 1]!
    const c = this.#tris[3 * triangle + 2]!
    const sign = rest < 0 ? -1 : 1
    const wanted = LEAST_AREA * Math.abs(rest)
    const area = sign * doubledArea(places, a, b, c)
    if (area >= wanted) return false
    const isMovable = this.#isMovable
    const [ax, ay, bx, by] = [places[2 * a]!, places[2 * a + 1]!, places[2 * b]!, places[2 * b + 1]!]
    const [cx, cy] = [places[2 * c]!, places[2 * c + 1]!]
    // How the area grows when a corner moves: a right angle away from the opposite edge.
    const [ga, gb, gc] = [
      (bx - cx) ** 2 + (by - cy) ** 2,
      (cx - ax) ** 2 + (cy - ay) ** 2,
      (ax - bx) ** 2 + (ay - by) ** 2,
    ]
    const total = (isMovable[a] ? ga : 0) + (isMovable[b] ? gb : 0) + (isMovable[c] ? gc : 0)
    if (!(total >= 1e-16)) return false
    const push = (EAGERNESS * (wanted - area) * sign) / total
    const move = (vertex: number, dx: number, dy: number) => {
      if (!isMovable[vertex]) return
      places[2 * vertex]! += push * dx
      places[2 * vertex + 1]! += push * dy
    }
    move(a, by - cy, cx - bx)
    move(b, cy - ay, ax - cx)
    move(c, ay - by, bx - ax)
    return true
  }
}

function doubledArea(places: Float32Array | Float64Array, a: number, b: number, c: number): number {
  const x = places[2 * a]!
  const y = places[2 * a + 1]!
  return (places[2 * b]! - x) * (places[2 * c + 1]! - y) - (places[2 * b + 1]! - y) * (places[2 * c]! - x)
}
