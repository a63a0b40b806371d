import { polygonStarBounds } from '../../../document/paths/polygon-star-bounds.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'

/** Where a drag puts a shape, in the space that it is drawn in. */
export interface DraggedShape {
  center: Vec2
  size: Vec2
  /** Degrees by which a polygon or star is turned. */
  phase: number
}

const SMALLEST_SIDE = 2

interface BoxOptions {
  /** As wide as high. */
  isRegular: boolean
  /** The drag began in the middle instead of a corner. */
  isCentered: boolean
}

/** A rectangle or an ellipse. */
export function draggedBox(start: Vec2, end: Vec2, { isRegular, isCentered }: BoxOptions): DraggedShape {
  const way = { x: end.x - start.x, y: end.y - start.y }
  const growth = isCentered ? 2 : 1
  let width = Math.abs(way.x) * growth
  let height = Math.abs(way.y) * growth
  if (isRegular) width = height = Math.max(width, height)
  const towards = (distance: number, length: number) => (isCentered ? 0 : (distance < 0 ? -length : length) / 2)
  return {
    center: { x: start.x + towards(way.x, width), y: start.y + towards(way.y, height) },
    size: { x: Math.max(SMALLEST_SIDE, width), y: Math.max(SMALLEST_SIDE, height) },
    phase: 0,
  }
}

interface StarOptions {
  points: number
  /** Only of a star. */
  innerRatio?: number | undefined
  /** Stands upright instead of turning to the pointer. */
  isUpright: boolean
}

/** A polygon or a star: its first point follows the pointer, or its box reaches it while it stands upright. */
export function draggedStar(center: Vec2, end: Vec2, { points, innerRatio, isUpright }: StarOptions): DraggedShape {
  const way = { x: end.x - center.x, y: end.y - center.y }
  let radius = Math.hypot(way.x, way.y)
  let phase = (Math.atan2(way.y, way.x) * 180) / Math.PI + 90
  if (isUpright) {
    const { min, max } = polygonStarBounds(2, 2, points, innerRatio)
    radius = Math.max(way.x / (way.x >= 0 ? max.x : min.x), way.y / (way.y >= 0 ? max.y : min.y))
    phase = 0
  }
  const side = 2 * Math.max(1, radius)
  return { center, size: { x: side, y: side }, phase }
}
