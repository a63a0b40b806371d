import type { Affine2D } from '../records/geometry-types.ts'
import type { Rect, Vec2 } from '../records/value-types.ts'
import { applyAffine2D } from './affine-2d.ts'

/** A box in numbers of any kind, infinite ones included. */
export interface Bounds {
  minX: number
  minY: number
  maxX: number
  maxY: number
}

/** For what may be anywhere. It can be united, intersected, grown and moved as any other box, but not mapped. */
export const EVERYWHERE: Readonly<Bounds> = { minX: -Infinity, minY: -Infinity, maxX: Infinity, maxY: Infinity }

export function isFiniteBounds({ minX, minY, maxX, maxY }: Bounds): boolean {
  return Number.isFinite(maxX - minX + maxY - minY)
}

export function boundsAround({ x, y }: Vec2, width: number, height: number): Bounds {
  return { minX: x - width / 2, minY: y - height / 2, maxX: x + width / 2, maxY: y + height / 2 }
}

export function boundsOfRect({ x, y, w, h }: Rect): Bounds {
  return { minX: x, minY: y, maxX: x + w, maxY: y + h }
}

export function rectOfBounds({ minX, minY, maxX, maxY }: Bounds): Rect {
  return { x: minX, y: minY, w: maxX - minX, h: maxY - minY }
}

export function sizeOfBounds({ minX, minY, maxX, maxY }: Bounds): Vec2 {
  return { x: maxX - minX, y: maxY - minY }
}

export function centerOfBounds({ minX, minY, maxX, maxY }: Bounds): Vec2 {
  return { x: (minX + maxX) / 2, y: (minY + maxY) / 2 }
}

export function boundsOfPoints(points: readonly Vec2[]): Bounds {
  const bounds = { minX: Infinity, minY: Infinity, maxX: -Infinity, maxY: -Infinity }
  for (const { x, y } of points) {
    bounds.minX = Math.min(bounds.minX, x)
    bounds.minY = Math.min(bounds.minY, y)
    bounds.maxX = Math.max(bounds.maxX, x)
    bounds.maxY = Math.max(bounds.maxY, y)
  }
  return bounds
}

export function cornersOf({ minX, minY, maxX, maxY }: Bounds): Vec2[] {
  return [
    { x: minX, y: minY },
    { x: maxX, y: minY },
    { x: maxX, y: maxY },
    { x: minX, y: maxY },
  ]
}

/** The box round the mapped corners. */
export function mapBounds(matrix: Affine2D, bounds: Bounds): Bounds {
  return boundsOfPoints(cornersOf(bounds).map((corner) => applyAffine2D(matrix, corner)))
}

export function uniteBounds(a: Bounds, b: Bounds): Bounds {
  return {
    minX: Math.min(a.minX, b.minX),
    minY: Math.min(a.minY, b.minY),
    maxX: Math.max(a.maxX, b.maxX),
    maxY: Math.max(a.maxY, b.maxY),
  }
}

/** Null when they have no area in common. */
export function intersectBounds(a: Bounds, b: Bounds): Bounds | null {
  const common = {
    minX: Math.max(a.minX, b.minX),
    minY: Math.max(a.minY, b.minY),
    maxX: Math.min(a.maxX, b.maxX),
    maxY: Math.min(a.maxY, b.maxY),
  }
  return common.maxX > common.minX && common.maxY > common.minY ? common : null
}

/** Wider by x on the left and on the right, higher by y above and below. */
export function growBounds({ minX, minY, maxX, maxY }: Bounds, x: number, y: number): Bounds {
  return { minX: minX - x, minY: minY - y, maxX: maxX + x, maxY: maxY + y }
}

export function moveBounds({ minX, minY, maxX, maxY }: Bounds, x: number, y: number): Bounds {
  return { minX: minX + x, minY: minY + y, maxX: maxX + x, maxY: maxY + y }
}

/** From the upper left one clockwise. */
export function rectCorners({ x, y }: Vec2, size: Vec2): [Vec2, Vec2, Vec2, Vec2] {
  const [left, right, top, bottom] = [x - size.x / 2, x + size.x / 2, y - size.y / 2, y + size.y / 2]
  return [
    { x: left, y: top },
    { x: right, y: top },
    { x: right, y: bottom },
    { x: left, y: bottom },
  ]
}
