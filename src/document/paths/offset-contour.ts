import type { Draft } from 'immer'
import type { PathVertex, Vec2 } from '../records/value-types.ts'
import {
  contourCubics,
  controlPolygonLength,
  type Cubic,
  cubicDerivative,
  cubicPoint,
  endTangent,
  isStraightCubic,
  startTangent,
  straightCubic,
  subCurve,
  tangentAt,
} from './bezier.ts'

// The curves of one contour are moved one by one and joined at the corners. Where the result crosses itself, the
// clean-up puts it right.

const MAX_DEPTH = 16
const CROSSING_STEPS = 24
/** How far two ends may be apart and still be one vertex. */
const SAME_POINT = 1e-6

/** How far a moved curve may be from where it should be. */
export function offsetTolerance(distance: number): number {
  return Math.min(1, Math.max(0.02, 0.01 * Math.abs(distance)))
}

function along(point: Vec2, direction: Vec2, distance: number): Vec2 {
  return { x: point.x + direction.x * distance, y: point.y + direction.y * distance }
}

/** To the left of the direction of travel, as on a map; to its right on screen. */
function beside(point: Vec2, tangent: Vec2, distance: number): Vec2 {
  return { x: point.x - tangent.y * distance, y: point.y + tangent.x * distance }
}

/** Where two lines cross, given by a point and a direction each; null when they are parallel. */
function lineCrossing(p: Vec2, direction: Vec2, q: Vec2, other: Vec2): Vec2 | null {
  const cross = direction.x * other.y - direction.y * other.x
  const longest = Math.max(direction.x ** 2 + direction.y ** 2, other.x ** 2 + other.y ** 2)
  if (!(Math.abs(cross) >= 1e-7 * longest) || cross === 0) return null
  return along(p, direction, ((q.x - p.x) * other.y - (q.y - p.y) * other.x) / cross)
}

/** The curve with the legs of its control polygon moved sideways. */
function moveCubic(cubic: Cubic, distance: number): Cubic {
  const [p0, p1, p2, p3] = cubic
  const first = startTangent(cubic)
  const last = endTangent(cubic)
  const start = beside(p0, first, distance)
  const end = beside(p3, last, distance)
  const length = Math.hypot(p2.x - p1.x, p2.y - p1.y)
  const plain: Cubic = [start, beside(p1, first, distance), beside(p2, last, distance), end]
  if (length < 1e-9) return plain
  const middle = { x: (p2.x - p1.x) / length, y: (p2.y - p1.y) / length }
  const onMiddle = beside(p1, middle, distance)
  return [
    start,
    lineCrossing(start, first, onMiddle, middle) ?? plain[1],
    lineCrossing(onMiddle, middle, end, last) ?? plain[2],
    end,
  ]
}

/** How many times longer the curve's speed at a handle's end becomes: more on the outside of a bend, less inside. */
function speedFactor(handle: Vec2, next: Vec2, distance: number): number {
  const length = Math.hypot(handle.x, handle.y)
  if (length < 1e-9) return 1
  const curvature = ((2 / 3) * (handle.x * next.y - handle.y * next.x)) / length ** 3
  return 1 - curvature * distance
}

/** The curve that leaves and reaches its moved ends at the right speed. */
function bendCubic(cubic: Cubic, distance: number): Cubic {
  const [p0, p1, p2, p3] = cubic
  const start = beside(p0, startTangent(cubic), distance)
  const end = beside(p3, endTangent(cubic), distance)
  const leaving = { x: p1.x - p0.x, y: p1.y - p0.y }
  const middle = { x: p2.x - p1.x, y: p2.y - p1.y }
  const arriving = { x: p3.x - p2.x, y: p3.y - p2.y }
  const first = speedFactor(leaving, middle, distance)
  // Seen from its end, the legs come in the reverse order.
  const last = speedFactor(arriving, { x: -middle.x, y: -middle.y }, distance)
  return [start, along(start, leaving, first), along(end, arriving, -last), end]
}

const CHECKED_PARAMETERS = [0.25, 0.5, 0.75]

