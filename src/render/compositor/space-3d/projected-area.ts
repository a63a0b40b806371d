import { averageAffineScale } from '../../../document/geometry/affine-2d.ts'
import { type Bounds, boundsOfPoints, cornersOf } from '../../../document/geometry/bounds.ts'
import { clipPolygon } from '../../../document/geometry/clip-polygon.ts'
import type { Affine2D, Mat3 } from '../../../document/records/geometry-types.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import type { WeightRange } from './lens-blur.ts'

export interface ProjectedArea {
  bounds: Bounds
  /** Of the homography's divisors there. */
  weights: WeightRange
}

interface Weighted extends Vec2 {
  w: number
}

/**
 * Where a rectangle lies beyond a homography, without what lies outside of the given weights. Null when nothing is
 * left.
 */
export function projectedArea(homography: Mat3, area: Bounds, { min, max }: WeightRange): ProjectedArea | null {
  const [m0, m1, m2, m3, m4, m5, m6, m7, m8] = homography
  let polygon = cornersOf(area).map(({ x, y }): Weighted => ({
    x: m0 * x + m3 * y + m6,
    y: m1 * x + m4 * y + m7,
    w: m2 * x + m5 * y + m8,
  }))
  const largest = Math.max(...polygon.map(({ w }) => w))
  if (!(largest > 0) || !Number.isFinite(largest)) return null
  // Beyond the horizon there is nothing, and just before it everything is infinitely far away.
  const lowest = Math.max(min, 1e-6 * largest)
  polygon = clipPolygon(polygon, ({ w }) => w - lowest)
  if (Number.isFinite(max)) polygon = clipPolygon(polygon, ({ w }) => max - w)
  if (polygon.length < 3) return null
  const bounds = boundsOfPoints(polygon.map(({ x, y, w }) => ({ x: x / w, y: y / w })))
  const weights = polygon.map(({ w }) => w)
  if (!Object.values(bounds).every(Number.isFinite)) return null
  return { bounds, weights: { min: Math.min(...weights), max: Math.max(...weights) } }
}

/** How much larger than by its affine the camera sees a layer where that is nearest. */
export function perspectiveScale(homography: Mat3, affine: Affine2D, points: readonly Vec2[], minDepth: number) {
  const flatScale = averageAffineScale(affine)
  if (!(flatScale > 1e-12)) return 1
  const [m0, m1, m2, m3, m4, m5, m6, m7, m8] = homography
  let largest = 0
  for (const { x, y } of points) {
    const w = m2 * x + m5 * y + m8
    if (!(w > minDepth)) continue
    const [sx, sy] = [(m0 * x + m3 * y + m6) / w, (m1 * x + m4 * y + m7) / w]
    const across = Math.hypot(m0 - sx * m2, m1 - sy * m2) / w
    const down = Math.hypot(m3 - sx * m5, m4 - sy * m5) / w
    largest = Math.max(largest, (across + down) / 2)
  }
  return largest > 0 ? largest / flatScale : 1
}
