import type { Rect, Vec2 } from '../../document/records/value-types.ts'

// Rectangles of whole pixels. Null is the empty one.

export function pixelCount(rect: Rect | null): number {
  return rect ? rect.w * rect.h : 0
}

export function largerPixels(a: Rect | null, b: Rect | null): Rect | null {
  return pixelCount(b) > pixelCount(a) ? b : a
}

export function allPixels({ width, height }: { width: number; height: number }): Rect {
  return { x: 0, y: 0, w: width, h: height }
}

export function unitePixels(a: Rect | null, b: Rect | null): Rect | null {
  if (!a) return b
  if (!b) return a
  const x = Math.min(a.x, b.x)
  const y = Math.min(a.y, b.y)
  return { x, y, w: Math.max(a.x + a.w, b.x + b.w) - x, h: Math.max(a.y + a.h, b.y + b.h) - y }
}

export function intersectPixels(a: Rect | null, b: Rect | null): Rect | null {
  if (!a || !b) return null
  const x = Math.max(a.x, b.x)
  const y = Math.max(a.y, b.y)
  const w = Math.min(a.x + a.w, b.x + b.w) - x
  const h = Math.min(a.y + a.h, b.y + b.h) - y
  return w > 0 && h > 0 ? { x, y, w, h } : null
}

export function movedPixels<Pixels extends Rect | null>(rect: Pixels, { x, y }: Vec2): Pixels {
  return rect && { ...rect, x: rect.x + x, y: rect.y + y }
}

/** What is left of a rectangle without another, in up to four pieces. */
export function subtractPixels(rect: Rect | null, removed: Rect | null): Rect[] {
  if (!rect) return []
  const hole = intersectPixels(rect, removed)
  if (!hole) return [rect]
  const right = hole.x + hole.w
  const bottom = hole.y + hole.h
  return [
    { x: rect.x, y: rect.y, w: rect.w, h: hole.y - rect.y },
    { x: rect.x, y: bottom, w: rect.w, h: rect.y + rect.h - bottom },
    { x: rect.x, y: hole.y, w: hole.x - rect.x, h: hole.h },
    { x: right, y: hole.y, w: rect.x + rect.w - right, h: hole.h },
  ].filter(({ w, h }) => w > 0 && h > 0)
}

export function containsPixels(outer: Rect | null, inner: Rect | null): boolean {
  if (!inner) return true
  if (!outer) return false
  return (
    inner.x >= outer.x &&
    inner.y >= outer.y &&
    inner.x + inner.w <= outer.x + outer.w &&
    inner.y + inner.h <= outer.y + outer.h
  )
}

/** The whole pixels that a rectangle of any numbers touches, grown by a margin and cut to width × height. */
export function touchedPixels(rect: Rect, width: number, height: number, margin = 0): Rect | null {
  // Not a number and infinite edges count as "as far as there is".
  const edge = (value: number, otherwise: number, size: number) =>
    Number.isNaN(value) ? otherwise : Math.min(size, Math.max(0, value))
  const left = edge(Math.floor(rect.x - margin), 0, width)
  const top = edge(Math.floor(rect.y - margin), 0, height)
  const right = edge(Math.ceil(rect.x + rect.w + margin), width, width)
  const bottom = edge(Math.ceil(rect.y + rect.h + margin), height, height)
  return right > left && bottom > top ? { x: left, y: top, w: right - left, h: bottom - top } : null
}
