import type { Contour, PathValue, PathVertex, Vec2 } from '../records/value-types.ts'
import { startNear } from './contour-start.ts'
import { fitSmoothPath } from './curve-fitting.ts'
import { flattenContourAdaptive, handleBox } from './flatten.ts'
import { contourArea, holeContours, isClosedShape } from './hole-contours.ts'
import { cleanClosedOffset, cleanOpenOffset } from './offset-clean-up.ts'
import { offsetContour, offsetTolerance } from './offset-contour.ts'
import { canEncloseArea, pathFillRule } from './path-bounds.ts'
import { listContours, rebuildPath } from './path-model.ts'
import { offsetPolygons } from './polygon-operations.ts'
import { cleanPolyline, polygonArea } from './polylines.ts'
import { ReferenceCurves } from './reference-curves.ts'

/**
 * The path grown by a distance, or shrunk by a negative one, still as curves. Open contours move to one side. Of
 * several copies, each is farther out than the one before; `copyOffset` says where they start.
 */
export function offsetPath(
  path: PathValue,
  amount: number,
  miterLimit = 4,
  copies = 1,
  copyOffset = 0,
  union = true,
): PathValue {
  if (!(Math.abs(amount) >= 1e-6 && Number.isFinite(amount))) return path
  const first = 1 + Math.round(copyOffset)
  const count = Math.max(1, Math.round(copies))
  if (count === 1 && first === 1) return offsetOnce(path, amount, miterLimit, union)
  const contours: Contour[] = []
  for (let k = first; k < first + count; k++) {
    contours.push(...listContours(k === 0 ? path : offsetOnce(path, amount * k, miterLimit, union)))
  }
  return rebuildPath(path, contours)
}

function offsetOnce(path: PathValue, amount: number, miterLimit: number, union: boolean): PathValue {
  const contours = listContours(path)
  const shapes = contours.filter(isClosedShape)
  if (union && shapes.length > 1) {
    const others = contours.filter((contour) => !isClosedShape(contour))
    const moved = others.flatMap((contour) => offsetAlone(contour, amount, miterLimit, union))
    return rebuildPath(path, [...offsetMerged(path, shapes, amount, miterLimit), ...moved])
  }
  const holes = holeContours(path)
  const moved = contours.flatMap((contour, index) =>
    offsetAlone(contour, holes.has(index) ? -amount : amount, miterLimit, union),
  )
  return rebuildPath(path, moved)
}

/** Positive distances lead out of closed contours, whichever way they run. */
function outwardOrientation(contour: Contour): 1 | -1 {
  return contour.closed && contourArea(contour) > 0 ? -1 : 1
}

function offsetAlone(contour: Contour, distance: number, miterLimit: number, union: boolean): Contour[] {
  const { closed, vertices } = contour
  if (vertices.length < 2) return [contour]
  const isVisible = (result: readonly PathVertex[]) => (closed ? canEncloseArea(result) : result.length >= 2)
  const moved = offsetContour(vertices, closed, distance, miterLimit, outwardOrientation(contour))
  if (!isVisible(moved)) return []
  let results = [moved]
  if (union) {
    results = closed ? cleanClosedOffset(moved, vertices, distance, miterLimit) : cleanOpenOffset(moved, vertices)
  }
  return results.filter(isVisible).map((result) => ({ closed, vertices: result }))
}

/** Closed contours that may grow together, offset as polygons and turned back into curves. */
function offsetMerged(path: PathValue, shapes: readonly Contour[], amount: number, miterLimit: number): Contour[] {
  const box = handleBox(shapes)
  const size = Math.max(Math.abs(amount), box.size)
  const shortest = Math.max(1e-7, 1e-9 * size)
  const tolerance = Math.max(0.001, Math.min(0.1, size / 10000, Math.abs(amount) / 50))
  const flat = shapes.map(({ vertices }) => flattenContourAdaptive(vertices, tolerance, shortest).map(({ p }) => p))
  const grid = { origin: { x: box.minX, y: box.minY }, scale: 1e8 / size }
  let polygons
  try {
    polygons = offsetPolygons(flat, { distance: amount, miterLimit, grid, fillRule: pathFillRule(path) })
  } catch {
    return [...shapes]
  }
  if (polygons.length === 0) return []
  const fitTolerance = 2 * tolerance + offsetTolerance(amount)
  const { contours, starts } = mergedReferences(path, shapes, amount, miterLimit)
  const references = new ReferenceCurves(contours, fitTolerance, shortest)
  const fitted = polygons.flatMap((polygon) => {
    const points = cleanPolyline(polygon, shortest)
    if (points.length < 3 || Math.abs(polygonArea(points)) <= shortest * shortest) return []
    return [fitSmoothPath(points, references, fitTolerance)]
  })
  return startNear(fitted, starts, fitTolerance).map((vertices) => ({ closed: true, vertices }))
}

/** Each contour moved for itself, and where each of them starts. */
function mergedReferences(path: PathValue, shapes: readonly Contour[], amount: number, miterLimit: number) {
  const holes = holeContours(path)
  const contours = listContours(path)
  const starts: Vec2[] = []
  const references = shapes.map((shape): Contour => {
    const isHole = holes.has(contours.findIndex(({ vertices }) => vertices === shape.vertices))
    const distance = isHole ? -amount : amount
    const vertices = offsetContour(shape.vertices, true, distance, miterLimit, outwardOrientation(shape))
    if (vertices[0]) starts.push(vertices[0].p)
    return { closed: true, vertices }
  })
  return { contours: references, starts }
}
