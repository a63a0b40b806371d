/*
 * Cuts an outline with holes into triangles. `bridgeHoles` first joins the holes to the outer
 * ring, and `clipOutline` then clips ears from that one linked ring, adding to a shared list of
 * triangles. Where clipping gets stuck it tries cleaning, then curing small crossings, and at last
 * splits the ring in two and starts over on both halves. The steps change the links in place, so a
 * ring must be walked from the node that the previous step returned, as older nodes may have been
 * removed.
 */
import { toRegionRing } from '../../document/paths/regions.ts'
import { pointInRing } from '../../document/paths/rings.ts'
import type { RegionRing } from '../../document/records/geometry-types.ts'
import type { Vec2 } from '../../document/records/value-types.ts'
import { bridgeHoles } from './hole-bridges.ts'
import {
  filterNodes,
  isInTriangle,
  isLocallyInside,
  isSamePlace,
  linkRing,
  nodesOf,
  removeNode,
  type RingNode,
  splitAlong,
  turn,
} from './ring-nodes.ts'

/** By clipping ears, always in the same order: the parts of a collider, and so its motion, depend on it. */
export function triangulate(outer: RegionRing, holes: readonly RegionRing[]): Vec2[][] {
  const triangles: Vec2[][] = []
  clipOutline(bridgeHoles(linkRing(outer, true), holes), triangles)
  return triangles
}

/** Each remedy is tried when a whole round has found no ear. */
function clipOutline(start: RingNode, triangles: Vec2[][]) {
  // Null means that the ring is used up, and `&&=` then skips the remaining remedies.
  let rest = clipEars(start, triangles)
  rest &&= clipEars(filterNodes(rest), triangles)
  rest &&= clipEars(cureCrossings(filterNodes(rest), triangles), triangles)
  if (rest) splitAndClip(rest, triangles)
}

/** Answers what is left when there are no more ears, or null when all is clipped. */
function clipEars(start: RingNode, triangles: Vec2[][]): RingNode | null {
  let node = start
  let stop = start
  while (node.previous !== node.next) {
    const { previous, next } = node
    if (isEar(node)) {
      triangles.push([previous.vertex, node.vertex, next.vertex])
      removeNode(node)
      // Skipping a vertex gives fewer slivers.
      node = stop = next.next
    } else {
      node = next
      // `stop` moves with each ear that is cut, so reaching it means a full round without one.
      if (node === stop) return node
    }
  }
  return null
}

function isEar(tip: RingNode): boolean {
  const { previous, next } = tip
  if (turn(previous, tip, next) <= 0) return false
  for (let node = next.next; node !== previous; node = node.next) {
    // Testing reflex corners is enough: if the outline reaches into the ear, one of these lies
    // inside it. Nodes in the same place as `previous`, such as the other end of a bridge, don't
    // block the ear.
    const isReflex = turn(node.previous, node, node.next) <= 0
    if (isReflex && !isSamePlace(node, previous) && isInTriangle(previous, tip, next, node)) return false
  }
  return true
}

/**
 * For a point already known to be on the line. Between the ends the differences have opposite
 * signs: 3 between 1 and 5 gives 2 × -2 = -4, and an end gives 0.
 */
function isWithinSpan(point: Vec2, from: Vec2, to: Vec2): boolean {
  return (point.x - from.x) * (point.x - to.x) <= 0 && (point.y - from.y) * (point.y - to.y) <= 0
}

/** Touching counts. */
function segmentsMeet(a: Vec2, b: Vec2, c: Vec2, d: Vec2): boolean {
  const side = (from: Vec2, to: Vec2, point: Vec2) => Math.sign(turn(from, to, point))
  // Each segment has its ends on different sides of the other. The checks below catch ends that
  // lie on the other segment, including segments on one line.
  if (side(a, b, c) !== side(a, b, d) && side(c, d, a) !== side(c, d, b)) return true
  const liesOn = (from: Vec2, to: Vec2, point: Vec2) => side(from, to, point) === 0 && isWithinSpan(point, from, to)
  return liesOn(a, b, c) || liesOn(a, b, d) || liesOn(c, d, a) || liesOn(c, d, b)
}

/** Cuts off the small loops in which an edge crosses the next but one. */
function cureCrossings(start: RingNode, triangles: Vec2[][]): RingNode {
  let node = start
  let stop = start
  do {
    const [before, after] = [node.previous, node.next.next]
    const isLoop = !isSamePlace(before, after) && segmentsMeet(before, node, node.next, after)
    if (isLoop && isLocallyInside(before, after) && isLocallyInside(after, before)) {
      triangles.push([before.vertex, node.vertex, after.vertex])
      removeNode(node)
      // `node` keeps its own links after removal, so `node.next` is still the second corner to
      // take out. Afterwards `before` leads straight to `after`.
      removeNode(node.next)
      node = stop = after
    }
    node = node.next
  } while (node !== stop)
  return filterNodes(node)
}

function isValidDiagonal(a: RingNode, b: RingNode, nodes: readonly RingNode[]): boolean {
  // Compares vertex objects rather than coordinates, so that both ends of a bridge count as the
  // same corner.
  if ([a, a.next, a.previous].some(({ vertex }) => vertex === b.vertex)) return false
  const isEnd = ({ vertex }: RingNode) => vertex === a.vertex || vertex === b.vertex
  // Edges that touch an end of the diagonal are left out, as they would meet it there in any case.
  if (nodes.some((node) => !isEnd(node) && !isEnd(node.next) && segmentsMeet(node, node.next, a, b))) return false
  // Two reflex corners in one place may be joined by a diagonal of no length, which parts the
  // outline where it touches itself.
  if (isSamePlace(a, b) && turn(a.previous, a, a.next) < 0 && turn(b.previous, b, b.next) < 0) return true
  if (!isLocallyInside(a, b) || !isLocallyInside(b, a)) return false
  // Starting inwards at both ends doesn't prove that the diagonal stays inside, so its middle is
  // tested as well.
  const middle = { x: (a.x + b.x) / 2, y: (a.y + b.y) / 2 }
  const leavesArea = turn(a.previous, a, b.previous) !== 0 || turn(a, b.previous, b) !== 0
  return leavesArea && pointInRing(middle, toRegionRing(nodes))
}

function splitAndClip(start: RingNode, triangles: Vec2[][]) {
  const nodes = nodesOf(start)
  for (const a of nodes) {
    // Starts two nodes on and stops before `previous`, as neighbours are already joined by an
    // edge.
    for (let b = a.next.next; b !== a.previous; b = b.next) {
      if (!isValidDiagonal(a, b, nodes)) continue
      const other = splitAlong(a, b)
      // Both halves have fewer nodes than the whole, so the recursion ends. The split has changed
      // the links behind `nodes`, hence the return after the first cut. If no diagonal fits, the
      // rest adds no triangles.
      for (const half of [a, other]) clipOutline(filterNodes(half, half.next), triangles)
      return
    }
  }
}
