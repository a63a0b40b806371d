const STEP = 1.2
export const MIN_RASTER_SCALE = 0.125
const MAX_RASTER_SCALE = 16

/** Rounded up in steps of 20 %, so that a layer that grows isn't painted again in every frame. */
export function snapRasterScale(scale: number): number {
  return snapUp(scale, 0)
}

/**
 * The same for letters, with steps that leave out 1: only what is seen in its own size is painted in that. Letters may
 * then keep to whole pixels, which would show as a jump when they are scaled.
 */
export function snapTextScale(scale: number): number {
  return Math.abs(scale - 1) < 1e-6 ? 1 : snapUp(scale, 0.5)
}

function snapUp(scale: number, offset: number): number {
  if (!(Number.isFinite(scale) && scale > 0)) return 1
  const wanted = Math.min(MAX_RASTER_SCALE, Math.max(MIN_RASTER_SCALE, scale))
  const steps = Math.ceil(Math.log(wanted) / Math.log(STEP) - offset - 1e-9) + offset
  return Math.min(MAX_RASTER_SCALE, Math.max(MIN_RASTER_SCALE, STEP ** steps))
}
