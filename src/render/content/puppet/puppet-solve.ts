/*
 * Alternates between two problems that are each easy alone: with the vertices' places given, the
 * rotation of each vertex's surroundings follows from its edges, and with the rotations given, the
 * places follow from a linear system. One solver is kept per set of pin weights, and its work
 * arrays are used again by each solve. The first guess and the pins' sums have to be ready before
 * the first round, since each round reads them. Loose vertices and folds are dealt with after the
 * last round, and the answer is a 32-bit copy.
 */
import type { Steps } from '../../../base/cooperative-tasks.ts'
import { FoldRepair } from './fold-repair.ts'
import { findLockedVertices } from './locked-vertices.ts'
import { LooseVertices } from './loose-vertices.ts'
import type { PinWeights } from './pin-weights.ts'
import type { PuppetMesh } from './puppet-types.ts'
import { mlsRigidPoint, writeRotation } from './rigid-maps.ts'
import { solveSkylineCholesky } from './skyline-cholesky.ts'

export const PUPPET_DEFAULT_REFINEMENT = 20

/** Vertices times iterations between two steps. */
const STEP_WORK = 4000
const REPAIR_SWEEPS = 320
/** Where the system was too large to be factored. */
const RELAXATION_SWEEPS = 16

/**
 * Weak keys let a solver go together with its weights, although the solver itself refers to them.
 */
const solvers = new WeakMap<PinWeights, PuppetSolver>()

/**
 * Where the mesh's vertices go when its pins stand at the given places: as little stretched as can be. The same array
 * is answered again while nothing changes. `refinement` is how often shape and rotations are worked out in turn.
 */
export function solvePuppetMesh(
  mesh: PuppetMesh,
  hold: PinWeights,
  pins: Float32Array,
  refinement = PUPPET_DEFAULT_REFINEMENT,
): Steps<Float32Array> {
  let solver = solvers.get(hold)
  // Another mesh with the same weights needs a new solver, because the edges at rest are measured
  // in the constructor.
  if (solver?.mesh !== mesh) solvers.set(hold, (solver = new PuppetSolver(mesh, hold)))
  // NaN and both infinities give the default of 20. Other values are rounded and then limited: 2.6
  // gives 3, 0 gives 1 and 250 gives 100.
  const iterations = Number.isFinite(refinement) ? Math.round(refinement) : PUPPET_DEFAULT_REFINEMENT
  return solver.solve(pins, Math.min(100, Math.max(1, iterations)))
}

/** Keeps everything that doesn't depend on where the pins are, and the last answer. */
class PuppetSolver {
  readonly mesh: PuppetMesh
  readonly #hold: PinWeights
  /**
   * The pins are a copy, but the result is the very array that callers received, so nobody may
   * write to it.
   */
  #last: { pins: Float32Array; iterations: number; result: Float32Array } | null = null
  /**
   * Stays unchanged during the rounds, as the anchors pull towards it in each of them, while the
   * places move on.
   */
  readonly #guess: Float64Array
  readonly #places: Float64Array
  /**
   * These four can't be readonly: each smoothing pass swaps the current pair with the next one.
   */
  #cosines: Float64Array
  #sines: Float64Array
  #nextCosines: Float64Array
  #nextSines: Float64Array
  /** By entry of `adj`, the way between its ends at rest, times its stiffness. */
  readonly #edgeX: Float64Array
  readonly #edgeY: Float64Array
  /** By row: the right-hand side, the solution, and what the pins add to the former. */
  readonly #bx: Float64Array
  readonly #by: Float64Array
  readonly #xx: Float64Array
  readonly #xy: Float64Array
  readonly #pinX: Float64Array
  readonly #pinY: Float64Array
  readonly #loose: LooseVertices
  readonly #folds: FoldRepair

