import type { Rect } from '../../document/records/value-types.ts'
import { parseExrHeader } from './exr-header.ts'
import type { ExrImage } from './exr-types.ts'

/** The decoder's name for 32-bit floats. */
const FLOAT_OUTPUT = 1015

export async function decodeExr(bytes: Uint8Array<ArrayBuffer>): Promise<ExrImage> {
  const { stored, ...header } = parseExrHeader(bytes)
  const { default: parseExr } = await import('parse-exr')
  const buffer = bytes.byteLength === bytes.buffer.byteLength ? bytes.buffer : bytes.slice().buffer
  const { data } = parseExr(buffer, FLOAT_OUTPUT)
  if (!(data instanceof Float32Array) || data.length !== stored.w * stored.h * 4) {
    throw new Error('EXR decoder did not return floating-point RGBA data.')
  }
  const pixels = data as Float32Array<ArrayBuffer>
  flipRows(pixels, stored.w * 4, stored.h)
  if (!pixels.every(Number.isFinite)) throw new Error('EXR contains non-finite pixel values (NaN or infinity).')
  return { ...header, data: placeInFrame(pixels, stored, header) }
}

/** Renderers store only the part of the frame that holds something, or more than the frame. */
function placeInFrame(
  pixels: Float32Array<ArrayBuffer>,
  { x, y, w, h }: Rect,
  { width, height }: Pick<ExrImage, 'width' | 'height'>,
): Float32Array<ArrayBuffer> {
  if (x === 0 && y === 0 && w === width && h === height) return pixels
  const frame = new Float32Array(width * height * 4)
  const [left, right] = [Math.max(0, x), Math.min(width, x + w)]
  if (left >= right) return frame
  for (let row = Math.max(0, y); row < Math.min(height, y + h); row++) {
    const start = (row - y) * w - x
    frame.set(pixels.subarray((start + left) * 4, (start + right) * 4), (row * width + left) * 4)
  }
  return frame
}

/** The decoder delivers the bottom row first. */
function flipRows(data: Float32Array, rowLength: number, height: number) {
  for (let top = 0, bottom = height - 1; top < bottom; top++, bottom--) {
    const row = data.slice(top * rowLength, (top + 1) * rowLength)
    data.copyWithin(top * rowLength, bottom * rowLength, (bottom + 1) * rowLength)
    data.set(row, bottom * rowLength)
  }
}
