import { blockBytes, viewOf, type Decompress, type ExrBlock } from './exr-block.ts'
import { decodeHuffman } from './huffman.ts'

/** Turns a mean and a difference, at two places, back into the two words. */
type Split = (words: Uint16Array, a: number, b: number) => void

const splitSmall: Split = (words, a, b) => {
  const difference = (words[b]! << 16) >> 16
  const first = words[a]! + (difference & 1) + (difference >> 1)
  words[a] = first
  words[b] = first - difference
}

/** For words of more than 14 bits, whose differences go round. */
const splitLarge: Split = (words, a, b) => {
  const difference = words[b]!
  const second = words[a]! - (difference >> 1)
  words[a] = difference + second - 0x8000
  words[b] = second
}

/** `step` is the number of words from one pixel to the next. */
function undoWavelet(words: Uint16Array, { width, height }: ExrBlock, step: number, split: Split) {
  for (let span = (2 ** Math.floor(Math.log2(Math.min(width, height)))) >> 1; span >= 1; span >>= 1) {
    const right = span * step
    const below = span * step * width
    let y = 0
    for (; y + 2 * span <= height; y += 2 * span) {
      let at = y * width * step
      for (let x = 0; x + 2 * span <= width; x += 2 * span, at += 2 * right) {
        split(words, at, at + below)
        split(words, at + right, at + right + below)
        split(words, at, at + right)
        split(words, at + below, at + right + below)
      }
      if (width & span) split(words, at, at + below)
    }
    for (let x = 0; height & span && x + 2 * span <= width; x += 2 * span) {
      split(words, (y * width + x) * step, (y * width + x) * step + right)
    }
  }
}

/** The words that occur in a block are numbered; a bit for each word tells which they are. */
function readUsedWords(bitmap: Uint8Array, firstByte: number): number[] {
  const used = [0]
  for (let bit = firstByte === 0 ? 1 : 0; bit < bitmap.length * 8; bit++) {
    if ((bitmap[bit >> 3]! >> (bit & 7)) & 1) used.push(firstByte * 8 + bit)
  }
  return used
}

export const decompressPiz: Decompress = (packed, block) => {
  const header = viewOf(packed)
  const firstByte = header.getUint16(0, true)
  const codesAt = 4 + Math.max(0, header.getUint16(2, true) - firstByte + 1)
  const used = readUsedWords(packed.subarray(4, codesAt), firstByte)
  const words = decodeHuffman(packed.subarray(codesAt + 4), blockBytes(block) / 2)
  const split = used.length <= 1 << 14 ? splitSmall : splitLarge
  let end = 0
  return block.channels.map(({ bytes, place }) => {
    const step = bytes / 2
    const own = words.subarray(end, (end += block.width * block.height * step))
    if (place < 0) return undefined
    for (let part = 0; part < step; part++) undoWavelet(own.subarray(part), block, step, split)
    for (let at = 0; at < own.length; at++) own[at] = used[own[at]!] ?? 0
    return { samples: viewOf(own), stride: block.width * bytes, isHalf: bytes === 2 }
  })
}
