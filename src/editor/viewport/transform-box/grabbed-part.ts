import type { LayerBox } from '../../../document/layers/layer-bounds.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import { linesPath } from '../gizmo/gizmo-drag-guides.tsx'
import {
  BOX_HANDLES,
  type BoxAxes,
  type BoxHandle,
  boxAxes,
  handleAngle,
  handlePoint,
  isOutOfSight,
  SHORTEST_SIDE,
  shownHandles,
  sideLengths,
} from './shown-boxes.ts'

// Screen pixels.
/** Half the side of the square in which a handle is hit; it is drawn smaller. */
const HANDLE_REACH = 7.5
/** The side of the squares outside the corners, from which a layer is turned. */
const ZONE_SIZE = 18
const ANCHOR_REACH = 8

export interface GrabbedPart {
  part: 'scale' | 'rotate'
  box: LayerBox
  handle: BoxHandle
  /** Where the handle pulls, in degrees. */
  angle: number
}

/** Screen pixels from a handle, along the box's own axes. */
function distanceFrom(handle: Vec2, axes: BoxAxes, point: Vec2, scale: number): Vec2 {
  const x = (point.x - handle.x) * scale
  const y = (point.y - handle.y) * scale
  return { x: x * axes.x.x + y * axes.x.y, y: x * axes.y.x + y * axes.y.y }
}

/**
 * How far a handle is hit to its left or top, and to its right or bottom. Those of small boxes reach less far inwards,
 * so that there is room left to move the layer by. A long one is moved by its middle, and the corners at its ends meet.
 */
function reachOf(handle: BoxHandle, sides: Vec2, axis: 'x' | 'y'): readonly [before: number, after: number] {
  const isEndOfLine = handle.x !== 0 && handle.y !== 0 && sides[axis === 'x' ? 'y' : 'x'] >= SHORTEST_SIDE
  const inward = Math.min(HANDLE_REACH, sides[axis] / (isEndOfLine ? 2 : 4))
  return [handle[axis] <= 0 ? HANDLE_REACH : inward, handle[axis] >= 0 ? HANDLE_REACH : inward]
}

function isOnHandle(away: Vec2, handle: BoxHandle, sides: Vec2): boolean {
  return (['x', 'y'] as const).every((axis) => {
    const [before, after] = reachOf(handle, sides, axis)
    return away[axis] >= -before && away[axis] <= after
  })
}

/** Where the handles of boxes are hit, as the data of an SVG path. */
export function handleAreas(boxes: readonly LayerBox[], scale: number): string {
  const areas = boxes.flatMap((box) => {
    if (isOutOfSight(box)) return []
    const axes = boxAxes(box)
    const sides = sideLengths(box, scale)
    return shownHandles(box, scale).flatMap((handle) => {
      const at = handlePoint(box, handle)
      const [left, right] = reachOf(handle, sides, 'x')
      const [up, down] = reachOf(handle, sides, 'y')
      const corner = (x: number, y: number): Vec2 => ({
        x: at!.x + (x * axes.x.x + y * axes.y.x) / scale,
        y: at!.y + (x * axes.x.y + y * axes.y.y) / scale,
      })
      return at ? [[corner(-left, -up), corner(right, -up), corner(right, down), corner(-left, down)]] : []
    })
  })
  return linesPath(areas, true)
}

function isInZone(away: Vec2, handle: BoxHandle): boolean {
  return (['x', 'y'] as const).every((axis) => {
    const out = away[axis] * handle[axis]
    return handle[axis] !== 0 && out >= 0 && out <= ZONE_SIZE
  })
}

/** The handle or corner under a point of the composition. Later boxes lie over earlier ones. */
export function findGrabbedPart(
  boxes: readonly LayerBox[],
  point: Vec2,
  scale: number,
  canRotate = true,
): GrabbedPart | null {
  for (const box of boxes.toReversed()) {
    if (isOutOfSight(box)) continue
    const axes = boxAxes(box)
    const sides = sideLengths(box, scale)
    const shown = shownHandles(box, scale)
    const aways = BOX_HANDLES.flatMap((handle) => {
      const at = handlePoint(box, handle)
      return at ? [{ handle, away: distanceFrom(at, axes, point, scale) }] : []
    })
    const onHandle = aways.find(({ handle, away }) => shown.includes(handle) && isOnHandle(away, handle, sides))
    const found = onHandle ?? aways.find(({ handle, away }) => canRotate && isInZone(away, handle))
    if (!found) continue
    const { handle } = found
    return { part: onHandle ? 'scale' : 'rotate', box, handle, angle: handleAngle(axes, handle) }
  }
  return null
}

/** The box whose anchor point is under a point of the composition. */
export function findGrabbedAnchor(boxes: readonly LayerBox[], { x, y }: Vec2, scale: number): LayerBox | null {
  const isNear = ({ anchorComp }: LayerBox) => Math.hypot(anchorComp.x - x, anchorComp.y - y) * scale <= ANCHOR_REACH
  return boxes.findLast((box) => !isOutOfSight(box) && isNear(box)) ?? null
}