function appendMoved(pieces: Cubic[], cubic: Cubic, distance: number, tolerance: number, depth = 0): void {
  const wanted = CHECKED_PARAMETERS.map((t) => beside(cubicPoint(cubic, t), tangentAt(cubic, t), distance))
  const isFar = (moved: Cubic) =>
    CHECKED_PARAMETERS.some((t, i) => {
      const point = cubicPoint(moved, t)
      return Math.hypot(point.x - wanted[i]!.x, point.y - wanted[i]!.y) > tolerance
    })
  const bent = bendCubic(cubic, distance)
  const moved = isFar(bent) ? moveCubic(cubic, distance) : bent
  if (moved === bent || depth >= MAX_DEPTH || !isFar(moved)) {
    pieces.push(moved)
    return
  }
  appendMoved(pieces, subCurve(cubic, 0, 0.5), distance, tolerance, depth + 1)
  appendMoved(pieces, subCurve(cubic, 0.5, 1), distance, tolerance, depth + 1)
}

/** Where the end of one curve first crosses the start of the next. */
function cornerCrossing(previous: Cubic, next: Cubic): { a: number; b: number } | null {
  const before: Vec2[] = []
  const after: Vec2[] = []
  for (let k = 0; k <= CROSSING_STEPS; k++) {
    before.push(cubicPoint(previous, k / CROSSING_STEPS))
    after.push(cubicPoint(next, k / CROSSING_STEPS))
  }
  for (let i = CROSSING_STEPS - 1; i >= 0; i--) {
    const from = before[i]!
    const ax = before[i + 1]!.x - from.x
    const ay = before[i + 1]!.y - from.y
    for (let j = 0; j < CROSSING_STEPS; j++) {
      const other = after[j]!
      const bx = after[j + 1]!.x - other.x
      const by = after[j + 1]!.y - other.y
      const cross = ax * by - ay * bx
      if (Math.abs(cross) < 1e-12) continue
      const t = ((other.x - from.x) * by - (other.y - from.y) * bx) / cross
      const u = ((other.x - from.x) * ay - (other.y - from.y) * ax) / cross
      if (!(t >= -1e-9 && t <= 1 + 1e-9 && u >= -1e-9 && u <= 1 + 1e-9)) continue
      const a = (i + t) / CROSSING_STEPS
      const b = (j + u) / CROSSING_STEPS
      if (a >= 0.001 && b <= 0.999) return refineCrossing(previous, next, a, b)
    }
  }
  return null
}

function refineCrossing(previous: Cubic, next: Cubic, startA: number, startB: number): { a: number; b: number } {
  let a = startA
  let b = startB
  for (let step = 0; step < 8; step++) {
    const p = cubicPoint(previous, a)
    const q = cubicPoint(next, b)
    const dx = q.x - p.x
    const dy = q.y - p.y
    if (Math.hypot(dx, dy) < 1e-9) break
    const da = cubicDerivative(previous, a)
    const db = cubicDerivative(next, b)
    const determinant = da.y * db.x - da.x * db.y
    if (Math.abs(determinant) < 1e-12) break
    a = Math.min(1, Math.max(0, a + (dy * db.x - dx * db.y) / determinant))
    b = Math.min(1, Math.max(0, b + (dy * da.x - dx * da.y) / determinant))
  }
  return { a, b }
}

/** An arc about a corner that leaves its start in the direction of travel. */
function roundJoinArc(center: Vec2, start: Vec2, tangent: Vec2, end: Vec2): Cubic[] {
  const radius = Math.hypot(start.x - center.x, start.y - center.y)
  if (!(radius > 1e-9)) return [straightCubic(start, end)]
  const from = Math.atan2(start.y - center.y, start.x - center.x)
  const to = Math.atan2(end.y - center.y, end.x - center.x)
  const side = (start.x - center.x) * tangent.y - (start.y - center.y) * tangent.x >= 0 ? 1 : -1
  let turn = (to - from) * side
  while (turn < 0) turn += 2 * Math.PI
  const count = Math.max(1, Math.ceil(turn / (Math.PI / 2) - 1e-9))
  const step = (side * turn) / count
  const handle = (4 / 3) * Math.tan(step / 4) * radius
  const cubics: Cubic[] = []
  let point = start
  for (let k = 1; k <= count; k++) {
    const previousAngle = from + (k - 1) * step
    const angle = from + k * step
    const next = k === count ? end : along(center, { x: Math.cos(angle), y: Math.sin(angle) }, radius)
    const leaving = { x: -Math.sin(previousAngle), y: Math.cos(previousAngle) }
    const arriving = { x: -Math.sin(angle), y: Math.cos(angle) }
    cubics.push([point, along(point, leaving, handle), along(next, arriving, -handle), next])
    point = next
  }
  return cubics
}

