import type { Rect } from '../../document/records/value-types.ts'
import { decompressB44 } from './compression/b44.ts'
import { decompressPxr24, decompressRle, decompressZip } from './compression/byte-codings.ts'
import { decompressDwa } from './compression/dwa.ts'
import {
  blockBytes,
  DAMAGED,
  HALF_VALUES,
  interleavedPlanes,
  UNUSUAL_DWA,
  viewOf,
  type Decompress,
  type Plane,
} from './compression/exr-block.ts'
import { decompressPiz } from './compression/piz.ts'
import type { ExrCompression, ExrHeader } from './exr-header.ts'

const MAX_CHUNK_BYTES = 512 * 1024 * 1024

const CODINGS: Record<ExrCompression, { lines: number; decompress: Decompress }> = {
  none: { lines: 1, decompress: interleavedPlanes },
  rle: { lines: 1, decompress: decompressRle },
  zips: { lines: 1, decompress: decompressZip },
  zip: { lines: 16, decompress: decompressZip },
  piz: { lines: 32, decompress: decompressPiz },
  pxr24: { lines: 16, decompress: decompressPxr24 },
  b44: { lines: 32, decompress: decompressB44 },
  b44a: { lines: 32, decompress: decompressB44 },
  dwaa: { lines: 32, decompress: decompressDwa },
  dwab: { lines: 256, decompress: decompressDwa },
}

/**
 * Red, green, blue and alpha of the frame, the top row first. Renderers store only the part of the frame that holds
 * something, or more than the frame; what isn't stored is transparent.
 */
export function readExrPixels(bytes: Uint8Array, header: ExrHeader): Float32Array<ArrayBuffer> {
  const { channels, compression } = header
  checkChunkSize(header)
  const pixels = new Float32Array(header.width * header.height * 4)
  const hasAlpha = channels.some(({ place }) => place === 3)
  try {
    for (const { packed, area } of chunksOf(bytes, header)) {
      const block = { width: area.w, height: area.h, channels }
      // What compression would not make smaller is stored as it is.
      const decompress = packed.length === blockBytes(block) ? interleavedPlanes : CODINGS[compression].decompress
      for (const [index, plane] of decompress(packed, block).entries()) {
        if (channels[index]!.place >= 0) copyPlane(plane!, area, pixels.subarray(channels[index]!.place), header)
      }
      if (!hasAlpha) copyPlane(opaquePlane(area.w), area, pixels.subarray(3), header)
    }
  } catch (cause) {
    throw cause instanceof Error && cause.message === UNUSUAL_DWA ? cause : new Error(DAMAGED, { cause })
  }
  return pixels
}

/** All channels of a chunk are unpacked at once, and a few bytes can claim gigabytes. */
function checkChunkSize(header: ExrHeader) {
  const { w, h } = chunkSizeOf(header)
  if (blockBytes({ width: w, height: h, channels: header.channels }) > MAX_CHUNK_BYTES) {
    throw new Error('This EXR has too many channels to be decoded. Export an RGB/RGBA EXR.')
  }
}

/** In pixels; those at the edges may be smaller. */
function chunkSizeOf({ stored, tile, compression }: ExrHeader) {
  const { w, h } = tile ?? { w: stored.w, h: CODINGS[compression].lines }
  return { w: Math.min(w, stored.w), h: Math.min(h, stored.h) }
}

const opaquePlane = (width: number): Plane => ({
  samples: viewOf(new Float32Array(width).fill(1)),
  stride: 0,
  isHalf: false,
})

/** Each with its place in the frame. The table lists them row by row, those of the full size before smaller copies. */
function* chunksOf(bytes: Uint8Array, header: ExrHeader) {
  const { stored, tile, tableAt } = header
  const view = viewOf(bytes)
  const size = chunkSizeOf(header)
  for (let top = 0, entry = tableAt; top < stored.h; top += size.h) {
    for (let left = 0; left < stored.w; left += size.w, entry += 8) {
      const chunk = Number(view.getBigUint64(entry, true))
      const start = chunk + (tile ? 20 : 8)
      const end = start + view.getUint32(start - 4, true)
      // A render that was stopped leaves zeros in the table.
      if (chunk <= tableAt || end > bytes.length) throw new Error(DAMAGED)
      const [w, h] = [Math.min(size.w, stored.w - left), Math.min(size.h, stored.h - top)]
      yield { packed: bytes.subarray(start, end), area: { x: stored.x + left, y: stored.y + top, w, h } }
    }
  }
}

function copyPlane(
  { samples, stride, isHalf }: Plane,
  area: Rect,
  channel: Float32Array,
  { width, height }: ExrHeader,
) {
  const [first, end] = [Math.max(0, -area.x), Math.min(area.w, width - area.x)]
  for (let y = Math.max(0, -area.y); y < Math.min(area.h, height - area.y); y++) {
    const row = y * stride
    for (let x = first, to = ((area.y + y) * width + area.x + first) * 4; x < end; x++, to += 4) {
      channel[to] = isHalf ? HALF_VALUES[samples.getUint16(row + 2 * x, true)]! : samples.getFloat32(row + 4 * x, true)
    }
  }
}
