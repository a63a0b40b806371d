import type { Affine2D } from '../../../document/geometry/geometry-types.ts'

const STEP = 1.2
export const MIN_RASTER_SCALE = 0.125
const MAX_RASTER_SCALE = 16

/** How much larger an affine draws, on average of both directions. */
export function averageAffineScale([a, b, c, d]: Affine2D): number {
  return (Math.hypot(a, b) + Math.hypot(c, d)) / 2
}

/** Rounded up in steps of 20 %, so that a layer that grows isn't painted again in every frame. */
export function snapRasterScale(scale: number): number {
  if (!(Number.isFinite(scale) && scale > 0)) return 1
  const wanted = Math.min(MAX_RASTER_SCALE, Math.max(MIN_RASTER_SCALE, scale))
  const steps = Math.ceil(Math.log(wanted) / Math.log(STEP) - 1e-9)
  return Math.min(MAX_RASTER_SCALE, Math.max(MIN_RASTER_SCALE, STEP ** steps))
}
