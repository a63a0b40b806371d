/*
 * Takes contours that were moved sideways and removes what went wrong: loops, parts too near the
 * source and outlines that turned over. The moved and the source contour are flattened with one
 * shared precision, and the decisions are made on those polylines. A contour that needs no repair
 * comes back with its own vertices; otherwise the remaining points are fitted to the moved curves
 * again. Closed insets are computed afresh from the source polygon, other tangled closed contours
 * are resolved at their crossings, and open ones lose one loop after another.
 */
import type { PathVertex, Vec2 } from '../records/value-types.ts'
import { startNear } from './contour-start.ts'
import { fitToReferenceCurve } from './curve-fitting.ts'
import { distanceToSegment, flattenContourAdaptive, flatteningTolerance, handleBox } from './flatten.ts'
import { contourArea } from './hole-contours.ts'
import { offsetTolerance } from './offset-contour.ts'
import { type NumberGrid, offsetPolygons, resolveCrossings, type WindingSide } from './polygon-operations.ts'
import {
  cleanPolyline,
  firstLoopCrossing,
  isSliverRing,
  polygonArea,
  selfIntersects,
  touchesItself,
} from './polylines.ts'

// Contours moved sideways cross themselves where they had narrow places or tight bends. What must go is found on
// their flattened form; what stays gets its curves back.

/** The flattened source of an offset, when it doesn't cross itself, and the offset's precision. */
interface CleanUp {
  /**
   * The curves that the remaining points are fitted to.
   */
  moved: PathVertex[]
  source: Vec2[]
  /** Undefined when the source has no clear inside. */
  windingSide: 'positive' | 'negative' | undefined
  size: number
  tolerance: number
  shortest: number
}

function flatten(vertices: readonly PathVertex[], { tolerance, shortest }: CleanUp, closed = true): Vec2[] {
  return flattenContourAdaptive(vertices, tolerance, shortest, closed).map(({ p }) => p)
}

function prepare(moved: PathVertex[], source: readonly PathVertex[], closed: boolean): CleanUp {
  // The size comes from the moved contour, and the precision derived from it holds for the source
  // too.
  const { size } = handleBox([{ vertices: moved }])
  const shortest = Math.max(1e-5, 1e-7 * size)
  const cleanUp: CleanUp = {
    moved,
    source: [],
    windingSide: undefined,
    size,
    tolerance: flatteningTolerance(size),
    shortest,
  }
  // Filled in last, because flattening reads the tolerance and the shortest length from the same
  // object.
  cleanUp.source = flatten(source, cleanUp, closed)
  return cleanUp
}

/** The contours that are left of a closed one after it was moved outwards, or inwards by a negative distance. */
export function cleanClosedOffset(
  moved: PathVertex[],
  source: readonly PathVertex[],
  distance: number,
  miterLimit: number,
): PathVertex[][] {
  if (moved.length < 3) return [moved]
  const cleanUp = prepare(moved, source, true)
  const { size, shortest } = cleanUp
  const points = cleanPolyline(flatten(moved, cleanUp), shortest)
  if (points.length < 3) return []
  const area = contourArea({ closed: true, vertices: [...source] })
  // The area must exceed a millionth of the squared size: 0.01 for a size of 100. Without a
  // winding side, the checks for nearness and for turning over are both skipped.
  if (Math.abs(area) > size * size * 1e-6 && !selfIntersects(cleanUp.source, shortest)) {
    cleanUp.windingSide = area > 0 ? 'positive' : 'negative'
  }
  const { windingSide } = cleanUp
  const isTangled = touchesItself(points, shortest)
  const fromStart = (contours: PathVertex[][]) => startNear(contours, [moved[0]!.p], 0)
  try {
    // An inset can be wrong without crossing itself, for instance when it has passed through the
    // opposite side, so nearness to the source is tested as well.
    if (distance < 0 && windingSide && (isTangled || isTooNear(points, cleanUp, -distance))) {
      return fromStart(insetPolygons(cleanUp, distance, miterLimit))
    }
    if (isTangled) return fromStart(untangle(points, cleanUp, windingSide ?? 'either', distance))
  } catch {
    // If the polygon work throws, the moved contour is kept as it was.
    return [moved]
  }
  // An untangled outline that runs against its source has been moved past its own middle, and
  // nothing of it is left.
  const hasTurnedOver = windingSide !== undefined && polygonArea(points) > 0 !== (windingSide === 'positive')
  return hasTurnedOver ? [] : [moved]
}

