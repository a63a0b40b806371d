/*
 * Turns the packed pixels of an uncompressed frame into 8-bit RGBA. `readerOf` picks one reader
 * for the format and depth, and `readUncompressedFrame` calls it for each pixel, after working out
 * how far apart the rows lie.
 */
import type { PackedPicture, UncompressedFormat } from './sample-mimes.ts'

type PixelReader = (view: DataView, at: number, pixels: Uint8ClampedArray, to: number) => void

/** v ÷ 257, rounded. */
function narrow16To8(value: number): number {
  // Shifts take the place of a division: 65535 becomes 65663, less 256 is 65407, and that shifted
  // by 8 is 255.
  const w = value + 128
  return (w - (w >> 8)) >> 8
}

/**
 * Repeating the top bits at the bottom reaches the full range: 31 becomes 255, where a mere shift
 * would stop at 248.
 */
const expand5To8 = (value: number) => (value << 3) | (value >> 2)

const copyBytes =
  (red: number, green: number, blue: number, alpha: number): PixelReader =>
  (view, at, pixels, to) => {
    pixels[to] = view.getUint8(at + red)
    pixels[to + 1] = view.getUint8(at + green)
    pixels[to + 2] = view.getUint8(at + blue)
    pixels[to + 3] = alpha < 0 ? 255 : view.getUint8(at + alpha)
  }

function read16BitPixel(view: DataView, at: number, pixels: Uint8ClampedArray, to: number) {
  // Read big-endian, DataView's default; the top bit is ignored.
  const word = view.getUint16(at)
  pixels[to] = expand5To8((word >> 10) & 31)
  pixels[to + 1] = expand5To8((word >> 5) & 31)
  pixels[to + 2] = expand5To8(word & 31)
  pixels[to + 3] = 255
}

function read64BitPixel(view: DataView, at: number, pixels: Uint8ClampedArray, to: number) {
  // Alpha comes first in the file but last in ImageData.
  for (const [channel, place] of [2, 4, 6, 0].entries()) {
    pixels[to + channel] = narrow16To8(view.getUint16(at + place))
  }
}

const RAW_READERS = new Map<number, PixelReader>([
  [16, read16BitPixel],
  [24, copyBytes(0, 1, 2, -1)],
  [32, copyBytes(1, 2, 3, 0)],
])

function readerOf(format: UncompressedFormat, depth: number): PixelReader {
  if (format === 'b64a') return read64BitPixel
  return format === 'bgra' ? copyBytes(2, 1, 0, 3) : RAW_READERS.get(depth)!
}

/** An uncompressed frame of a QuickTime file; its rows may be padded. */
export function readUncompressedFrame(
  bytes: ArrayBuffer,
  { format, width, height, depth }: PackedPicture & { format: UncompressedFormat },
): ImageData {
  const bytesPerPixel = depth / 8
  const rowBytes = width * bytesPerPixel
  const perRow = bytes.byteLength / height
  // Ten pixels of 24 bits need 30 bytes; 128 bytes in 4 rows give a stride of 32, while 121 don't
  // divide evenly and fall back to 30.
  const stride = Number.isInteger(perRow) && perRow >= rowBytes ? perRow : rowBytes
  if (bytes.byteLength < stride * (height - 1) + rowBytes) throw new Error('Incomplete uncompressed frame')
  const view = new DataView(bytes)
  const image = new ImageData(width, height)
  const read = readerOf(format, depth)
  for (let y = 0, to = 0; y < height; y++) {
    for (let x = 0; x < width; x++, to += 4) read(view, y * stride + x * bytesPerPixel, image.data, to)
  }
  return image
}
