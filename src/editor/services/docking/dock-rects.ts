import type { DockRect } from '../../state/dock/dock-drag-store.ts'
import type { DockEdge } from '../../state/dock/dock-layout.ts'

/** The band along one side, a fraction of the rectangle deep and at most `maximum` pixels. */
export function dockEdgeRect(
  { left, top, width, height }: DockRect,
  side: DockEdge,
  fraction: number,
  maximum = Infinity,
): DockRect {
  if (side === 'left' || side === 'right') {
    const depth = Math.min(width * fraction, maximum)
    return { left: side === 'left' ? left : left + width - depth, top, width: depth, height }
  }
  const depth = Math.min(height * fraction, maximum)
  return { left, top: side === 'top' ? top : top + height - depth, width, height: depth }
}

export function insetRect({ left, top, width, height }: DockRect, distance: number): DockRect {
  return {
    left: left + distance,
    top: top + distance,
    width: Math.max(0, width - 2 * distance),
    height: Math.max(0, height - 2 * distance),
  }
}

const SIDES = ['left', 'right', 'top', 'bottom'] as const

/** The side with the smallest distance; of equals the first of left, right, top and bottom. */
export function nearestSide(distances: Readonly<Record<DockEdge, number>>): DockEdge {
  return SIDES.reduce((nearest, side) => (distances[side] < distances[nearest] ? side : nearest))
}

export function containsPoint({ left, top, width, height }: DockRect, x: number, y: number): boolean {
  return x >= left && x <= left + width && y >= top && y <= top + height
}
