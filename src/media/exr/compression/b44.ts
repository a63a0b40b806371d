import { DAMAGED, viewOf, type Decompress } from './exr-block.ts'

/** A cell whose shift is this large is flat, and takes 3 bytes in place of 14. */
const FLAT_SHIFT = 13

/** Reads 4 × 4 half floats into a plane, and answers how many bytes they took. */
function unpackCell(packed: Uint8Array, at: number, words: Uint16Array, corner: number, rowLength: number): number {
  const shift = packed[at + 2]! >> 2
  const isFlat = shift >= FLAT_SHIFT
  words[corner] = (packed[at]! << 8) | packed[at + 1]!
  // Differences of six bits: down the first column, then from each column to the next.
  for (let index = 1; index < 16; index++) {
    const to = corner + (index & 3) * rowLength + (index >> 2)
    const bit = 16 + 6 * index
    const pair = isFlat ? 0 : (packed[at + (bit >> 3)]! << 8) | packed[at + (bit >> 3) + 1]!
    const difference = isFlat ? 0 : (((pair >> (10 - (bit & 7))) & 63) - 32) << shift
    words[to] = words[index < 4 ? to - rowLength : to - 1]! + difference
  }
  return isFlat ? 3 : 14
}

/** B44 and B44A. Channels of 32 bits are stored as they are. */
export const decompressB44: Decompress = (packed, { width, height, channels }) => {
  const [rowLength, rows] = [Math.ceil(width / 4) * 4, Math.ceil(height / 4) * 4]
  let at = 0
  const planes = channels.map(({ bytes }) => {
    if (bytes === 4) {
      const samples = viewOf(packed.subarray(at, (at += width * height * 4)))
      return { samples, stride: width * 4, isHalf: false }
    }
    const words = new Uint16Array(rowLength * rows)
    for (let y = 0; y < rows; y += 4) {
      for (let x = 0; x < rowLength; x += 4) at += unpackCell(packed, at, words, y * rowLength + x, rowLength)
    }
    // They are stored so that they sort as whole numbers.
    for (let to = 0; to < words.length; to++) words[to] = words[to]! & 0x8000 ? words[to]! & 0x7fff : ~words[to]!
    return { samples: viewOf(words), stride: rowLength * 2, isHalf: true }
  })
  if (at > packed.length) throw new Error(DAMAGED)
  return planes
}
