/*
 * Guards the import against files that are unsupported or would take too much memory. The checks
 * go from cheap to thorough: the file's size, then the fixed fields of its header, then the bounds
 * of every layer once the structure is parsed. Each throws an error with a sentence for the user,
 * and the sizes of canvas and layers go through one shared check.
 */
import type { Layer } from 'ag-psd'

const PSD_MAX_FILE_BYTES = 512 * 1024 * 1024
export const PSD_HEADER_BYTES = 26
const SIGNATURE = 0x38425053
const GRAYSCALE = 1
const RGB = 3
const MAX_SIDE = 16_384
/**
 * Stricter than the two sides together: 16384 by 4096 just fits, 16384 by 16384 does not.
 */
const MAX_BITMAP_PIXELS = 64 * 1024 * 1024
const MAX_TOTAL_PIXELS = 256 * 1024 * 1024
const MAX_GROUP_DEPTH = 64
const MAX_LAYERS = 2000

/** The file itself is at fault, so that importing it in another mode would not help. */
export class PsdFormatError extends Error {}

export function checkPsdFileSize(byteCount: number): void {
  if (byteCount > PSD_MAX_FILE_BYTES) throw new PsdFormatError('PSD import supports files up to 512 MB.')
}

/** Answers the number of pixels. */
function checkPsdBitmapSize(width: number, height: number, what: string, leastSide: number): number {
  // Fractions, NaN and negative sides fail here, the last of these when a layer's right edge lies
  // left of its left edge.
  const isSide = (side: number) => Number.isInteger(side) && side >= leastSide && side <= MAX_SIDE
  if (isSide(width) && isSide(height) && width * height <= MAX_BITMAP_PIXELS) return width * height
  throw new PsdFormatError(
    `${what} is too large or has invalid dimensions. PSD import supports up to 16384 px per side and 64 megapixels per bitmap.`,
  )
}

export function checkPsdHeader(bytes: ArrayBuffer): { isGrayscale: boolean } {
  checkPsdFileSize(bytes.byteLength)
  const header = new DataView(bytes)
  // The length is tested first, because reading from a shorter buffer would throw a RangeError
  // instead of this sentence.
  if (bytes.byteLength < PSD_HEADER_BYTES || header.getUint32(0) !== SIGNATURE) {
    throw new PsdFormatError('This is not a valid Photoshop PSD file.')
  }
  if (header.getUint16(4) !== 1) {
    throw new PsdFormatError('PSB large documents are not supported. Save a standard .psd file in Photoshop first.')
  }
  // The header stores the height before the width.
  checkPsdBitmapSize(header.getUint32(18), header.getUint32(14), 'The Photoshop canvas', 1)
  if (![8, 16, 32].includes(header.getUint16(22))) {
    throw new PsdFormatError('Save the PSD as an 8-, 16-, or 32-bit RGB or grayscale document first.')
  }
  const colorMode = header.getUint16(24)
  if (colorMode !== GRAYSCALE && colorMode !== RGB) {
    throw new PsdFormatError(
      'This PSD color mode is not supported. Convert it to RGB in Photoshop and save it again (CMYK, Lab, and indexed modes are not supported).',
    )
  }
  return { isGrayscale: colorMode === GRAYSCALE }
}

/** Checks all layers before any of their pixels are decoded. Answers how many there are. */
export function checkPsdLayerBudget(layers: readonly Layer[], canvasPixels: number): number {
  let count = 0
  // Starts with the canvas, so that the composite counts towards the total too.
  let pixels = canvasPixels
  function walk(list: readonly Layer[], depth: number) {
    if (depth > MAX_GROUP_DEPTH) throw new PsdFormatError('The PSD contains too many nested groups (maximum 64).')
    for (const layer of list) {
      if (++count > MAX_LAYERS) throw new PsdFormatError('The PSD contains too many layers (maximum 2,000).')
      // Masks count like pixels. A layer or mask without bounds comes to 0 by 0, which the least
      // side of 0 allows.
      for (const { left = 0, top = 0, right = 0, bottom = 0 } of [layer, layer.mask ?? {}, layer.realMask ?? {}]) {
        pixels += checkPsdBitmapSize(right - left, bottom - top, `Layer ${layer.name || count}`, 0)
      }
      if (pixels > MAX_TOTAL_PIXELS) {
        throw new PsdFormatError(
          'The PSD exceeds the import memory budget. Import smaller documents or fewer layers at a time.',
        )
      }
      // The top list has depth 0. The depth limit also bounds this recursion.
      if (layer.children) walk(layer.children, depth + 1)
    }
  }
  walk(layers, 0)
  return count
}
