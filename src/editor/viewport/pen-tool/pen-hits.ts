import { hasHandle, lastContourEnds } from '../../../document/paths/vertex-edits.ts'
import { pathVertices } from '../../../document/paths/path-model.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import { compPointToPath, pathPointToComp, type ResolvedPenTarget } from '../drawing/pen-target.ts'
import { nearestPointOnPath, type NearestPathPoint } from '../../../document/paths/nearest-point-on-path.ts'

/** How near the pointer has to be, in screen pixels. */
const POINT_RADIUS = 10
const SEGMENT_DISTANCE = 28

type HandleSide = 'in' | 'out'

function distanceTo(target: ResolvedPenTarget, local: Vec2, point: Vec2): number {
  const at = pathPointToComp(target, local)
  return at ? Math.hypot(at.x - point.x, at.y - point.y) : Infinity
}

/** The vertex under a point of the composition. */
export function vertexUnder(target: ResolvedPenTarget, point: Vec2, scale: number): number | null {
  const index = pathVertices(target.value).findIndex(({ p }) => distanceTo(target, p, point) <= POINT_RADIUS / scale)
  return index < 0 ? null : index
}

/** The vertices whose handles show: the selected ones, and the ends of what is being drawn. */
export function verticesWithHandles(
  { value }: ResolvedPenTarget,
  selected: readonly number[],
  isDrawing: boolean,
): readonly number[] {
  const ends = isDrawing ? lastContourEnds(value) : null
  return ends ? [...new Set([...selected, ends.first, ends.last])] : selected
}

export interface HandleRef {
  index: number
  side: HandleSide
}

/**
 * The handle under a point of the composition, of those that the given vertices have. Where a vertex lies nearer the
 * point, the press is meant for that one: short handles would hide their own.
 */
export function handleUnder(
  target: ResolvedPenTarget,
  indexes: readonly number[],
  point: Vec2,
  scale: number,
): HandleRef | null {
  const vertices = pathVertices(target.value)
  for (const index of indexes) {
    const vertex = vertices[index]!
    for (const side of ['in', 'out'] as const) {
      if (!hasHandle(vertex[side])) continue
      const end = { x: vertex.p.x + vertex[side].x, y: vertex.p.y + vertex[side].y }
      const distance = distanceTo(target, end, point)
      if (distance > POINT_RADIUS / scale) continue
      if (vertices.every(({ p }) => distance <= distanceTo(target, p, point))) return { index, side }
    }
  }
  return null
}

/** Where a new vertex would go; null away from the path. */
export function segmentUnder(target: ResolvedPenTarget, point: Vec2, scale: number): NearestPathPoint | null {
  const local = compPointToPath(target, point)
  const nearest = local && nearestPointOnPath(target.value, local)
  return nearest && distanceTo(target, nearest.point, point) <= SEGMENT_DISTANCE / scale ? nearest : null
}
