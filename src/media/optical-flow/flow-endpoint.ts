/*
 * Turns a source frame into packed colour bytes at the size of analysis, and such bytes back into
 * a canvas at the source's size. The endpoint carries both sizes, so a result can be scaled back
 * without the frame. Footage that is HDR or has transparency gets its own error class, apart from
 * plain errors such as sizes over the limits.
 */
import type { DrawableSource } from '../../render/compositor/engine/video-source-types.ts'
import { drawableSize, releaseCanvas } from '../frames/drawable.ts'

/** One source frame at the size in which it is analysed. */
export interface FlowEndpoint {
  /** Packed red, green and blue. */
  rgb: Uint8Array
  width: number
  height: number
  sourceWidth: number
  sourceHeight: number
}

/** Thrown for footage of a kind that can't be interpolated, whichever of its frames is asked for. */
export class UnsupportedFootage extends Error {}

const HDR_TRANSFERS = ['smpte2084', 'arib-std-b67', 'pq', 'hlg']
const MAX_SOURCE_PIXELS = 67_108_864
const MAX_PIXELS = 16_777_216
const MAX_SIDE = 8192

export function createFlowEndpoint(frame: DrawableSource, resolution: number): FlowEndpoint {
  // Drawables without a colour space count as not HDR.
  const transfer = 'colorSpace' in frame ? String(frame.colorSpace.transfer) : ''
  if (HDR_TRANSFERS.includes(transfer)) throw new UnsupportedFootage('HDR footage is not supported by Optical Flow')
  const { width: sourceWidth, height: sourceHeight } = drawableSize(frame)
  const pixels = sourceWidth * sourceHeight
  // Written as a negation so that NaN is refused too.
  if (!(pixels > 0 && pixels <= MAX_SOURCE_PIXELS)) throw new Error('Source dimensions exceed Optical Flow limits')
  // A 1920 × 1080 frame at a resolution of 0.5 is analysed at 960 × 540. A tiny side stays at 1
  // instead of rounding to 0.
  const width = Math.max(1, Math.round(sourceWidth * resolution))
  const height = Math.max(1, Math.round(sourceHeight * resolution))
  // Both limits count: 8192 × 2048 just passes with 16,777,216 pixels, while 8192 × 2049 has a
  // permitted side but too many pixels.
  if (Math.max(width, height) > MAX_SIDE || width * height > MAX_PIXELS) {
    throw new Error('Processing dimensions exceed Optical Flow limits')
  }
  return { rgb: readOpaquePixels(frame, width, height), width, height, sourceWidth, sourceHeight }
}

function readOpaquePixels(frame: DrawableSource, width: number, height: number): Uint8Array {
  const canvas = new OffscreenCanvas(width, height)
  try {
    const context = canvas.getContext('2d', { willReadFrequently: true })
    if (!context) throw new Error('Optical Flow pixel conversion unavailable')
    context.drawImage(frame, 0, 0, width, height)
    const { data } = context.getImageData(0, 0, width, height)
    const rgb = new Uint8Array(width * height * 3)
    for (let from = 0, to = 0; from < data.length; from += 4, to += 3) {
      // A single pixel that isn't fully opaque refuses the frame, as the packed form has no place
      // for alpha.
      if (data[from + 3] !== 255) throw new UnsupportedFootage('Transparent footage is not supported by Optical Flow')
      rgb[to] = data[from]!
      rgb[to + 1] = data[from + 1]!
      rgb[to + 2] = data[from + 2]!
    }
    return rgb
  } finally {
    // Runs after a refusal too, so the canvas is released on all ways out.
    releaseCanvas(canvas)
  }
}

/** A canvas at the source's size. */
export function drawFlowResult(rgb: Uint8Array, { width, height, sourceWidth, sourceHeight }: FlowEndpoint) {
  const image = new ImageData(width, height)
  for (let from = 0, to = 0; from < rgb.length; from += 3, to += 4) {
    image.data[to] = rgb[from]!
    image.data[to + 1] = rgb[from + 1]!
    image.data[to + 2] = rgb[from + 2]!
    // New image data is fully transparent, so without this the picture would be invisible.
    image.data[to + 3] = 255
  }
  const canvas = new OffscreenCanvas(width, height)
  const context = canvas.getContext('2d')
  if (!context) throw new Error('Optical Flow pixel conversion unavailable')
  context.putImageData(image, 0, 0)
  if (width === sourceWidth && height === sourceHeight) return canvas
  // putImageData can't scale, so the pixels go to a canvas of their own size first and are drawn
  // from there. That one is released here; the returned one is the caller's.
  const scaled = new OffscreenCanvas(sourceWidth, sourceHeight)
  scaled.getContext('2d')?.drawImage(canvas, 0, 0, sourceWidth, sourceHeight)
  releaseCanvas(canvas)
  return scaled
}
