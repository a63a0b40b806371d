// The compressions that work on bytes: RLE, ZIP and PXR24.
import { unzlibSync } from 'fflate'
import { blockBytes, DAMAGED, interleavedPlanes, type Decompress } from './exr-block.ts'

/** Never makes more than `size` bytes, whatever the data say. */
export function inflate(packed: Uint8Array, size: number): Uint8Array {
  const bytes = unzlibSync(packed, { out: new Uint8Array(size) })
  if (bytes.length !== size) throw new Error(DAMAGED)
  return bytes
}

export function expandRuns(packed: Uint8Array, size: number): Uint8Array {
  const bytes = new Uint8Array(size)
  let to = 0
  for (let at = 0; at < packed.length;) {
    const count = (packed[at++]! << 24) >> 24
    const length = count < 0 ? -count : count + 1
    if (count < 0) bytes.set(packed.subarray(at, (at += length)), to)
    else bytes.fill(packed[at++]!, to, to + length)
    to += length
  }
  if (to !== size) throw new Error(DAMAGED)
  return bytes
}

/** Bytes are stored as differences, the even ones before the odd ones. */
export function undoPrediction(differences: Uint8Array): Uint8Array {
  const bytes = new Uint8Array(differences.length)
  let value = 128
  let from = 0
  for (let first = 0; first < 2; first++) {
    for (let to = first; to < bytes.length; to += 2) bytes[to] = value = (value + differences[from++]! - 128) & 255
  }
  return bytes
}

export const decompressRle: Decompress = (packed, block) =>
  interleavedPlanes(undoPrediction(expandRuns(packed, blockBytes(block))), block)

export const decompressZip: Decompress = (packed, block) =>
  interleavedPlanes(undoPrediction(inflate(packed, blockBytes(block))), block)

/** Each row of a channel holds differences, their highest bytes first; floats lack their lowest byte. */
export const decompressPxr24: Decompress = (packed, block) => {
  const { width, height, channels } = block
  const kept = channels.map(({ type, bytes }) => (type === 'float' ? 3 : bytes))
  const source = inflate(packed, width * height * kept.reduce((sum, bytes) => sum + bytes))
  const planes = interleavedPlanes(new Uint8Array(blockBytes(block)), block)
  for (let y = 0, row = 0; y < height; y++) {
    for (const [index, { samples, stride, isHalf }] of planes.entries()) {
      for (let x = 0, value = 0; x < width && channels[index]!.place >= 0; x++) {
        const high = (source[row + x]! << 8) | source[row + width + x]!
        value = (value + (isHalf ? high : (high << 16) | (source[row + 2 * width + x]! << 8))) | 0
        if (isHalf) samples.setUint16(y * stride + 2 * x, value, true)
        else samples.setInt32(y * stride + 4 * x, value, true)
      }
      row += width * kept[index]!
    }
  }
  return planes
}
