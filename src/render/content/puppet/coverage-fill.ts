import type { Steps } from '../../../base/cooperative-tasks.ts'
import { FoldRepair } from './fold-repair.ts'
import type { PinWeights } from './pin-weights.ts'
import type { PuppetCoverage, PuppetMesh } from './puppet-types.ts'
import { mlsRigidPoint, type PinPlaces } from './rigid-maps.ts'

const MOST_SAMPLES = 256
const REPAIR_SWEEPS = 32
const STEP_TARGETS = 512

/** How the places beyond the mesh follow its edge. */
interface CoverageField {
  coverage: PuppetCoverage
  /** Vertices of the mesh that tell how far it strays from where the pins alone would carry it. */
  samples: Uint16Array
  /** The vertices that it says nothing about. */
  targets: Uint32Array
  /** For each target as many as there are samples. */
  weights: Float32Array
  folds: FoldRepair
}

const fields = new WeakMap<PinWeights, CoverageField>()
const lastFills = new WeakMap<PuppetCoverage, { solved: Float32Array; filled: Float32Array }>()

/**
 * The places of all vertices of the coverage, of which `solved` has the mesh's own. Answers the same array again for
 * the same input, and the input itself when the mesh has no coverage.
 */
export function* fillUncoveredVertices(
  mesh: PuppetMesh,
  solved: Float32Array,
  hold: PinWeights,
  pins: Float32Array,
): Steps<Float32Array> {
  const { coverage } = mesh
  if (!coverage) return solved
  const last = lastFills.get(coverage)
  if (last?.solved === solved) return last.filled
  let field = fields.get(hold)
  if (field?.coverage !== coverage) fields.set(hold, (field = yield* planField(mesh, coverage, hold)))
  const filled = yield* fill(field, solved, { rest: hold.restPins, now: pins, count: hold.nPins })
  yield* field.folds.run(filled, { sweeps: REPAIR_SWEEPS })
  lastFills.set(coverage, { solved, filled })
  return filled
}

function* fill(field: CoverageField, solved: Float32Array, pins: PinPlaces): Steps<Float32Array> {
  const { coverage, samples, targets, weights } = field
  const { verts } = coverage
  const filled = new Float32Array(verts.length)
  filled.set(solved)
  const mover = new RigidMover(pins)
  const offsets = new Float64Array(2 * samples.length)
  samples.forEach((vertex, sample) => {
    mover.move(verts[2 * vertex]!, verts[2 * vertex + 1]!, offsets, 2 * sample)
    offsets[2 * sample] = solved[2 * vertex]! - offsets[2 * sample]!
    offsets[2 * sample + 1] = solved[2 * vertex + 1]! - offsets[2 * sample + 1]!
  })
  const place = new Float64Array(2)
  for (let target = 0; target < targets.length; target++) {
    if (target % STEP_TARGETS === 0) yield
    const vertex = targets[target]!
    mover.move(verts[2 * vertex]!, verts[2 * vertex + 1]!, place, 0)
    let x = place[0]!
    let y = place[1]!
    for (let sample = 0, e = target * samples.length; sample < samples.length; sample++, e++) {
      x += weights[e]! * offsets[2 * sample]!
      y += weights[e]! * offsets[2 * sample + 1]!
    }
    filled[2 * vertex] = x
    filled[2 * vertex + 1] = y
  }
  return filled
}

/** Carries points anywhere along with the pins, the nearer ones more. */
class RigidMover {
  readonly #pins: PinPlaces
  readonly #weights: Float64Array

  constructor(pins: PinPlaces) {
    this.#pins = pins
    this.#weights = new Float64Array(pins.count)
  }

