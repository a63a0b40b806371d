import type { StrokePosition } from '../records/layer-types.ts'
import type { Vec2 } from '../records/value-types.ts'
import { strokeBoundsWidth } from './stroke-geometry.ts'

interface MinMaxBox {
  min: Vec2
  max: Vec2
}

/** The exact box of a polygon, or of a star when there is an inner radius. */
export function polygonStarBounds(
  width: number,
  height: number,
  points: number,
  innerRatio?: number,
  phase = 0,
): MinMaxBox {
  const radius = Math.min(width, height) / 2
  const count = Math.max(3, Math.round(points))
  const step = (2 * Math.PI) / count
  const start = ((phase - 90) * Math.PI) / 180
  const min = { x: Infinity, y: Infinity }
  const max = { x: -Infinity, y: -Infinity }
  const include = (angle: number, distance: number) => {
    const x = Math.cos(angle) * distance
    const y = Math.sin(angle) * distance
    min.x = Math.min(min.x, x)
    min.y = Math.min(min.y, y)
    max.x = Math.max(max.x, x)
    max.y = Math.max(max.y, y)
  }
  for (let k = 0; k < count; k++) {
    include(start + k * step, radius)
    if (innerRatio !== undefined) {
      include(start + (k + 0.5) * step, radius * Math.min(0.95, Math.max(0.05, innerRatio)))
    }
  }
  return { min, max }
}

/** How far a stroke reaches beyond the shape, corners aside. */
export function strokeBoundsPadding(width: number | undefined, position: StrokePosition | undefined): number {
  return width !== undefined && width > 0.01 ? strokeBoundsWidth(width, position) / 2 : 0
}

export function paddedShapeBounds(
  width: number,
  height: number,
  points: number,
  innerRatio: number | undefined,
  phase: number | undefined,
  strokeWidth: number | undefined,
  strokePosition: StrokePosition | undefined,
): MinMaxBox {
  const { min, max } = polygonStarBounds(width, height, points, innerRatio, phase)
  const padding = strokeBoundsPadding(strokeWidth, strokePosition)
  return { min: { x: min.x - padding, y: min.y - padding }, max: { x: max.x + padding, y: max.y + padding } }
}
