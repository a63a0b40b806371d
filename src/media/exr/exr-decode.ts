import { parseExrHeader } from './exr-header.ts'
import type { ExrImage } from './exr-types.ts'

export async function decodeExr(bytes: Uint8Array<ArrayBuffer>): Promise<ExrImage> {
  const header = parseExrHeader(bytes)
  const { readExrPixels } = await import('./exr-pixels.ts')
  const data = readExrPixels(bytes, header)
  for (let at = 0; at < data.length; at++) {
    if (!Number.isFinite(data[at])) throw new Error('EXR contains non-finite pixel values (NaN or infinity).')
  }
  const { width, height, bitDepth, primaries } = header
  return { width, height, bitDepth, primaries, data }
}
