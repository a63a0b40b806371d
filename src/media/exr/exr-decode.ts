import { parseExrHeader } from './exr-header.ts'
import type { ExrImage } from './exr-types.ts'

/** The brightest that files of 16 bits hold. */
const BRIGHTEST = 65504

/**
 * Renderers leave infinite light in single pixels, where it was too bright for 16 bits, and behind the last object of a
 * depth pass. What is no number at all counts as dark. Either would spread over the picture with each blur.
 */
function finiteLight(value: number): number {
  return Number.isNaN(value) ? 0 : Math.sign(value) * BRIGHTEST
}

export async function decodeExr(bytes: Uint8Array<ArrayBuffer>): Promise<ExrImage> {
  const header = parseExrHeader(bytes)
  const { readExrPixels } = await import('./exr-pixels.ts')
  const data = readExrPixels(bytes, header)
  for (let at = 0; at < data.length; at++) if (!Number.isFinite(data[at])) data[at] = finiteLight(data[at]!)
  const { width, height, bitDepth, primaries } = header
  return { width, height, bitDepth, primaries, data }
}