  move(x: number, y: number, out: Float64Array, index: number): void {
    const { rest, now, count } = this.#pins
    const weights = this.#weights
    let sum = 0
    for (let pin = 0; pin < count; pin++) {
      const dx = rest[2 * pin]! - x
      const dy = rest[2 * pin + 1]! - y
      const squared = dx * dx + dy * dy
      if (squared < 1e-12) {
        out[index] = now[2 * pin]!
        out[index + 1] = now[2 * pin + 1]!
        return
      }
      weights[pin] = 1 / squared
      sum += weights[pin]!
    }
    const centroid = { x: 0, y: 0 }
    for (let pin = 0; pin < count; pin++) {
      weights[pin]! /= sum
      centroid.x += weights[pin]! * rest[2 * pin]!
      centroid.y += weights[pin]! * rest[2 * pin + 1]!
    }
    mlsRigidPoint(this.#pins, weights, 0, centroid, { x, y }, out, index)
  }
}

function* planField(mesh: PuppetMesh, coverage: PuppetCoverage, hold: PinWeights): Steps<CoverageField> {
  const ownCount = mesh.verts.length / 2
  const count = coverage.verts.length / 2
  const isUnreached = unreachedVertices(mesh, hold)
  const samples = samplesOf(mesh, coverage, isUnreached)
  const unreached = [...isUnreached.keys()].filter((vertex) => isUnreached[vertex])
  const targets = Uint32Array.from([...unreached, ...Array.from({ length: count - ownCount }, (_, k) => ownCount + k)])
  const weights = new Float32Array(targets.length * samples.length)
  const scale = Math.max(16, 0.15 * diagonalOf(mesh.verts))
  for (let target = 0; target < targets.length; target++) {
    if (target % STEP_TARGETS === 0) yield
    const row = weights.subarray(target * samples.length, (target + 1) * samples.length)
    weighSamples(coverage.verts, targets[target]!, samples, scale, row)
  }
  const isMovable = new Uint8Array(count).fill(1, ownCount)
  return { coverage, samples, targets, weights, folds: new FoldRepair(coverage.verts, coverage.tris, isMovable) }
}

/** Weights fall with the cube of the distance. They add up to less than 1, so that far places keep to the pins. */
function weighSamples(verts: Float32Array, vertex: number, samples: Uint16Array, scale: number, row: Float32Array) {
  let sum = 1 / scale ** 3
  for (let sample = 0; sample < samples.length; sample++) {
    const dx = verts[2 * samples[sample]!]! - verts[2 * vertex]!
    const dy = verts[2 * samples[sample]! + 1]! - verts[2 * vertex + 1]!
    const distance = Math.max(0.001, Math.sqrt(dx * dx + dy * dy))
    row[sample] = 1 / (distance * distance * distance)
    sum += row[sample]!
  }
  for (let sample = 0; sample < samples.length; sample++) row[sample]! /= sum
}

/** By vertex, 1 where no pin's weight comes and nothing else holds it. */
function unreachedVertices({ solid }: PuppetMesh, { snap, unpinned, weights, nPins }: PinWeights): Uint8Array {
  return solid.map((isSolid, vertex) => {
    if (isSolid || snap[vertex]! >= 0 || unpinned[vertex]) return 0
    return weights.subarray(vertex * nPins, (vertex + 1) * nPins).some((weight) => weight > 0) ? 0 : 1
  })
}

/** On the mesh's outer edge, and round vertices that no pin reaches. */
function samplesOf({ tris }: PuppetMesh, { boundary }: PuppetCoverage, isUnreached: Uint8Array): Uint16Array {
  const isSample = new Uint8Array(isUnreached.length)
  for (const vertex of boundary) isSample[vertex] = 1
  for (let k = 0; k < tris.length; k += 3) {
    const corners = tris.subarray(k, k + 3)
    if (corners.some((vertex) => isUnreached[vertex])) for (const vertex of corners) isSample[vertex] = 1
  }
  const candidates = [...isSample.keys()].filter((vertex) => isSample[vertex] && !isUnreached[vertex])
  const stride = Math.max(1, Math.ceil(candidates.length / MOST_SAMPLES))
  return Uint16Array.from(candidates.filter((_vertex, index) => index % stride === 0))
}

function diagonalOf(verts: Float32Array): number {
  const low = [Infinity, Infinity]
  const high = [-Infinity, -Infinity]
  verts.forEach((value, index) => {
    const axis = index % 2
    low[axis] = Math.min(low[axis]!, value)
    high[axis] = Math.max(high[axis]!, value)
  })
  return Math.hypot(high[0]! - low[0]!, high[1]! - low[1]!)
}