  constructor(mesh: PuppetMesh, hold: PinWeights) {
    const vertexCount = mesh.verts.length / 2
    const byVertex = () => new Float64Array(vertexCount)
    const byRow = () => new Float64Array(hold.diag.length)
    this.mesh = mesh
    this.#hold = hold
    this.#guess = new Float64Array(2 * vertexCount)
    this.#places = new Float64Array(2 * vertexCount)
    ;[this.#cosines, this.#sines, this.#nextCosines, this.#nextSines] = [byVertex(), byVertex(), byVertex(), byVertex()]
    ;[this.#bx, this.#by, this.#xx, this.#xy, this.#pinX, this.#pinY] = [
      byRow(),
      byRow(),
      byRow(),
      byRow(),
      byRow(),
      byRow(),
    ]
    this.#edgeX = new Float64Array(hold.edgeW.length)
    this.#edgeY = new Float64Array(hold.edgeW.length)
    this.#measureEdges()
    this.#loose = new LooseVertices(mesh, hold)
    // A vertex that sits on a pin must stay there, so the repair may not move it.
    const isMovable = Uint8Array.from(hold.snap, (pin) => (pin < 0 ? 1 : 0))
    this.#folds = new FoldRepair(mesh.verts, mesh.tris.subarray(0, mesh.coreIndexCount), isMovable)
  }

  /**
   * Each way leads from the neighbour to the vertex, the same direction that #fitRotations uses
   * for the bent mesh. With a stiffness of 2, a vertex at x = 10 and its neighbour at x = 4, the
   * entry is 12.
   */
  #measureEdges(): void {
    const { verts, adj, adjStart } = this.mesh
    const { edgeW } = this.#hold
    for (let vertex = 0; vertex < verts.length / 2 && edgeW.length > 0; vertex++) {
      for (let e = adjStart[vertex]!; e < adjStart[vertex + 1]!; e++) {
        this.#edgeX[e] = edgeW[e]! * (verts[2 * vertex]! - verts[2 * adj[e]!]!)
        this.#edgeY[e] = edgeW[e]! * (verts[2 * vertex + 1]! - verts[2 * adj[e]! + 1]!)
      }
    }
  }

  *solve(pins: Float32Array, iterations: number): Steps<Float32Array> {
    const last = this.#last
    // One more or less iteration is another answer, even for the same pins.
    if (last?.iterations === iterations && isSamePlaces(last.pins, pins)) return last.result
    const result = this.#moved(pins) ?? (yield* this.#bent(pins, iterations))
    // Remembered only now: the work may be stopped on its way.
    this.#last = { pins: pins.slice(), iterations, result }
    return result
  }

