import { type Bounds, boundsOfPoints } from '../geometry/bounds.ts'
import { clipPolygon } from '../geometry/clip-polygon.ts'
import { cross, dot, invertMat4, transformPoint3, transformVector3 } from '../geometry/matrix-math.ts'
import { polygonArea } from '../paths/polylines.ts'
import type { CameraView } from '../records/geometry-types.ts'
import type { Vec2, Vec3 } from '../records/value-types.ts'

// The order in which flat things in space are painted, so that what is nearer covers what is farther away. It hangs on
// where two of them overlap on the screen: the depths of their middles say little about a floor and what stands on it.

/** Pixels. What is nearer to a plane than this lies in it. */
const IN_PLANE = 0.001
/** Square pixels of the screen. What shares less only touches. */
const LEAST_OVERLAP = 0.01
/** The cosine between the normals of planes that count as parallel. */
const PARALLEL = 1 - 1e-7

interface Plane {
  /** Of unit length. */
  readonly normal: Vec3
  /** Along the normal. */
  readonly offset: number
}

/** What lies on the positive side is kept. */
export interface CutPlane extends Plane {
  readonly isSoft: boolean
}

/** As much of a flat convex polygon as is painted at once. */
interface PaintedPiece<Source> {
  readonly source: Source
  readonly points: readonly Vec3[]
  /** None for a whole polygon. */
  readonly cuts: readonly CutPlane[]
}

interface Piece<Source> extends PaintedPiece<Source> {
  /** Turned towards the eye; null for a polygon that is flattened to a line. */
  readonly plane: Plane | null
  readonly sight: Sight
}

/** A polygon on the screen. */
interface Sight {
  /** Turning clockwise, in pixels round the point that the lens looks straight at; empty for what can't be seen. */
  readonly outline: readonly Vec2[]
  readonly box: Bounds
  readonly middleDepth: number
  /** Of the polygon's plane behind a point of the screen. */
  readonly depthAt: (point: Vec2) => number
}

/** Which of two pieces covers the other somewhere, or both. Of pieces in one plane, the later one covers the earlier. */
type Covers = 'neither' | 'earlier' | 'later' | 'both'

export function distanceToPlane({ normal, offset }: Plane, point: Vec3): number {
  return dot(normal, point) - offset
}

const minus = (a: Vec3, b: Vec3): Vec3 => ({ x: a.x - b.x, y: a.y - b.y, z: a.z - b.z })

function planeOf([first, second, , last]: readonly Vec3[], eye: Vec3): Plane | null {
  const { x, y, z } = cross(minus(second!, first!), minus(last!, first!))
  const length = Math.hypot(x, y, z)
  if (!(length > 1e-12) || !Number.isFinite(length)) return null
  const scale = (dot({ x, y, z }, minus(eye, first!)) < 0 ? -1 : 1) / length
  const normal = { x: x * scale, y: y * scale, z: z * scale }
  return { normal, offset: dot(normal, first!) }
}

function lookAt(points: readonly Vec3[], plane: Plane | null, { view, zoom, near }: CameraView): Sight {
  const inView = points.map((point) => transformPoint3(view, point))
  const middleDepth = inView.reduce((sum, { z }) => sum + z, 0) / inView.length
  const shown = inView.every(({ z }) => z >= near) ? inView : clipPolygon(inView, ({ z }) => z - near)
  const outline = shown.map(({ x, y, z }) => ({ x: (zoom * x) / z, y: (zoom * y) / z }))
  const area = polygonArea(outline)
  if (!plane || !(Math.abs(area) > LEAST_OVERLAP)) {
    return { outline: [], box: boundsOfPoints([]), middleDepth, depthAt: () => middleDepth }
  }
  const normal = transformVector3(view, plane.normal)
  const offset = dot(normal, inView[0]!)
  return {
    outline: area > 0 ? outline : outline.toReversed(),
    box: boundsOfPoints(outline),
    middleDepth,
    depthAt: ({ x, y }) => (zoom * offset) / (normal.x * x + normal.y * y + normal.z * zoom),
  }
}

