import { polygonArea } from '../../document/paths/polylines.ts'
import type { ConvexPart } from '../colliders/convex-parts.ts'
import { outlineLength } from './outline-arcs.ts'

const known = new WeakMap<readonly ConvexPart[], number>()

/** Of the strokes that a body, such as a letter, consists of. For a square it is half a side. */
export function strokeThickness(parts: readonly ConvexPart[]): number {
  let thickness = known.get(parts)
  if (thickness === undefined) {
    const area = parts.reduce((sum, part) => sum + Math.abs(polygonArea(part)), 0)
    known.set(parts, (thickness = (2 * area) / outlineLength(parts)))
  }
  return thickness
}
