import { ringSignedArea } from '../../document/paths/rings.ts'
import type { RegionRing } from '../../document/records/geometry-types.ts'
import type { Vec2 } from '../../document/records/value-types.ts'

// The linked outlines that ears are clipped from. Outer rings run clockwise on screen, holes the other way.

export class RingNode {
  previous: RingNode = this
  next: RingNode = this
  /** The same for both ends of a bridge that meet in one vertex. */
  readonly vertex: Vec2
  readonly x: number
  readonly y: number

  constructor(vertex: Vec2) {
    this.vertex = vertex
    this.x = vertex.x
    this.y = vertex.y
  }
}

function link(from: RingNode, to: RingNode) {
  from.next = to
  to.previous = from
}

/** The node keeps its own links, so that a walk can go on from it. */
export function removeNode(node: RingNode) {
  link(node.previous, node.next)
}

export function isSamePlace(a: Vec2, b: Vec2): boolean {
  return a.x === b.x && a.y === b.y
}

/** Positive at a convex corner of an outer ring. */
export function turn(a: Vec2, b: Vec2, c: Vec2): number {
  return (b.x - a.x) * (c.y - b.y) - (b.y - a.y) * (c.x - b.x)
}

/** Edges included. The triangle runs clockwise on screen. */
export function isInTriangle(a: Vec2, b: Vec2, c: Vec2, point: Vec2): boolean {
  return turn(point, c, a) >= 0 && turn(point, a, b) >= 0 && turn(point, b, c) >= 0
}

/** Whether the way from a corner to the point starts into the filled side. */
export function isLocallyInside(corner: RingNode, point: Vec2): boolean {
  const { previous, next } = corner
  return turn(previous, corner, next) > 0
    ? turn(corner, point, next) <= 0 && turn(corner, previous, point) <= 0
    : turn(corner, point, previous) > 0 || turn(corner, next, point) > 0
}

/** Answers the last node. The ring has at least three points. */
export function linkRing(ring: RegionRing, isOuter: boolean): RingNode {
  const ordered = ringSignedArea(ring) > 0 === isOuter ? ring : ring.toReversed()
  const nodes = ordered.map(([x, y]) => new RingNode({ x, y }))
  for (const [i, node] of nodes.entries()) link(node, nodes[(i + 1) % nodes.length]!)
  const last = nodes.at(-1)!
  if (!isSamePlace(last, last.next)) return last
  removeNode(last)
  return last.next
}

export function nodesOf(start: RingNode): RingNode[] {
  const nodes = [start]
  for (let node = start.next; node !== start; node = node.next) nodes.push(node)
  return nodes
}

/** Removes repeated and collinear nodes between two nodes, or all round. Answers a node that is left. */
export function filterNodes(start: RingNode, until = start): RingNode {
  let node = start
  let end = until
  for (;;) {
    if (isSamePlace(node, node.next) || turn(node.previous, node, node.next) === 0) {
      removeNode(node)
      node = end = node.previous
      if (node === node.next) return end
    } else {
      node = node.next
      if (node === end) return end
    }
  }
}

/** Cuts one outline in two along a diagonal, or joins two along a bridge. Answers the copy of `b`. */
export function splitAlong(a: RingNode, b: RingNode): RingNode {
  const [copyA, copyB] = [new RingNode(a.vertex), new RingNode(b.vertex)]
  const [afterA, beforeB] = [a.next, b.previous]
  link(a, b)
  link(copyA, afterA)
  link(copyB, copyA)
  link(beforeB, copyB)
  return copyB
}