  /** The answer when all pins have moved by the same way; null when they haven't. */
  #moved(pins: Float32Array): Float32Array | null {
    const { restPins, nPins, unpinned } = this.#hold
    // A copy, since the mesh's own places must stay as they are. Without pins it is the answer.
    const result = this.mesh.verts.slice()
    if (nPins === 0) return result
    // The first pin sets the way that the others have to match within 1e-5 on each axis. Pins that
    // go from (0, 0) and (10, 0) to (3, 1) and (13, 1) move the mesh by (3, 1). A single pin
    // always matches, so it can shift the mesh but never bend it.
    const dx = pins[0]! - restPins[0]!
    const dy = pins[1]! - restPins[1]!
    for (let pin = 1; pin < nPins; pin++) {
      if (Math.abs(pins[2 * pin]! - restPins[2 * pin]! - dx) > 1e-5) return null
      if (Math.abs(pins[2 * pin + 1]! - restPins[2 * pin + 1]! - dy) > 1e-5) return null
    }
    for (let vertex = 0; vertex < unpinned.length; vertex++) {
      // Vertices marked here stay at rest even when all pins move.
      if (unpinned[vertex]) continue
      result[2 * vertex]! += dx
      result[2 * vertex + 1]! += dy
    }
    return result
  }

  *#bent(pins: Float32Array, iterations: number): Steps<Float32Array> {
    const { snap, smoothPasses } = this.#hold
    const places = this.#places
    this.#guessPlaces(pins)
    // Vertices without a row keep these places through all rounds, because only those with a row
    // are solved for.
    places.set(this.#guess)
    this.#addPins(pins)
    const locked = findLockedVertices(this.mesh, this.#hold, pins)
    let work = 0
    for (let iteration = 0; iteration < iterations; iteration++) {
      // Tested before a round, so there is no pause after the last one. With 1500 vertices the
      // count is 4500 after three rounds, and the fourth begins with a pause.
      if (work > STEP_WORK) {
        work = 0
        yield
      }
      work += snap.length
      this.#fitRotations(locked)
      for (let pass = 0; pass < smoothPasses; pass++) this.#smoothRotations(locked)
      this.#solvePlaces()
    }
    this.#loose.follow(places)
    yield
    yield* this.#folds.run(places, { sweeps: REPAIR_SWEEPS, alternates: true })
    // The next solve writes over the work array, so the answer must not share it.
    return Float32Array.from(places)
  }

  /** Each vertex follows the pins near it. */
  #guessPlaces(now: Float32Array): void {
    const { verts } = this.mesh
    const { weights, restCentroid, snap, restPins: rest, nPins: count } = this.#hold
    const guess = this.#guess
    for (let vertex = 0; vertex < snap.length; vertex++) {
      const pin = snap[vertex]!
      // With weights that are all zero, mlsRigidPoint would answer the point less its centroid, so
      // a vertex that no pin reaches is left at rest instead. For the others the weights must add
      // up to one, as that function doesn't divide by their sum.
      const isReached = pin >= 0 || weights.subarray(vertex * count, (vertex + 1) * count).some((weight) => weight > 0)
      const centroid = { x: restCentroid[2 * vertex]!, y: restCentroid[2 * vertex + 1]! }
      const point = { x: verts[2 * vertex]!, y: verts[2 * vertex + 1]! }
      if (pin >= 0) guess.set([now[2 * pin]!, now[2 * pin + 1]!], 2 * vertex)
      else if (isReached)
        mlsRigidPoint({ rest, now, count }, weights, vertex * count, centroid, point, guess, 2 * vertex)
      else guess.set([point.x, point.y], 2 * vertex)
    }
  }

  /**
   * Neighbours on pins have known places, so their share belongs on the right-hand side. It
   * doesn't change between rounds and is summed once per solve. A stiffness of 2 to a pin at (30,
   * 10) adds (60, 20).
   */
  #addPins(pins: Float32Array): void {
    const { adj, adjStart } = this.mesh
    const { row, snap, edgeW } = this.#hold
    for (let vertex = 0; vertex < row.length; vertex++) {
      if (row[vertex]! < 0) continue
      let x = 0
      let y = 0
      for (let e = adjStart[vertex]!; e < adjStart[vertex + 1]!; e++) {
        const pin = snap[adj[e]!]!
        if (pin < 0) continue
        x += edgeW[e]! * pins[2 * pin]!
        y += edgeW[e]! * pins[2 * pin + 1]!
      }
      this.#pinX[row[vertex]!] = x
      this.#pinY[row[vertex]!] = y
    }
  }

  /** How each vertex's surroundings are turned now. */
  #fitRotations(locked: Uint8Array): void {
    const { adj, adjStart } = this.mesh
    const places = this.#places
    const edgeX = this.#edgeX
    const edgeY = this.#edgeY
    for (let vertex = 0; vertex < locked.length; vertex++) {
      // A locked vertex starts with a positive dot and skips its edges, which makes its rotation
      // exactly none.
      let dot = locked[vertex]!
      let cross = 0
      const x = places[2 * vertex]!
      const y = places[2 * vertex + 1]!
      for (let e = adjStart[vertex]!; e < adjStart[vertex + 1]! && !locked[vertex]; e++) {
        const fx = x - places[2 * adj[e]!]!
        const fy = y - places[2 * adj[e]! + 1]!
        // An edge that was (1, 0) at rest and is (0, 1) now gives dot 0 and cross 1, a quarter
        // turn.
        dot += edgeX[e]! * fx + edgeY[e]! * fy
        cross += edgeX[e]! * fy - edgeY[e]! * fx
      }
      writeRotation(this.#cosines, this.#sines, vertex, dot, cross)
    }
  }

  /**
   * Averages a vertex's direction with those of its neighbours. The results go to the second pair
   * of arrays, so that every vertex reads the state before the pass, whatever the order. Locked
   * vertices keep their rotation but still count for their neighbours.
   */
  #smoothRotations(locked: Uint8Array): void {
    const { adj, adjStart } = this.mesh
    const cosines = this.#cosines
    const sines = this.#sines
    for (let vertex = 0; vertex < locked.length; vertex++) {
      let cosine = cosines[vertex]!
      let sine = sines[vertex]!
      for (let e = adjStart[vertex]!; e < adjStart[vertex + 1]! && !locked[vertex]; e++) {
        cosine += cosines[adj[e]!]!
        sine += sines[adj[e]!]!
      }
      const length = Math.sqrt(cosine * cosine + sine * sine)
      // Opposite rotations cancel out, as (1, 0) and (-1, 0) do. The sum then has no direction,
      // and the vertex keeps its own.
      const isClear = length > 1e-12
      this.#nextCosines[vertex] = isClear ? cosine / length : cosines[vertex]!
      this.#nextSines[vertex] = isClear ? sine / length : sines[vertex]!
    }
    ;[this.#cosines, this.#nextCosines] = [this.#nextCosines, cosines]
    ;[this.#sines, this.#nextSines] = [this.#nextSines, sines]
  }

  /** The places that suit these rotations best. */
  #solvePlaces(): void {
    const { row, factor, anchor } = this.#hold
    const places = this.#places
    // Has to come first: it overwrites the right-hand side, to which the loop below adds.
    // Otherwise the sums of earlier rounds would pile up.
    this.#sumRotatedEdges()
    for (let vertex = 0; vertex < row.length; vertex++) {
      const r = row[vertex]!
      if (r < 0) continue
      // The anchor draws the vertex towards its first guess, the more the larger it is.
      this.#bx[r]! += anchor[r]! * this.#guess[2 * vertex]! + this.#pinX[r]!
      this.#by[r]! += anchor[r]! * this.#guess[2 * vertex + 1]! + this.#pinY[r]!
    }
    // Relaxation starts from the places of the round before, so its progress carries over from
    // round to round.
    if (!factor) {
      this.#relax()
      return
    }
    solveSkylineCholesky(factor, this.#bx, this.#by, this.#xx, this.#xy)
    for (let vertex = 0; vertex < row.length; vertex++) {
      if (row[vertex]! < 0) continue
      places[2 * vertex] = this.#xx[row[vertex]!]!
      places[2 * vertex + 1] = this.#xy[row[vertex]!]!
    }
  }

  /** By row, the edges as the rotations of both ends, half and half, turn them. */
  #sumRotatedEdges(): void {
    const { adj, adjStart } = this.mesh
    const { row } = this.#hold
    const cosines = this.#cosines
    const sines = this.#sines
    for (let vertex = 0; vertex < row.length; vertex++) {
      if (row[vertex]! < 0) continue
      const ownCosine = cosines[vertex]!
      const ownSine = sines[vertex]!
      let x = 0
      let y = 0
      for (let e = adjStart[vertex]!; e < adjStart[vertex + 1]!; e++) {
        const cosine = ownCosine + cosines[adj[e]!]!
        const sine = ownSine + sines[adj[e]!]!
        x += cosine * this.#edgeX[e]! - sine * this.#edgeY[e]!
        y += sine * this.#edgeX[e]! + cosine * this.#edgeY[e]!
      }
      // The cosines and sines above are sums of two, hence the half. Two ends without rotation
      // give a cosine of 2, and an edge entry of 12 becomes 24 and then 12 again.
      this.#bx[row[vertex]!] = x / 2
      this.#by[row[vertex]!] = y / 2
    }
  }

  /**
   * Each vertex moves to where its own equation holds, and later vertices of the same sweep
   * already use its new place.
   */
  #relax(): void {
    const { adj, adjStart } = this.mesh
    const { row, diag, edgeW } = this.#hold
    const places = this.#places
    for (let sweep = 0; sweep < RELAXATION_SWEEPS; sweep++) {
      for (let vertex = 0; vertex < row.length; vertex++) {
        const r = row[vertex]!
        // Also keeps a zero or NaN diagonal from being divided by.
        if (r < 0 || !(diag[r]! > 0)) continue
        let x = this.#bx[r]!
        let y = this.#by[r]!
        for (let e = adjStart[vertex]!; e < adjStart[vertex + 1]!; e++) {
          // Neighbours on pins are already part of the right-hand side through #addPins.
          if (row[adj[e]!]! < 0) continue
          x += edgeW[e]! * places[2 * adj[e]!]!
          y += edgeW[e]! * places[2 * adj[e]! + 1]!
        }
        places[2 * vertex] = x / diag[r]!
        places[2 * vertex + 1] = y / diag[r]!
      }
    }
  }
}

/**
 * Compares exactly, so the smallest move of a pin counts, and a NaN is never equal to itself.
 */
function isSamePlaces(a: Float32Array, b: Float32Array): boolean {
  return a.length === b.length && a.every((value, index) => value === b[index])
}
