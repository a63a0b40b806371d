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

interface RasterSize {
  width: number
  height: number
}

/** Makes the canvas ready for content of a size in layer pixels. Answers its size in its own pixels. */
export function prepareRaster(
  context: Canvas2D,
  width: number,
  height: number,
  scale: number,
  reset = resetCanvas,
): RasterSize {
  const pixels = (length: number) => Math.max(2, Math.min(MAX_RASTER_SIZE, Math.round(length * scale)))
  const size = { width: pixels(width), height: pixels(height) }
  reset(context, size.width, size.height)
  context.setTransform(size.width / width, 0, 0, size.height / height, 0, 0)
  return size
}

/** A canvas of so many pixels is cleared in no time. */
const SMALL_CANVAS = 2 ** 18

/**
 * Empties the canvas, which has at least that size then. Without a GPU, a worker waits for the page's thread with every
 * new size, so contents of many sizes share one with room for all.
 */
export function resetRoomyCanvas(context: Canvas2D, width: number, height: number): void {
  const { canvas } = context
  const hasRoom = canvas.width >= width && canvas.height >= height
  if (hasRoom && canvas.width * canvas.height <= Math.max(SMALL_CANVAS, 4 * width * height)) return context.reset()
  const roomFor = (length: number) => 2 ** Math.ceil(Math.log2(length))
  Object.assign(canvas, { width: roomFor(width), height: roomFor(height) })
}
