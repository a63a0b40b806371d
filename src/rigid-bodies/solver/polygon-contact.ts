import type { Vec2 } from '../../document/records/value-types.ts'
import type { WorldPart } from './world-parts.ts'

export interface Touch {
  /** Of unit length, from the first part to the second. */
  normal: Vec2
  point: Vec2
  /** Zero or negative, but for a lifted corner. */
  separation: number
}

/** Of an edge that touches, an end lifted by less still counts: a box that rocks would else lose its footing. */
const MAX_CORNER_LIFT = 1

interface EdgeSeparation {
  edge: number
  separation: number
}

/** The edge of `a` that `b` lies farthest outside of, the first among equals. Null once one lies beyond `limit`. */
export function maxSeparation(a: WorldPart, b: WorldPart, limit: number): EdgeSeparation | null {
  const { x, y, count } = b
  let edge = 0
  let separation = -Infinity
  let deepest = 0
  for (let i = 0; i < a.count; i++) {
    const normalX = a.normalX[i]!
    const normalY = a.normalY[i]!
    const offset = normalX * a.x[i]! + normalY * a.y[i]!
    // The point that was deepest behind the last edge mostly rules out this one too.
    let least = normalX * x[deepest]! + normalY * y[deepest]! - offset
    for (let j = 0; j < count && least > separation; j++) {
      const distance = normalX * x[j]! + normalY * y[j]! - offset
      if (distance < least) {
        least = distance
        deepest = j
      }
    }
    if (least > limit) return null
    if (least > separation) {
      separation = least
      edge = i
    }
  }
  return { edge, separation }
}

export function edgeNormal(part: WorldPart, edge: number): Vec2 {
  return { x: part.normalX[edge]!, y: part.normalY[edge]! }
}

type Segment = readonly [Vec2, Vec2]

function edgeEnds({ x, y, count }: WorldPart, edge: number): Segment {
  const next = (edge + 1) % count
  return [
    { x: x[edge]!, y: y[edge]! },
    { x: x[next]!, y: y[next]! },
  ]
}

function mostOpposedEdge(part: WorldPart, normal: Vec2): number {
  let edge = 0
  let least = Infinity
  for (let i = 0; i < part.count; i++) {
    const facing = part.normalX[i]! * normal.x + part.normalY[i]! * normal.y
    if (facing < least) {
      least = facing
      edge = i
    }
  }
  return edge
}

/** What lies ahead of a point in a direction. */
function clipSegmentToPlane(segment: Segment, start: Vec2, directionX: number, directionY: number): Segment | null {
  const [from, to] = segment
  const aheadFrom = (from.x - start.x) * directionX + (from.y - start.y) * directionY
  const aheadTo = (to.x - start.x) * directionX + (to.y - start.y) * directionY
  if (aheadFrom >= 0 === aheadTo >= 0) return aheadFrom >= 0 ? segment : null
  const fraction = aheadFrom / (aheadFrom - aheadTo)
  const cut = { x: from.x + (to.x - from.x) * fraction, y: from.y + (to.y - from.y) * fraction }
  return aheadFrom >= 0 ? [from, cut] : [cut, to]
}

/** Up to two points at which the edge of one part has sunk into the face of the other. */
export function polygonContact(a: WorldPart, b: WorldPart): Touch[] {
  const ofA = maxSeparation(a, b, 0)
  const ofB = ofA && maxSeparation(b, a, 0)
  if (!ofA || !ofB) return []
  const isFaceOfB = ofB.separation > ofA.separation + 1e-6
  const [reference, incident, { edge }] = isFaceOfB ? [b, a, ofB] : [a, b, ofA]
  const [start, end] = edgeEnds(reference, edge)
  const face = edgeNormal(reference, edge)
  const behindStart = clipSegmentToPlane(edgeEnds(incident, mostOpposedEdge(incident, face)), start, -face.y, face.x)
  const points = (behindStart && clipSegmentToPlane(behindStart, end, face.y, -face.x)) ?? []
  const normal = isFaceOfB ? { x: -face.x, y: -face.y } : face
  const touches = points
    .map((point) => ({ normal, point, separation: face.x * (point.x - start.x) + face.y * (point.y - start.y) }))
    .filter(({ separation }) => separation <= MAX_CORNER_LIFT)
  return touches.some(({ separation }) => separation <= 0) ? touches : []
}
