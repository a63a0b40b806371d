import type { Steps } from '../../../base/cooperative-tasks.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import { edgeStiffness } from './edge-stiffness.ts'
import { MeshDistances } from './mesh-distances.ts'
import type { PuppetMesh } from './puppet-types.ts'
import { factorSkylineCholesky, type SkylineFactor } from './skyline-cholesky.ts'

/** How a mesh hangs on its pins, wherever these are now. */
export interface PinWeights {
  /** How much vertex v follows pin p, at v times the number of pins plus p; all 0 when no pin reaches it. */
  weights: Float64Array
  /** By vertex, the middle of the pins' rest places as it follows them. */
  restCentroid: Float64Array
  /** By vertex, the pin that it sits on, or -1. */
  snap: Int32Array
  restPins: Float64Array
  nPins: number
  /** How often rotations are smoothed. */
  smoothPasses: number
  /** By entry of the mesh's `adj`. */
  edgeW: Float64Array
  /** By vertex, its row among those that can move; -1 on a pin. */
  row: Int32Array
  /** 1 for vertices that aren't tied to any pin. */
  unpinned: Uint8Array
  /** By row, what holds it where it was first guessed to go. */
  anchor: Float64Array
  diag: Float64Array
  /** Null when the system is too large to be solved in one go. */
  factor: SkylineFactor | null
}

/** Closer vertices sit on the pin. */
const SNAP_DISTANCE = 0.01
const MOST_SMOOTH_PASSES = 6

/** The only thing that follows from the smoothness. */
export function smoothPassesFor(smoothness: number): number {
  const percent = Number.isFinite(smoothness) ? Math.min(100, Math.max(0, smoothness)) : 50
  return Math.round((percent / 100) * MOST_SMOOTH_PASSES)
}

/** `pins` are those of the undeformed layer, `smoothness` is a percentage. */
export function* computePinWeights(mesh: PuppetMesh, pins: readonly Vec2[], smoothness = 50): Steps<PinWeights> {
  const vertexCount = mesh.verts.length / 2
  const hold: PinWeights = {
    weights: new Float64Array(vertexCount * pins.length),
    restCentroid: new Float64Array(2 * vertexCount),
    snap: new Int32Array(vertexCount).fill(-1),
    restPins: Float64Array.from(pins.flatMap(({ x, y }) => [x, y])),
    nPins: pins.length,
    smoothPasses: smoothPassesFor(smoothness),
    edgeW: new Float64Array(0),
    row: new Int32Array(0),
    unpinned: new Uint8Array(vertexCount),
    anchor: new Float64Array(0),
    diag: new Float64Array(0),
    factor: null,
  }
  if (pins.length === 0 || vertexCount === 0) return hold
  yield* weighPins(mesh, pins, hold)
  hold.edgeW = edgeStiffness(mesh)
  yield
  yield* factorStiffness(mesh, hold)
  return hold
}

/** The nearer a pin is, measured through the shape, the more a vertex follows it. */
function* weighPins(mesh: PuppetMesh, pins: readonly Vec2[], hold: PinWeights): Steps<void> {
  const { verts } = mesh
  const { weights, snap, restCentroid, nPins } = hold
  const distances = new MeshDistances(mesh)
  for (const [pin, { x, y }] of pins.entries()) {
    yield
    distances.from(x, y).forEach((distance, vertex) => {
      weights[vertex * nPins + pin] = distance < Infinity ? 1 / (distance * distance) : 0
      const isOnPin = Math.hypot(verts[2 * vertex]! - x, verts[2 * vertex + 1]! - y) <= SNAP_DISTANCE
      if (snap[vertex]! < 0 && isOnPin) snap[vertex] = pin
    })
  }
  for (let vertex = 0; vertex < snap.length; vertex++) {
    const own = weights.subarray(vertex * nPins, (vertex + 1) * nPins)
    if (snap[vertex]! >= 0) {
      own.fill(0)
      own[snap[vertex]!] = 1
    }
    const sum = own.reduce((total, weight) => total + weight, 0)
    const isReached = sum > 0 && sum < Infinity
    let [x, y] = isReached ? [0, 0] : [verts[2 * vertex]!, verts[2 * vertex + 1]!]
    for (let pin = 0; pin < nPins; pin++) {
      own[pin] = isReached ? own[pin]! / sum : 0
      x += own[pin]! * hold.restPins[2 * pin]!
      y += own[pin]! * hold.restPins[2 * pin + 1]!
    }
    restCentroid[2 * vertex] = x
    restCentroid[2 * vertex + 1] = y
  }
}

/** By vertex, 1 when no vertex on a pin is tied to it. */
function findUnpinned({ adj, adjStart }: PuppetMesh, snap: Int32Array): Uint8Array {
  const unpinned = new Uint8Array(snap.length).fill(1)
  const reached = [...snap.keys()].filter((vertex) => snap[vertex]! >= 0)
  for (const vertex of reached) unpinned[vertex] = 0
  for (const vertex of reached) {
    for (let e = adjStart[vertex]!; e < adjStart[vertex + 1]!; e++) {
      if (!unpinned[adj[e]!]) continue
      unpinned[adj[e]!] = 0
      reached.push(adj[e]!)
    }
  }
  return unpinned
}

/** The system that says how the vertices between the pins hold each other. */
function* factorStiffness(mesh: PuppetMesh, hold: PinWeights): Steps<void> {
  const { adj, adjStart } = mesh
  const { snap, edgeW } = hold
  const unpinned = findUnpinned(mesh, snap)
  let rows = 0
  const row = snap.map((pin) => (pin < 0 ? rows++ : -1))
  const diag = new Float64Array(rows)
  const anchor = new Float64Array(rows)
  const rowStart = new Int32Array(rows + 1)
  const cols: number[] = []
  const values: number[] = []
  row.forEach((r, vertex) => {
    if (r < 0) return
    let sum = 0
    for (let e = adjStart[vertex]!; e < adjStart[vertex + 1]!; e++) {
      sum += edgeW[e]!
      const column = row[adj[e]!]!
      if (column < 0) continue
      cols.push(column)
      values.push(-edgeW[e]!)
    }
    rowStart[r + 1] = cols.length
    if (unpinned[vertex] || sum === 0) anchor[r] = 0.001 * Math.max(sum, 1)
    diag[r] = sum + anchor[r]!
  })
  Object.assign(hold, { unpinned, row, diag, anchor })
  if (rows === 0) return
  const matrix = { diag, rowStart, cols: Int32Array.from(cols), values: Float64Array.from(values) }
  hold.factor = yield* factorSkylineCholesky(matrix)
}
