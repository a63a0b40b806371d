import type { Vec2 } from '../../document/records/value-types.ts'
import { type ConvexPart, pointKey } from '../colliders/convex-parts.ts'

/** What an edge of a round outline stands for. */
export interface Arc {
  middle: Vec2
  radius: number
  /** How far to either side of its lowest point the outline can be leant on. */
  footing: number
}

/** An outline that bends by less at its corners, or is this near to an arc, in pixels, is drawn round. */
const ROUND_BEND_COSINE = Math.cos((10 * Math.PI) / 180)
const ROUND_ERROR = 0.25
const STRAIGHT_COSINE = 1 - 1e-6
const MAX_ROUND_LENGTH_RATIO = 3
/** Of an edge. With more a ball soon stops rolling, with less it rolls on and on. */
const FOOTING_SHARE = 1 / 4

/** Of the body's outline, with the edges before and after it there, whichever parts they belong to. */
interface Edge {
  from: Vec2
  to: Vec2
  normal: Vec2
  length: number
  before?: Edge
  next?: Edge
}

function edgeOf(from: Vec2, to: Vec2): Edge {
  const [x, y] = [to.x - from.x, to.y - from.y]
  const length = Math.hypot(x, y)
  return { from, to, normal: { x: y / length, y: -x / length }, length }
}

function cosineBetween({ normal: a }: Edge, { normal: b }: Edge): number {
  return a.x * b.x + a.y * b.y
}

/** Whether two neighbours can stand for one arc, which bulges outwards. */
function isRoundBetween(edge: Edge, next: Edge): boolean {
  const cosine = cosineBetween(edge, next)
  const [short, long] = edge.length < next.length ? [edge.length, next.length] : [next.length, edge.length]
  if (cosine > STRAIGHT_COSINE || long > MAX_ROUND_LENGTH_RATIO * short) return false
  if (edge.normal.x * next.normal.y < edge.normal.y * next.normal.x) return false
  return cosine >= ROUND_BEND_COSINE || long * Math.sqrt((1 - cosine) / 2) <= 4 * ROUND_ERROR
}

/** Null within a straight piece and at a corner: the two edges to either side have to belong to the arc too. */
function arcOf(edge: Edge): Arc | null {
  const { from, to, normal, length, before, next } = edge
  const around = [before?.before, before, edge, next, next?.next]
  const isRound = around.every((one, i) => one && (i === 0 || isRoundBetween(around[i - 1]!, one)))
  if (!isRound) return null
  const middle = { x: (from.x + to.x) / 2, y: (from.y + to.y) / 2 }
  /** Of the circle through the edge's ends and another corner. */
  const radiusThrough = (corner: Vec2) => {
    const [awayX, awayY] = [middle.x - corner.x, middle.y - corner.y]
    return (awayX ** 2 + awayY ** 2 - length ** 2 / 4) / (2 * (awayX * normal.x + awayY * normal.y))
  }
  const radius = (radiusThrough(before!.from) + radiusThrough(next!.to)) / 2
  return {
    middle: { x: middle.x - radius * normal.x, y: middle.y - radius * normal.y },
    radius,
    footing: FOOTING_SHARE * length,
  }
}

const edgesOf = (part: ConvexPart): Edge[] => part.map((from, i) => edgeOf(from, part[i + 1] ?? part[0]!))

/** Without those between two parts; with the keys of their ends. */
function keyedOutline(edges: readonly Edge[]) {
  const keyed = edges.map((edge) => ({ edge, from: pointKey(edge.from), to: pointKey(edge.to) }))
  const all = new Set(keyed.map(({ from, to }) => `${from} ${to}`))
  return keyed.filter(({ from, to }) => !all.has(`${to} ${from}`))
}

export function outlineLength(parts: readonly ConvexPart[]): number {
  return keyedOutline(parts.flatMap(edgesOf)).reduce((sum, { edge }) => sum + edge.length, 0)
}

function findArcs(parts: readonly ConvexPart[]): (Arc | null)[][] {
  const edges = parts.map(edgesOf)
  const onOutline = keyedOutline(edges.flat())
  const starts = new Map<string, Edge[]>()
  for (const { edge, from } of onOutline) starts.set(from, [...(starts.get(from) ?? []), edge])
  for (const { edge, to } of onOutline) {
    // Where parts overlap, several edges go on from a corner.
    for (const next of starts.get(to) ?? []) {
      const bend = cosineBetween(edge, next)
      if (!edge.next || bend > cosineBetween(edge, edge.next)) edge.next = next
      if (!next.before || bend > cosineBetween(next.before, next)) next.before = edge
    }
  }
  const outline = new Set(onOutline.map(({ edge }) => edge))
  return edges.map((part) => {
    const arcs = part.map(arcOf)
    // Between two parts lies no surface: what touches there touches the arc beside it.
    return arcs.map((arc, i) => (outline.has(part[i]!) ? arc : (arcs.at(i - 1) ?? arcs[(i + 1) % arcs.length]!)))
  })
}

const known = new WeakMap<readonly ConvexPart[], (Arc | null)[][]>()

/** By part and edge. A round outline may run over many parts. */
export function outlineArcs(parts: readonly ConvexPart[]): readonly (readonly (Arc | null)[])[] {
  let arcs = known.get(parts)
  if (!arcs) known.set(parts, (arcs = findArcs(parts)))
  return arcs
}
