import type { Vec2 } from '../../document/records/value-types.ts'
import { type Arc, outlineArcs } from './outline-arcs.ts'
import type { WorldPart } from './world-parts.ts'

export interface Touch {
  /** Of unit length, from the first part to the second. */
  normal: Vec2
  point: Vec2
  /** Zero or negative, but for a lifted corner. */
  separation: number
  /** How far to either side of the point a round part can lean on its outline, which keeps it from rolling. */
  footing?: number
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

/** What an edge stands for, where the body lies. */
function arcAt({ body, index }: WorldPart, edge: number): Arc | null {
  const arc = outlineArcs(body.source)[index]![edge]
  if (!arc) return null
  const [cos, sin] = [Math.cos(body.angle), Math.sin(body.angle)]
  const { x, y } = arc.middle
  return { ...arc, middle: { x: body.x + x * cos - y * sin, y: body.y + x * sin + y * cos } }
}

/** Right below the middle of an arc. Null when that isn't over the face. */
function touchBelow({ middle, footing }: Arc, part: WorldPart, face: number, separation: number): Touch | null {
  const [start, end] = edgeEnds(part, face)
  const normal = edgeNormal(part, face)
  const along = (middle.y - start.y) * normal.x - (middle.x - start.x) * normal.y
  if (along < 0 || along > Math.hypot(end.x - start.x, end.y - start.y)) return null
  return { normal, point: { x: start.x - along * normal.y, y: start.y + along * normal.x }, separation, footing }
}

/** Where a round outline touches. Its lowest corner lies beside its middle, and would set a falling ball rolling. */
function roundTouch(a: WorldPart, edgeOfA: number, b: WorldPart, edgeOfB: number, separation: number): Touch | null {
  const [arcOfA, arcOfB] = [arcAt(a, edgeOfA), arcAt(b, edgeOfB)]
  if (!arcOfA) return arcOfB && touchBelow(arcOfB, a, edgeOfA, separation)
  const { middle, radius, footing } = arcOfA
  if (!arcOfB) {
    const touch = touchBelow(arcOfA, b, edgeOfB, separation)
    return touch && { ...touch, normal: { x: -touch.normal.x, y: -touch.normal.y } }
  }
  const [x, y] = [arcOfB.middle.x - middle.x, arcOfB.middle.y - middle.y]
  const distance = Math.hypot(x, y)
  const normal = { x: x / distance, y: y / distance }
  const point = { x: middle.x + radius * normal.x, y: middle.y + radius * normal.y }
  return { normal, point, separation, footing: Math.min(footing, arcOfB.footing) }
}

/** Up to two points at which the edge of one part has sunk into the face of the other; one for a round part. */
export function polygonContact(a: WorldPart, b: WorldPart): Touch[] {
  const ofA = maxSeparation(a, b, 0)
  const ofB = ofA && maxSeparation(b, a, 0)
  if (!ofA || !ofB) return []
  const isFaceOfB = ofB.separation > ofA.separation + 1e-6
  const [reference, incident, { edge }] = isFaceOfB ? [b, a, ofB] : [a, b, ofA]
  const [start, end] = edgeEnds(reference, edge)
  const face = edgeNormal(reference, edge)
  const opposed = mostOpposedEdge(incident, face)
  const [edgeOfA, edgeOfB] = isFaceOfB ? [opposed, edge] : [edge, opposed]
  const round = roundTouch(a, edgeOfA, b, edgeOfB, Math.max(ofA.separation, ofB.separation))
  if (round) return [round]
  const behindStart = clipSegmentToPlane(edgeEnds(incident, opposed), start, -face.y, face.x)
  const points = (behindStart && clipSegmentToPlane(behindStart, end, face.y, -face.x)) ?? []
  const normal = isFaceOfB ? { x: -face.x, y: -face.y } : face
  const touches = points
    .map((point) => ({ normal, point, separation: face.x * (point.x - start.x) + face.y * (point.y - start.y) }))
    .filter(({ separation }) => separation <= MAX_CORNER_LIFT)
  return touches.some(({ separation }) => separation <= 0) ? touches : []
}
