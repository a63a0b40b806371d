import type { Canvas2D } from './canvas-paths.ts'
import { MIN_RASTER_SCALE } from './raster-scale.ts'

/** Pixels of a painted raster on one side. */
export const MAX_RASTER_SIZE = 4096

/** The processor draws letters faster than the GPU, smooths edges in more levels, and does both alike everywhere. */
export const SOFTWARE_CANVAS = { willReadFrequently: true }

export function context2D(canvas: OffscreenCanvas): Canvas2D {
  const context = canvas.getContext('2d', SOFTWARE_CANVAS)
  if (!context) throw new Error('There is no canvas to paint shapes on.')
  return context
}

/** Empties the canvas, whatever was set on it, and gives it a size in pixels. */
export function resetCanvas(context: Canvas2D, width: number, height: number): void {
  const { canvas } = context
  if (canvas.width === width && canvas.height === height) context.reset()
  else Object.assign(canvas, { width, height })
}

/** Lowered so far that content of this size fits a raster. */
export function fittingScale(wanted: number, width: number, height: number): number {
  return Math.max(MIN_RASTER_SCALE, Math.min(wanted, MAX_RASTER_SIZE / width, MAX_RASTER_SIZE / height))
}

/** Makes the canvas ready for content of a size in layer pixels. */
export function prepareRaster(context: Canvas2D, width: number, height: number, scale: number): void {
  const pixels = (length: number) => Math.max(2, Math.min(MAX_RASTER_SIZE, Math.round(length * scale)))
  resetCanvas(context, pixels(width), pixels(height))
  context.setTransform(context.canvas.width / width, 0, 0, context.canvas.height / height, 0, 0)
}
