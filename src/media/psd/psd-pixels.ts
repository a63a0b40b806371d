import type { PixelArray, PixelData } from 'ag-psd'
import type { PsdBitmap } from './psd-types.ts'

/** 8-bit RGBA with straight alpha, and its place in the document. */
export interface PlacedPixels extends Omit<PsdBitmap, 'blob'> {
  data: Uint8ClampedArray<ArrayBuffer>
}

/** 8-bit data are not copied. */
export function toEightBitRgba(values: PixelArray, isMask = false): Uint8ClampedArray<ArrayBuffer> {
  if (values.BYTES_PER_ELEMENT === 1) {
    return new Uint8ClampedArray(values.buffer as ArrayBuffer, values.byteOffset, values.length)
  }
  const bytes = new Uint8ClampedArray(values.length)
  const isFloat = values instanceof Float32Array
  for (let index = 0; index < values.length; index++) {
    const value = values[index]!
    if (!isFloat) bytes[index] = Math.round(value / 257)
    // The colours of 32-bit documents are amounts of light, not shades.
    else bytes[index] = Math.round(255 * (isMask || index % 4 === 3 ? value : Math.max(0, value) ** (1 / 2.2)))
  }
  return bytes
}

export function placePixels({ data, width, height }: PixelData, left = 0, top = 0): PlacedPixels {
  return { data: toEightBitRgba(data), width, height, left, top }
}

/** Lends a canvas, whose memory is given back at once afterwards. */
export async function withCanvas<Result>(
  { width, height }: { width: number; height: number },
  draw: (context: OffscreenCanvasRenderingContext2D) => Result | Promise<Result>,
): Promise<Result> {
  const canvas = new OffscreenCanvas(width, height)
  try {
    const context = canvas.getContext('2d', { willReadFrequently: true })
    if (!context) throw new Error('PSD import requires a 2D canvas.')
    return await draw(context)
  } finally {
    canvas.width = canvas.height = 1
  }
}

export function encodePngBitmap({ data, ...place }: PlacedPixels): Promise<PsdBitmap> {
  return withCanvas(place, async (context) => {
    context.putImageData(new ImageData(data, place.width, place.height), 0, 0)
    return { ...place, blob: await context.canvas.convertToBlob() }
  })
}