/**
 * Joins the last piece so far to the first piece of the next segment and returns that one. Where they cross, both are
 * cut; where they lie apart, the gap is bridged about the corner of the source.
 */
function joinPieces(pieces: Cubic[], next: Cubic, corner: Vec2, distance: number, miterLimit: number): Cubic {
  const previous = pieces[pieces.length - 1]!
  const from = previous[3]
  const to = next[0]
  const direction = endTangent(previous)
  const isBehind = (to.x - from.x) * direction.x + (to.y - from.y) * direction.y < -1e-9
  const crossing = isBehind && previous !== next ? cornerCrossing(previous, next) : null
  if (crossing) {
    pieces[pieces.length - 1] = subCurve(previous, 0, crossing.a)
    return subCurve(next, crossing.b, 1)
  }
  const gap = Math.hypot(to.x - from.x, to.y - from.y)
  if (gap <= Math.max(SAME_POINT, 0.001 * distance)) return next
  const tip = lineCrossing(from, direction, to, startTangent(next))
  const isAhead = tip !== null && (tip.x - from.x) * direction.x + (tip.y - from.y) * direction.y > -1e-9
  if (isAhead && Math.hypot(tip.x - corner.x, tip.y - corner.y) <= Math.max(1, miterLimit) * distance + 1e-6) {
    // Straight pieces grow up to the tip, so that the corner has one vertex and not three.
    if (isStraightCubic(previous)) pieces[pieces.length - 1] = straightCubic(previous[0], tip)
    else pieces.push(straightCubic(from, tip))
    if (isStraightCubic(next) && previous !== next) return straightCubic(tip, next[3])
    pieces.push(straightCubic(tip, to))
  } else if ((tip && !isAhead) || gap > 2 * distance + 1e-6) {
    pieces.push(...roundJoinArc(corner, from, direction, to))
  } else {
    pieces.push(straightCubic(from, to))
  }
  return next
}

/**
 * One contour moved sideways by a distance, along (-y, x) of its direction of travel or against it, as the orientation
 * says. Corners that open are mitred up to the limit.
 */
export function offsetContour(
  vertices: readonly PathVertex[],
  closed: boolean,
  distance: number,
  miterLimit: number,
  orientation: 1 | -1,
): PathVertex[] {
  const size = Math.abs(distance)
  const moved = contourCubics({ closed, vertices })
    .filter((cubic) => controlPolygonLength(cubic) >= 1e-6)
    .map((cubic) => {
      const pieces: Cubic[] = []
      appendMoved(pieces, cubic, orientation * distance, offsetTolerance(distance))
      return { corner: cubic[0], pieces }
    })
  const all: Cubic[] = []
  for (const { corner, pieces } of moved) {
    const [first, ...others] = pieces
    all.push(all.length > 0 ? joinPieces(all, first!, corner, size, miterLimit) : first!, ...others)
  }
  if (closed && all.length > 0) all[0] = joinPieces(all, all[0]!, moved[0]!.corner, size, miterLimit)
  return joinedVertices(all, closed)
}

function isSamePoint(a: Vec2, b: Vec2): boolean {
  return Math.hypot(a.x - b.x, a.y - b.y) <= SAME_POINT
}

function joinedVertices(pieces: readonly Cubic[], closed: boolean): PathVertex[] {
  const vertices: Draft<PathVertex>[] = []
  for (const [i, [p0, p1, p2, p3]] of pieces.entries()) {
    const out = { x: p1.x - p0.x, y: p1.y - p0.y }
    const last = vertices[vertices.length - 1]
    if (last && isSamePoint(last.p, p0)) last.out = out
    else vertices.push({ p: p0, in: { x: 0, y: 0 }, out })
    const arriving = { x: p2.x - p3.x, y: p2.y - p3.y }
    const first = vertices[0]!
    if (closed && i === pieces.length - 1 && isSamePoint(first.p, p3)) first.in = arriving
    else vertices.push({ p: p3, in: arriving, out: { x: 0, y: 0 } })
  }
  return vertices
}
