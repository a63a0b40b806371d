/*
 * Shrinks float pictures to 8 bits for display, taking the nearest stored pixel for each one
 * drawn. The thumbnail picks its canvas size first, and the drawing fills whatever size it finds.
 */
import type { ExrImage } from './exr-types.ts'

const THUMBNAIL_SIDE = 224

/** Draws an 8-bit picture over the whole canvas. */
export function drawExrPreview(
  context: OffscreenCanvasRenderingContext2D | CanvasRenderingContext2D,
  { width, height, data }: ExrImage,
): void {
  const { width: w, height: h } = context.canvas
  const preview = context.createImageData(w, h)
  for (let y = 0, to = 0; y < h; y++) {
    const row = Math.floor((y * height) / h) * width
    for (let x = 0; x < w; x++, to += 4) {
      const from = (row + Math.floor((x * width) / w)) * 4
      const alpha = Math.min(1, Math.max(0, data[from + 3]!))
      for (let channel = 0; channel < 3; channel++) {
        // Colours are divided by alpha because ImageData wants them unmultiplied: 0.25 at alpha
        // 0.5 becomes 0.5, then 186 after the gamma curve.
        const value = alpha > 0 ? data[from + channel]! / alpha : 0
        preview.data[to + channel] = 255 * Math.max(0, value) ** (1 / 2.2)
      }
      preview.data[to + 3] = 255 * alpha
    }
  }
  context.putImageData(preview, 0, 0)
}

/** A small picture as a data address. */
export function exrThumbnail(image: ExrImage): string {
  // Small pictures aren't enlarged; 4480 × 1120 becomes 224 × 56.
  const scale = Math.min(1, THUMBNAIL_SIDE / Math.max(image.width, image.height))
  const canvas = document.createElement('canvas')
  canvas.width = Math.max(1, Math.round(image.width * scale))
  canvas.height = Math.max(1, Math.round(image.height * scale))
  const context = canvas.getContext('2d')
  if (!context) return ''
  drawExrPreview(context, image)
  return canvas.toDataURL('image/png')
}