const doOverlap = (a: Bounds, b: Bounds) => a.minX < b.maxX && b.minX < a.maxX && a.minY < b.maxY && b.minY < a.maxY

/** Fast. Pieces that only come near each other on the screen may count as covering one another. */
function coverInSpace(earlier: Piece<unknown>, later: Piece<unknown>): Covers {
  if (!doOverlap(earlier.sight.box, later.sight.box)) return 'neither'
  const side = sideOf(later, earlier) ?? -(sideOf(earlier, later) ?? NaN)
  if (Number.isNaN(side)) return coverOnScreen(earlier, later)
  return side < 0 ? 'earlier' : 'later'
}

/** Where all of a piece lies: 1 before the plane of another, -1 behind it, 0 in it, null on both sides. */
function sideOf({ points }: Piece<unknown>, { plane }: Piece<unknown>): 1 | 0 | -1 | null {
  let [isBefore, isBehind] = [false, false]
  for (const point of points) {
    const distance = distanceToPlane(plane!, point)
    if (distance > IN_PLANE) isBefore = true
    else if (distance < -IN_PLANE) isBehind = true
  }
  if (isBefore && isBehind) return null
  return isBefore ? 1 : isBehind ? -1 : 0
}

function coverOnScreen({ sight: earlier }: Piece<unknown>, { sight: later }: Piece<unknown>): Covers {
  const overlap = overlapOf(earlier, later)
  if (overlap.length === 0) return 'neither'
  // The corners tell of all between them.
  const gaps = overlap.map((point) => later.depthAt(point) - earlier.depthAt(point))
  if (!gaps.some((gap) => gap > IN_PLANE)) return 'later'
  return gaps.some((gap) => gap < -IN_PLANE) ? 'both' : 'earlier'
}

/** Where both are seen. */
function overlapOf(a: Sight, b: Sight): readonly Vec2[] {
  if (!doOverlap(a.box, b.box)) return []
  let overlap = a.outline
  let from = b.outline.at(-1)!
  for (const to of b.outline) {
    const { x, y } = from
    const [alongX, alongY] = [to.x - x, to.y - y]
    overlap = clipPolygon(overlap, (point) => alongX * (point.y - y) - alongY * (point.x - x))
    if (overlap.length < 3) return []
    from = to
  }
  return Math.abs(polygonArea(overlap)) > LEAST_OVERLAP ? overlap : []
}

function isOnePlane(a: Plane | null, b: Plane | null): boolean {
  return a !== null && b !== null && dot(a.normal, b.normal) >= PARALLEL && Math.abs(a.offset - b.offset) <= IN_PLANE
}

/**
 * The order where none covers another, as soft edges and glows may still meet: the farthest middle first. What lies in
 * one plane stays together and in its order.
 */
function byMiddles(pieces: readonly Piece<unknown>[]): number[] {
  const planes: { plane: Plane | null; members: number[]; depth: number }[] = []
  for (const [index, { plane, sight }] of pieces.entries()) {
    const known = planes.find((other) => isOnePlane(other.plane, plane))
    if (!known) planes.push({ plane, members: [index], depth: sight.middleDepth })
    else {
      known.members.push(index)
      known.depth += (sight.middleDepth - known.depth) / known.members.length
    }
  }
  return planes.toSorted((a, b) => b.depth - a.depth).flatMap(({ members }) => members)
}

function groupsInSpace<Source>(pieces: readonly Piece<Source>[]): Piece<Source>[][] {
  return groupsToPaint(pieces, coverInSpace).flatMap((group) => groupsToPaint(group, coverOnScreen))
}

