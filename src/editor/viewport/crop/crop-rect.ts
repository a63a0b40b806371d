import type { Rect } from '../../../document/records/value-types.ts'

export interface Edges {
  left?: true
  top?: true
  right?: true
  bottom?: true
}

export const CROP_HANDLES: readonly { id: string; edges: Edges; cursor: string }[] = [
  { id: 'nw', edges: { left: true, top: true }, cursor: 'nwse-resize' },
  { id: 'n', edges: { top: true }, cursor: 'ns-resize' },
  { id: 'ne', edges: { top: true, right: true }, cursor: 'nesw-resize' },
  { id: 'e', edges: { right: true }, cursor: 'ew-resize' },
  { id: 'se', edges: { right: true, bottom: true }, cursor: 'nwse-resize' },
  { id: 's', edges: { bottom: true }, cursor: 'ns-resize' },
  { id: 'sw', edges: { left: true, bottom: true }, cursor: 'nesw-resize' },
  { id: 'w', edges: { left: true }, cursor: 'ew-resize' },
]

interface Frame {
  width: number
  height: number
}

/** A box inside the frame, one pixel large at least. */
interface Sides {
  left: number
  top: number
  right: number
  bottom: number
}

const between = (value: number, min: number, max: number) => Math.min(Math.max(min, value), max)

/** The whole box moves when no edge is held. */
export function dragCropBox(
  start: Rect,
  edges: Edges | null,
  { x: dx, y: dy }: { x: number; y: number },
  frame: Frame,
  keepsAspect: boolean,
): Rect {
  if (!edges) {
    const x = Math.round(between(start.x + dx, 0, frame.width - start.w))
    const y = Math.round(between(start.y + dy, 0, frame.height - start.h))
    return { ...start, x, y }
  }
  const free = dragSides(start, edges, dx, dy, frame)
  const { left, top, right, bottom } = keepsAspect ? withAspect(start, edges, free, frame) : free
  return { x: Math.round(left), y: Math.round(top), w: Math.round(right - left), h: Math.round(bottom - top) }
}

function dragSides({ x, y, w, h }: Rect, edges: Edges, dx: number, dy: number, { width, height }: Frame): Sides {
  return {
    left: edges.left ? between(x + dx, 0, x + w - 1) : x,
    top: edges.top ? between(y + dy, 0, y + h - 1) : y,
    right: edges.right ? between(x + w + dx, x + 1, width) : x + w,
    bottom: edges.bottom ? between(y + h + dy, y + 1, height) : y + h,
  }
}

function withAspect(start: Rect, edges: Edges, free: Sides, frame: Frame): Sides {
  const aspect = start.w / start.h
  const freeWidth = free.right - free.left
  const freeHeight = free.bottom - free.top
  const isSide = !edges.top && !edges.bottom
  const isCorner = !isSide && (edges.left || edges.right)
  // Held edges leave the opposite ones in place; a box grows evenly to both sides of an edge that isn't held.
  const roomX = edges.left
    ? start.x + start.w
    : edges.right
      ? frame.width - start.x
      : roomAround(start.x, start.w, frame.width)
  const roomY = edges.top
    ? start.y + start.h
    : edges.bottom
      ? frame.height - start.y
      : roomAround(start.y, start.h, frame.height)
  const wished = isCorner ? Math.max(freeWidth, freeHeight * aspect) : isSide ? freeWidth : freeHeight * aspect
  const w = Math.max(1, Math.min(wished, roomX, roomY * aspect))
  const h = Math.max(1, w / aspect)
  const [left, right] = placeSpan(start.x, start.w, w, edges.left, edges.right)
  const [top, bottom] = placeSpan(start.y, start.h, h, edges.top, edges.bottom)
  return { left, top, right, bottom }
}

const roomAround = (start: number, size: number, limit: number) => {
  const middle = start + size / 2
  return 2 * Math.min(middle, limit - middle)
}

function placeSpan(start: number, oldSize: number, size: number, isLow?: true, isHigh?: true): [number, number] {
  if (isLow) return [start + oldSize - size, start + oldSize]
  if (isHigh) return [start, start + size]
  const middle = start + oldSize / 2
  return [middle - size / 2, middle + size / 2]
}
