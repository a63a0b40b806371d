import type { RegionRing } from '../../document/records/geometry-types.ts'
import {
  filterNodes,
  isInTriangle,
  isLocallyInside,
  linkRing,
  nodesOf,
  type RingNode,
  splitAlong,
  turn,
} from './ring-nodes.ts'

const leftFirst = (a: RingNode, b: RingNode) => a.x - b.x || a.y - b.y

/** Makes one outline of an outer ring and its holes. A hole that lies outside is dropped. */
export function bridgeHoles(outer: RingNode, holes: readonly RegionRing[]): RingNode {
  const leftmost = holes.map((hole) => nodesOf(linkRing(hole, false)).sort(leftFirst)[0]!).sort(leftFirst)
  let outline = outer
  for (const hole of leftmost) {
    const bridge = findBridge(hole, outline)
    if (!bridge) continue
    const back = splitAlong(bridge, hole)
    outline = filterNodes(back)
  }
  return outline
}

/** Where a ray from the hole to the left first meets the outline, and the left end of the edge there. */
function castLeft(hole: RingNode, outline: RingNode): { x: number; end: RingNode } | null {
  let nearest: { x: number; end: RingNode } | null = null
  for (const node of nodesOf(outline)) {
    const { next } = node
    if (hole.y > node.y || hole.y < next.y || next.y === node.y) continue
    const x = node.x + ((hole.y - node.y) * (next.x - node.x)) / (next.y - node.y)
    if (x <= hole.x && x > (nearest?.x ?? -Infinity)) nearest = { x, end: node.x < next.x ? node : next }
  }
  return nearest
}

function sectorContains(outer: RingNode, inner: RingNode): boolean {
  return turn(outer.previous, outer, inner.previous) > 0 && turn(inner.next, outer, outer.next) > 0
}

/** A vertex of the outline that the hole's leftmost vertex can see. */
function findBridge(hole: RingNode, outline: RingNode): RingNode | null {
  const hit = castLeft(hole, outline)
  if (!hit || hit.x === hole.x) return hit?.end ?? null
  const { end } = hit
  const onRay = { x: hit.x, y: hole.y }
  const [first, last] = hole.y < end.y ? [hole, onRay] : [onRay, hole]
  let best = end
  let leastSlope = Infinity
  for (const node of nodesOf(end)) {
    if (node.x >= hole.x || node.x < end.x || !isInTriangle(first, end, last, node)) continue
    if (!isLocallyInside(node, hole)) continue
    const slope = Math.abs(hole.y - node.y) / (hole.x - node.x)
    const winsTie = node.x > best.x || (node.x === best.x && sectorContains(best, node))
    if (slope < leastSlope || (slope === leastSlope && winsTie)) {
      best = node
      leastSlope = slope
    }
  }
  return best
}