/** Groups that can be painted over each other. Those that cover each other, be it in a ring, are in one. */
function groupsToPaint<Source>(pieces: readonly Piece<Source>[], compare: typeof coverInSpace): Piece<Source>[][] {
  if (pieces.length === 1) return [[...pieces]]
  const covered: number[][] = pieces.map(() => [])
  for (const [later, piece] of pieces.entries()) {
    for (let earlier = 0; earlier < later; earlier++) {
      const covers = compare(pieces[earlier]!, piece)
      if (covers === 'earlier' || covers === 'both') covered[earlier]!.push(later)
      if (covers === 'later' || covers === 'both') covered[later]!.push(earlier)
    }
  }
  return connectedGroups(covered, byMiddles(pieces)).map((group) => group.map((index) => pieces[index]!))
}

/** Tarjan's strongly connected components, of which each comes after all that it leads to. */
function connectedGroups(leadsTo: readonly (readonly number[])[], starts: readonly number[]): number[][] {
  const groups: number[][] = []
  const found = new Map<number, number>()
  const open: number[] = []
  const closed = new Set<number>()
  function visit(index: number): number {
    const own = found.size
    let lowest = own
    found.set(index, own)
    open.push(index)
    for (const next of leadsTo[index]!) {
      if (!closed.has(next)) lowest = Math.min(lowest, found.get(next) ?? visit(next))
    }
    if (lowest === own) {
      const group = open.splice(open.lastIndexOf(index))
      for (const member of group) closed.add(member)
      groups.push(group.toSorted((a, b) => a - b))
    }
    return lowest
  }
  for (const index of starts) if (!found.has(index)) visit(index)
  return groups
}

/**
 * From the farthest to the nearest. What lies in one plane keeps its order. A polygon that another one covers here and is
 * covered by there comes in pieces.
 */
export function paintingOrder<Source extends { readonly points: readonly Vec3[] }>(
  polygons: readonly Source[],
  camera: CameraView,
): PaintedPiece<Source>[] {
  const toSpace = invertMat4(camera.view)
  const whole = polygons.map((source) => ({ source, points: source.points, cuts: [] }))
  if (!toSpace || whole.length < 2) return whole
  const eye = transformPoint3(toSpace, { x: 0, y: 0, z: 0 })
  const painted: Piece<Source>[] = []

  function paint(pieces: readonly Piece<Source>[]) {
    if (pieces.length === 0) return
    for (const group of groupsInSpace(pieces)) {
      if (group.length === 1) painted.push(group[0]!)
      else paintDivided(group, group[0]!.plane!)
    }
  }

  function paintDivided(pieces: readonly Piece<Source>[], plane: Plane) {
    const { x, y, z } = plane.normal
    // The nearer part is painted over the farther one, so that a soft edge there shows no seam.
    const before: CutPlane = { ...plane, isSoft: true }
    const behind: CutPlane = { normal: { x: -x, y: -y, z: -z }, offset: -plane.offset, isSoft: false }
    const [farther, within, nearer]: [Piece<Source>[], Piece<Source>[], Piece<Source>[]] = [[], [], []]
    for (const piece of pieces) {
      const side = sideOf(piece, { ...piece, plane })
      if (side === null) {
        farther.push(cutOff(piece, behind))
        nearer.push(cutOff(piece, before))
      } else (side > 0 ? nearer : side < 0 ? farther : within).push(piece)
    }
    paint(farther)
    painted.push(...within)
    paint(nearer)
  }

  function cutOff(piece: Piece<Source>, cut: CutPlane): Piece<Source> {
    const points = clipPolygon(piece.points, (point) => distanceToPlane(cut, point))
    return { ...piece, points, cuts: [...piece.cuts, cut], sight: lookAt(points, piece.plane, camera) }
  }

  paint(
    whole.map((piece) => {
      const plane = planeOf(piece.points, eye)
      return { ...piece, plane, sight: lookAt(piece.points, plane, camera) }
    }),
  )
  // What was cut lies where its group was. Of pieces that don't cover each other, the nearer ones come later here, too.
  return painted.length > whole.length ? groupsInSpace(painted).flat() : painted
}
