/*
 * Compares the pins' present places with their rest places, then walks the mesh along its edges to
 * gather the pinned vertices of each connected piece. Where a piece has both still and moving
 * pins, discs round the still ones are marked. Disc sizes come from the mesh at rest, so they
 * don't depend on the pose.
 */
import type { PinWeights } from './pin-weights.ts'
import type { PuppetMesh } from './puppet-types.ts'

/** Pins that have moved less stand still. */
const STILL = 0.05

/**
 * By vertex, 1 where the mesh must not turn: in small discs round pins that stand still while another pin of the same
 * piece moves. Without them these places would sway along.
 */
export function findLockedVertices(mesh: PuppetMesh, { snap, restPins }: PinWeights, pins: Float32Array): Uint8Array {
  const locked = new Uint8Array(snap.length)
  const isStill = Uint8Array.from({ length: pins.length / 2 }, (_unused, pin) =>
    Math.hypot(pins[2 * pin]! - restPins[2 * pin]!, pins[2 * pin + 1]! - restPins[2 * pin + 1]!) <= STILL ? 1 : 0,
  )
  const stillCount = isStill.reduce((sum, still) => sum + still, 0)
  // With fewer than two still pins, or none that moves, no piece can meet the condition below, so
  // the walk is spared.
  if (stillCount < 2 || stillCount === isStill.length) return locked
  const isSeen = new Uint8Array(snap.length)
  for (let start = 0; start < snap.length; start++) {
    if (isSeen[start] || snap[start]! < 0) continue
    // Marks the whole piece as seen, so its other pinned vertices don't start it again.
    const held = pieceOf(mesh, start, isSeen).filter((vertex) => snap[vertex]! >= 0)
    const still = held.filter((vertex) => isStill[snap[vertex]!])
    if (still.length >= 2 && still.length < held.length) for (const vertex of still) lockDisc(mesh, vertex, locked)
  }
  return locked
}

function pieceOf({ adj, adjStart }: PuppetMesh, start: number, isSeen: Uint8Array): number[] {
  const piece = [start]
  isSeen[start] = 1
  // The loop also visits vertices pushed while it runs, which makes the array both queue and
  // result.
  for (const vertex of piece) {
    for (let e = adjStart[vertex]!; e < adjStart[vertex + 1]!; e++) {
      if (isSeen[adj[e]!]) continue
      isSeen[adj[e]!] = 1
      piece.push(adj[e]!)
    }
  }
  return piece
}

function lockDisc({ verts, adj, adjStart, solid }: PuppetMesh, center: number, locked: Uint8Array): void {
  const distance = (vertex: number) =>
    Math.hypot(verts[2 * vertex]! - verts[2 * center]!, verts[2 * vertex + 1]! - verts[2 * center + 1]!)
  const neighbours = [...adj.subarray(adjStart[center], adjStart[center + 1])]
  // One and a half times the mean length of the edges at the centre: lengths of 10, 12 and 14 give
  // 18. Without neighbours the radius is 0 and only the centre is locked.
  const radius = (1.5 * neighbours.reduce((sum, vertex) => sum + distance(vertex), 0)) / Math.max(1, neighbours.length)
  const reached = new Set([center])
  // A set hands out entries added during the loop, and each just once, so the disc spreads only
  // through connected solid vertices within the radius.
  for (const vertex of reached) {
    locked[vertex] = 1
    for (let e = adjStart[vertex]!; e < adjStart[vertex + 1]!; e++) {
      if (solid[adj[e]!] && distance(adj[e]!) <= radius) reached.add(adj[e]!)
    }
  }
}
