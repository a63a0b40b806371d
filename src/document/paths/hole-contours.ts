/*
 * Finds which contours of a path bound holes in its fill, and measures signed areas. Closed shapes
 * are flattened to rings, and each ring is probed on both sides of its longest edge: it bounds a
 * hole when there is fill just outside it and none just inside. The rings are tested together, so
 * the answer for one contour depends on the others and on the fill rule.
 */
import type { Contour, PathValue, Vec2 } from '../records/value-types.ts'
import { contourCubics } from './bezier.ts'
import { flattenContourAdaptive, flatteningTolerance, handleBox } from './flatten.ts'
import { canEncloseArea } from './path-bounds.ts'
import { listContours } from './path-model.ts'
import { polygonArea } from './polylines.ts'

export function isClosedShape(contour: Contour): boolean {
  return contour.closed && canEncloseArea(contour.vertices)
}

/** The exact area under the curves. Positive for contours that run clockwise on screen. */
export function contourArea(contour: Contour): number {
  const cross = (a: Vec2, b: Vec2) => a.x * b.y - a.y * b.x
  let sum = 0
  for (const [p0, p1, p2, p3] of contourCubics({ closed: true, vertices: contour.vertices })) {
    // A straight edge with its handles at the thirds sums to 10 * cross(p0, p3), so the division
    // by 20 leaves the usual half cross product.
    sum += 6 * (cross(p0, p1) + cross(p2, p3)) + 3 * (cross(p0, p2) + cross(p1, p2) + cross(p1, p3)) + cross(p0, p3)
  }
  return sum / 20
}

/** How often a ring goes round a point. */
function windingNumber(ring: readonly Vec2[], x: number, y: number): number {
  let winding = 0
  let a = ring[ring.length - 1]!
  for (const b of ring) {
    // An end at exactly y counts as above the line, so a shared vertex is counted once and level
    // edges are skipped.
    if (a.y <= y !== b.y <= y) {
      const side = (b.x - a.x) * (y - a.y) - (b.y - a.y) * (x - a.x)
      if (a.y <= y && side > 0) winding++
      else if (b.y <= y && side < 0) winding--
    }
    a = b
  }
  return winding
}

interface Probe {
  x: number
  y: number
  /** Towards the inside of the ring. */
  dx: number
  dy: number
}

/** The middle of the ring's longest edge. */
function longestEdgeProbe(ring: readonly Vec2[], shortest: number): Probe | null {
  const side = polygonArea(ring) > 0 ? 1 : -1
  let longest = shortest
  let probe: Probe | null = null
  let a = ring[ring.length - 1]!
  for (const b of ring) {
    const length = Math.hypot(b.x - a.x, b.y - a.y)
    if (length > longest) {
      longest = length
      const dx = (-side * (b.y - a.y)) / length
      probe = { x: (a.x + b.x) / 2, y: (a.y + b.y) / 2, dx, dy: (side * (b.x - a.x)) / length }
    }
    a = b
  }
  return probe
}

/** The indexes of the contours that bound holes in the path's fill. */
export function holeContours(path: PathValue): Set<number> {
  const holes = new Set<number>()
  const contours = listContours(path)
  const shapes = contours.filter(isClosedShape)
  if (shapes.length < 2) return holes
  const { size } = handleBox(shapes)
  const shortest = Math.max(1e-5, 1e-7 * size)
  const tolerance = flatteningTolerance(size)
  const rings = shapes.map(({ vertices }) => flattenContourAdaptive(vertices, tolerance, shortest).map(({ p }) => p))
  const isInside = (x: number, y: number) => {
    let sum = 0
    for (const ring of rings) {
      const winding = windingNumber(ring, x, y)
      sum += path.fillRule === 'evenodd' ? Math.abs(winding) : winding
    }
    // Even-odd sums absolute windings because -1 % 2 is -1 in JavaScript and would fail this test.
    return path.fillRule === 'evenodd' ? sum % 2 === 1 : sum !== 0
  }
  const step = Math.max(0.001, 1e-4 * size)
  for (const [i, ring] of rings.entries()) {
    const probe = longestEdgeProbe(ring, shortest)
    if (!probe) continue
    const { x, y, dx, dy } = probe
    // An inner ring wound against its outer one has 1 outside and 1 - 1 = 0 inside, so it is a
    // hole. Wound the same way it has 2 inside, which nonzero fills.
    if (isInside(x + dx * step, y + dy * step) || !isInside(x - dx * step, y - dy * step)) continue
    holes.add(contours.indexOf(shapes[i]!))
  }
  return holes
}
