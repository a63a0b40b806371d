/*
 * Traces the lines that a mesh's edges should follow, from fields sampled on the analysis grid.
 * Two sets of contours run at fixed distances round the shape, smoothed and cut into edges of the
 * wanted length. A third set follows the visible alpha, but keeps only the pieces that stray from
 * the core outline, so the core has to be traced first.
 */
import type { Steps } from '../../../base/cooperative-tasks.ts'
import { traceAlphaContours } from '../../../document/paths/alpha-contours.ts'
import { flattenContourAdaptive, type Polyline } from '../../../document/paths/flatten.ts'
import { withoutRepeats } from '../../../document/paths/outline-walk.ts'
import { fitBezierToPolyline } from '../../../document/paths/polyline-fitting.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import type { AnalysisGrid } from './analysis-grid.ts'
import { resampleContour } from './contour-resampling.ts'
import { signedArea } from './outline-area.ts'
import { SOLID_ALPHA } from './puppet-types.ts'
import { strayingPieces } from './straying-pieces.ts'
import type { TriangleSizes } from './triangle-sizes.ts'

/** The lines that the mesh's edges follow, counted from the grid's corner. */
export interface MeshOutlines {
  core: Vec2[][]
  support: Vec2[][]
  /** Where the visible shape has an edge away from the core's. */
  material: Polyline[]
}

/** Null when there is nothing to cover. */
export function* traceMeshOutlines(grid: AnalysisGrid, sizes: TriangleSizes): Steps<MeshOutlines | null> {
  const nearness = new Float32Array(grid.distance.length)
  // The sign is turned so that values rise towards the shape. Tracing at -level then gives the
  // line at that distance: for level 3, a node 2 away has -2 and lies inside.
  for (let node = 0; node < nearness.length; node++) nearness[node] = -grid.distance[node]!
  const core = yield* levelContours(grid, nearness, sizes, sizes.coreLevel)
  if (core.length === 0) return null
  const support = yield* levelContours(grid, nearness, sizes, sizes.supportLevel)
  yield
  return { core, support, material: materialPieces(grid, sizes, core) }
}

function smallestArea({ step }: AnalysisGrid, { minEdge }: TriangleSizes): number {
  // Contours up to this area are dropped as specks. With step 1 and minEdge 10 it is the larger of
  // 4 and 5, so 5.
  return Math.max(4 * step * step, 0.05 * minEdge * minEdge)
}

function tracedContours(grid: AnalysisGrid, field: Float32Array, threshold: number): Vec2[][] {
  const { columns: width, rows: height, step } = grid
  const contours = traceAlphaContours({ data: field, width, height }, { threshold })
  // Traced points count grid nodes; the step turns them into lengths from the grid's corner.
  return contours.map((points) => points.map(({ x, y }) => ({ x: x * step, y: y * step })))
}

/** Smooth outlines at a distance from the shape. */
function* levelContours(
  grid: AnalysisGrid,
  nearness: Float32Array,
  sizes: TriangleSizes,
  level: number,
): Steps<Vec2[][]> {
  yield
  const { step } = grid
  const { tolerance, sizeAt } = sizes
  const window = Math.max(4, 4 * step)
  const contours: Vec2[][] = []
  for (const traced of tracedContours(grid, nearness, -level)) {
    yield
    const vertices = fitBezierToPolyline(traced, true, { tolerance, cornerWindow: window, cornerAngle: 55 })
    const smooth = flattenContourAdaptive(vertices, tolerance / 3, 1e-5).map(({ p }) => p)
    // If fitting and flattening leave no points, the raw contour is used.
    const points = smooth.length > 0 ? smooth : traced
    // The area's sign depends on the direction of the contour, so only its size is compared.
    if (points.length < 3 || Math.abs(signedArea(points)) <= smallestArea(grid, sizes)) continue
    const edges = resampleContour({ points, closed: true }, (x, y) => 0.75 * sizeAt(x, y), tolerance)
    // Very short edges would draw a crowd of tiny triangles round them.
    contours.push(withoutRepeats(edges, 0.75 * sizes.minEdge))
  }
  return contours
}

/** From 1 of 255 on, alpha is visible. */
const VISIBLE_EXCESS = 1 / 255 - SOLID_ALPHA

function materialPieces(grid: AnalysisGrid, sizes: TriangleSizes, core: readonly (readonly Vec2[])[]): Polyline[] {
  const { tolerance, sizeAt } = sizes
  const contours = tracedContours(grid, grid.excess, VISIBLE_EXCESS).filter(
    (points) => points.length >= 3 && Math.abs(signedArea(points)) > smallestArea(grid, sizes),
  )
  // These pieces follow the shape more closely than the outlines do: a tolerance of 0.4 becomes
  // 0.1, and one of 1 is capped at 0.15.
  return strayingPieces(contours, core, sizes, grid.step).map((piece) => ({
    points: resampleContour(piece, (x, y) => 0.75 * sizeAt(x, y), Math.min(0.15, tolerance / 4)),
    closed: piece.closed,
  }))
}
