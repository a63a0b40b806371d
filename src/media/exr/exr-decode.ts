import { parseExrHeader } from './exr-header.ts'
import type { ExrImage } from './exr-types.ts'

/** The decoder's name for 32-bit floats. */
const FLOAT_OUTPUT = 1015

export async function decodeExr(bytes: Uint8Array<ArrayBuffer>): Promise<ExrImage> {
  const header = parseExrHeader(bytes)
  const { default: parseExr } = await import('parse-exr')
  const buffer = bytes.byteLength === bytes.buffer.byteLength ? bytes.buffer : bytes.slice().buffer
  const { data } = parseExr(buffer, FLOAT_OUTPUT)
  if (!(data instanceof Float32Array) || data.length !== header.width * header.height * 4) {
    throw new Error('EXR decoder did not return floating-point RGBA data.')
  }
  const pixels = data as Float32Array<ArrayBuffer>
  flipRows(pixels, header.width * 4, header.height)
  if (!pixels.every(Number.isFinite)) throw new Error('EXR contains non-finite pixel values (NaN or infinity).')
  return { ...header, data: pixels }
}

/** The decoder delivers the bottom row first. */
function flipRows(data: Float32Array, rowLength: number, height: number) {
  for (let top = 0, bottom = height - 1; top < bottom; top++, bottom--) {
    const row = data.slice(top * rowLength, (top + 1) * rowLength)
    data.copyWithin(top * rowLength, bottom * rowLength, (bottom + 1) * rowLength)
    data.set(row, bottom * rowLength)
  }
}
