import type { Rect, Vec2 } from '../../../document/records/value-types.ts'

/** What a drag from one corner to the opposite one spans. */
export function marqueeRect(start: Vec2, end: Vec2): Rect {
  const [x, y] = [Math.min(start.x, end.x), Math.min(start.y, end.y)]
  return { x, y, w: Math.abs(end.x - start.x), h: Math.abs(end.y - start.y) }
}

/** Its edges count. Null is a point behind the camera. */
export function isInMarquee(at: Vec2 | null, { x, y, w, h }: Rect): boolean {
  return at !== null && at.x >= x && at.x <= x + w && at.y >= y && at.y <= y + h
}
