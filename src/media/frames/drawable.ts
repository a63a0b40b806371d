import type { DrawableSource } from '../../render/compositor/engine/video-source-types.ts'

/** The size in which a frame is meant to be seen. */
export function drawableSize(source: DrawableSource): { width: number; height: number } {
  if ('videoWidth' in source) return { width: source.videoWidth, height: source.videoHeight }
  if ('displayWidth' in source) return { width: source.displayWidth, height: source.displayHeight }
  return { width: source.width, height: source.height }
}

/** Gives back a canvas's memory at once. */
export function releaseCanvas(canvas: OffscreenCanvas): void {
  canvas.width = 0
  canvas.height = 0
}