/** Whether an inset lies partly outside its source, or nearer to it than it should. */
function isTooNear(points: readonly Vec2[], { source, tolerance }: CleanUp, distance: number): boolean {
  // Flattening and offsetting both have an error, which is allowed for: at a distance of 10 the
  // limit is 9.9 less twice the flattening tolerance.
  const nearest = distance - (2 * tolerance + offsetTolerance(distance))
  return points.some((point) => {
    let isInside = false
    let a = source[source.length - 1]!
    for (const b of source) {
      if (distanceToSegment(point.x, point.y, a.x, a.y, b.x, b.y) < nearest) return true
      // The first comparison also rules out level edges, so the division by b.y - a.y is never by
      // zero.
      if (a.y > point.y !== b.y > point.y && point.x < ((b.x - a.x) * (point.y - a.y)) / (b.y - a.y) + a.x) {
        isInside = !isInside
      }
      a = b
    }
    return !isInside
  })
}

/** Whether a hole lies wholly within what the outline has grown over: loops that overlap leave such. */
function isSweptOver(hole: readonly Vec2[], { source, tolerance }: CleanUp, distance: number): boolean {
  // For a negative distance this limit is below zero, so no hole is dropped.
  const nearest = distance - (2 * tolerance + offsetTolerance(distance))
  return hole.every(({ x, y }) =>
    source.some((b, index) => {
      // At index 0 this is the last point, which gives the closing edge.
      const a = source.at(index - 1)!
      return distanceToSegment(x, y, a.x, a.y, b.x, b.y) < nearest
    }),
  )
}

function insetPolygons(cleanUp: CleanUp, distance: number, miterLimit: number): PathVertex[][] {
  const { moved, source, tolerance, shortest, windingSide } = cleanUp
  const origin = source[0]!
  let reach = Math.max(1, Math.abs(distance))
  for (const { x, y } of source) reach = Math.max(reach, Math.hypot(x - origin.x, y - origin.y))
  // The scale falls as the reach grows, 1e4 for a reach of 1000, so that source points lie within
  // 1e7 grid units of the origin.
  const grid = { origin, scale: 1e7 / reach }
  return offsetPolygons([source], { distance, miterLimit, grid, fillRule: 'nonzero' }).flatMap((polygon) => {
    const points = cleanPolyline(polygon, shortest)
    if (points.length < 3 || isSliverRing(points, reach)) return []
    // The direction has to be set before the fit, as the reference curve is given in the source's
    // direction.
    if (windingSide === 'negative') points.reverse()
    return [fitToReferenceCurve(points, moved, tolerance, shortest)]
  })
}

function untangle(points: readonly Vec2[], cleanUp: CleanUp, side: WindingSide, distance: number): PathVertex[][] {
  const { moved, size, tolerance, shortest } = cleanUp
  const grid: NumberGrid = { origin: points[0]!, scale: 1e7 / size }
  return resolveCrossings(points, side, grid).flatMap((rings) => {
    const cleaned = rings.map((ring) => cleanPolyline(ring, shortest))
    const isVisible = (ring: readonly Vec2[]) => ring.length >= 3 && !isSliverRing(ring, size)
    // The first ring is the outline and the others are its holes, so they all go when it is too
    // small to see.
    if (!isVisible(cleaned[0]!)) return []
    const kept = cleaned.filter(
      (ring, index) => isVisible(ring) && !(index > 0 && isSweptOver(ring, cleanUp, distance)),
    )
    return kept.map((ring) => {
      if (side === 'negative') ring.reverse()
      return fitToReferenceCurve(ring, moved, tolerance, shortest)
    })
  })
}

/**
 * Bounds the work on badly knotted contours; loops beyond this number stay.
 */
const MAX_LOOPS = 64

/** An open contour without the loops that it got when it was moved. */
export function cleanOpenOffset(moved: PathVertex[], source: readonly PathVertex[]): PathVertex[][] {
  if (moved.length < 3) return [moved]
  const cleanUp = prepare(moved, source, false)
  const { tolerance, shortest } = cleanUp
  let points = cleanPolyline(flatten(moved, cleanUp, false), shortest, false)
  let crossing = firstLoopCrossing(points, shortest)
  // Without a loop there is nothing to cut, and where the source crosses itself a loop may be part
  // of its shape.
  if (!crossing || selfIntersects(cleanUp.source, shortest, false)) return [moved]
  for (let loop = 0; crossing && loop < MAX_LOOPS; loop++) {
    // With from = 2 and to = 7, points 3 to 7 give way to the one crossing point.
    points = [...points.slice(0, crossing.from + 1), crossing.p, ...points.slice(crossing.to + 1)]
    crossing = firstLoopCrossing(points, shortest)
  }
  // A crossing point may fall almost on a neighbour, so the line is cleaned again before the fit.
  const cleaned = cleanPolyline(points, shortest, false)
  if (cleaned.length < 2) return []
  const vertices = fitToReferenceCurve(cleaned, moved, tolerance, shortest, false)
  return vertices.length >= 2 ? [vertices] : []
}
