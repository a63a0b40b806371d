import type { Vec2 } from '../../document/records/value-types.ts'
import type { PhysicsBody } from './physics-body.ts'
import { edgeNormal, maxSeparation } from './polygon-contact.ts'
import { forEachNearPart, type WorldPart, worldPartsOf } from './world-parts.ts'

const MAX_EDGE_DIRECTIONS = 24
/** Separated bodies stay this deep in each other, so that the next substep finds their contact. */
const MARGIN = 0.03
const EPSILON = 1e-7

/** With its opposite, unless it is there already. */
function addDirection(directions: Vec2[], { x, y }: Vec2) {
  if (directions.some((known) => known.x * x + known.y * y > 1 - 1e-6)) return
  directions.push({ x, y }, { x: -x, y: -y })
}

/** The ways out that are worth trying; none when the bodies overlap by no more than the tolerance. */
function candidateDirections(a: PhysicsBody, b: PhysicsBody, tolerance: number): Vec2[] {
  const directions: Vec2[] = []
  forEachNearPart(worldPartsOf(a), worldPartsOf(b), (partA, partB) => {
    if (directions.length >= MAX_EDGE_DIRECTIONS) return
    const ofA = maxSeparation(partA, partB, -tolerance)
    const ofB = ofA && maxSeparation(partB, partA, -tolerance)
    if (!ofA || !ofB) return
    addDirection(directions, edgeNormal(partA, ofA.edge))
    addDirection(directions, edgeNormal(partB, ofB.edge))
  })
  if (directions.length === 0) return directions
  const [x, y] = [b.position.x - a.position.x, b.position.y - a.position.y]
  const distance = Math.hypot(x, y)
  if (distance > 0) addDirection(directions, { x: x / distance, y: y / distance })
  addDirection(directions, { x: 1, y: 0 })
  addDirection(directions, { x: 0, y: 1 })
  return directions
}

/** From where to where something reaches along a direction. */
interface Span {
  from: number
  to: number
}

function project({ x, y, count }: WorldPart, directionX: number, directionY: number): Span {
  let from = Infinity
  let to = -Infinity
  for (let i = 0; i < count; i++) {
    const along = x[i]! * directionX + y[i]! * directionY
    if (along < from) from = along
    if (along > to) to = along
  }
  return { from, to }
}

/** The moves of the second part along an axis that leave two parts overlapping there. */
interface Band extends Span, Vec2 {}

function overlapBands(a: WorldPart, b: WorldPart): Band[] {
  const bands: Band[] = []
  for (const { normalX, normalY, count } of [a, b]) {
    for (let i = 0; i < count; i++) {
      const x = normalX[i]!
      const y = normalY[i]!
      const ofA = project(a, x, y)
      const ofB = project(b, x, y)
      bands.push({ x, y, from: ofA.from - ofB.to + MARGIN, to: ofA.to - ofB.from - MARGIN })
    }
  }
  return bands
}

/** The distances along a direction over which two parts overlap; null when none lies ahead. */
function overlapSpan(bands: readonly Band[], direction: Vec2): Span | null {
  let from = -Infinity
  let to = Infinity
  for (const band of bands) {
    const rate = band.x * direction.x + band.y * direction.y
    if (Math.abs(rate) < 1e-10) {
      if (band.from >= 0 || band.to <= 0) return null
      continue
    }
    from = Math.max(from, (rate > 0 ? band.from : band.to) / rate)
    to = Math.min(to, (rate > 0 ? band.to : band.from) / rate)
    if (from >= to || to < 0) return null
  }
  return { from, to }
}

/** Two parts, one of each body. Their bands are computed when they first come near each other. */
interface PartPair {
  a: WorldPart
  b: WorldPart
  /** Between their bounds: no shorter move makes them meet. */
  gap: number
  bands: Band[] | null
}

/** The nearest first. */
function partPairs(a: PhysicsBody, b: PhysicsBody): PartPair[] {
  const others = worldPartsOf(b).parts
  const pairs = worldPartsOf(a).parts.flatMap((own) =>
    others.map((other) => {
      const gapX = Math.max(0, own.minX - other.maxX, other.minX - own.maxX)
      const gapY = Math.max(0, own.minY - other.maxY, other.minY - own.maxY)
      return { a: own, b: other, gap: Math.max(gapX, gapY), bands: null }
    }),
  )
  return pairs.sort((first, second) => first.gap - second.gap)
}

/** How far the second body has to go in a direction until no part overlaps. Stops looking beyond `limit`. */
function wayOut(pairs: readonly PartPair[], direction: Vec2, limit: number): number {
  let ahead: Span[] = []
  let reach = 0
  for (const pair of pairs) {
    if (reach >= limit || pair.gap > reach + EPSILON) break
    const span = overlapSpan((pair.bands ??= overlapBands(pair.a, pair.b)), direction)
    if (!span || span.to <= reach) continue
    ahead.push(span)
    if (span.from > reach + EPSILON) continue
    for (const { from, to } of ahead.sort((first, second) => first.from - second.from)) {
      if (from <= reach + EPSILON) reach = Math.max(reach, to)
    }
    ahead = ahead.filter(({ to }) => to > reach)
  }
  return reach
}

/** Between two convex outlines no way is shorter than that through the face which is least deep in the other. */
function convexSeparation(a: WorldPart, b: WorldPart, tolerance: number): Vec2 | null {
  const ofA = maxSeparation(a, b, -tolerance)
  const ofB = ofA && maxSeparation(b, a, -tolerance)
  if (!ofA || !ofB) return null
  const [part, { edge, separation }, sign] = ofB.separation > ofA.separation + EPSILON ? [b, ofB, -1] : [a, ofA, 1]
  const { x, y } = edgeNormal(part, edge)
  const reach = sign * (EPSILON - separation - MARGIN)
  return { x: x * reach, y: y * reach }
}

/** The shortest move of `b` that was found to free all its parts from `a`; null when they don't overlap. */
export function separationVector(a: PhysicsBody, b: PhysicsBody, tolerance: number): Vec2 | null {
  if (a.parts.length === 1 && b.parts.length === 1)
    return convexSeparation(worldPartsOf(a).parts[0]!, worldPartsOf(b).parts[0]!, tolerance)
  const directions = candidateDirections(a, b, tolerance)
  if (directions.length === 0) return null
  const pairs = partPairs(a, b)
  let shortest = Infinity
  let best: Vec2 | null = null
  for (const direction of directions) {
    const reach = wayOut(pairs, direction, shortest)
    if (reach <= 0 || reach >= shortest - EPSILON) continue
    shortest = reach
    best = direction
  }
  return best && { x: best.x * (shortest + EPSILON), y: best.y * (shortest + EPSILON) }
}
