import { DAMAGED, viewOf } from './exr-block.ts'

const HEADER_BYTES = 20
const LONGEST_CODE = 58
/** Code lengths from here on stand for runs of unused symbols. */
const SHORT_ZERO_RUN = 59
const LONG_ZERO_RUN = 63
/** Codes up to this length are looked up in one step. */
const QUICK_BITS = 14

class BitReader {
  readonly #bytes: Uint8Array
  /** In bits. */
  position = 0

  constructor(bytes: Uint8Array) {
    // With room to look past the end.
    this.#bytes = new Uint8Array(bytes.length + 16)
    this.#bytes.set(bytes)
  }

  /** At most 17 bits. */
  peek(count: number): number {
    const at = this.position >>> 3
    const bits = (this.#bytes[at]! << 16) | (this.#bytes[at + 1]! << 8) | this.#bytes[at + 2]!
    return (bits >> (24 - count - (this.position & 7))) & ((1 << count) - 1)
  }

  read(count: number): number {
    const bits = this.peek(count)
    this.position += count
    return bits
  }
}

interface CodeTable {
  /** By the length of their codes, ascending. */
  symbols: number[][]
  /** The code of the first symbol of each length. */
  firstCodes: number[]
  /** By the next bits: 64 times the symbol plus its length, or 0 for a longer code. */
  quick: Int32Array
}

function readCodeTable(bits: BitReader, first: number, last: number): CodeTable {
  const symbols = Array.from({ length: LONGEST_CODE + 1 }, (): number[] => [])
  for (let symbol = first; symbol <= last;) {
    const length = bits.read(6)
    if (length === LONG_ZERO_RUN) symbol += bits.read(8) + 6
    else if (length >= SHORT_ZERO_RUN) symbol += length - SHORT_ZERO_RUN + 2
    else symbols[length]!.push(symbol++)
  }
  const firstCodes = Array<number>(LONGEST_CODE + 1).fill(0)
  for (let length = LONGEST_CODE; length > 1; length--) {
    firstCodes[length - 1] = (firstCodes[length]! + symbols[length]!.length) >> 1
  }
  const quick = new Int32Array(1 << QUICK_BITS)
  for (let length = 1; length <= QUICK_BITS; length++) {
    const span = 1 << (QUICK_BITS - length)
    for (const [index, symbol] of symbols[length]!.entries()) {
      const start = (firstCodes[length]! + index) * span
      quick.fill(symbol * 64 + length, start, start + span)
    }
  }
  return { symbols, firstCodes, quick }
}

function readLongCode(bits: BitReader, { symbols, firstCodes }: CodeTable): number {
  let code = bits.read(QUICK_BITS)
  for (let length = QUICK_BITS + 1; length <= LONGEST_CODE; length++) {
    code = code * 2 + bits.read(1)
    if (code >= firstCodes[length]!) return symbols[length]![code - firstCodes[length]!] ?? -1
  }
  return -1
}

/** The 16-bit words of PIZ and DWA. The highest symbol repeats the word before it. */
export function decodeHuffman(packed: Uint8Array, count: number): Uint16Array {
  const header = viewOf(packed)
  const [first, repeat, bitCount] = [0, 4, 12].map((at) => header.getUint32(at, true)) as [number, number, number]
  if (first > repeat || repeat > 0x10000) throw new Error(DAMAGED)
  const bits = new BitReader(packed.subarray(HEADER_BYTES))
  const table = readCodeTable(bits, first, repeat)
  bits.position = Math.ceil(bits.position / 8) * 8
  const end = Math.min(bits.position + bitCount, (packed.length - HEADER_BYTES) * 8)
  const words = new Uint16Array(count)
  let to = 0
  while (to < count && bits.position < end) {
    const entry = table.quick[bits.peek(QUICK_BITS)]!
    bits.position += entry & 63
    const symbol = entry ? entry >> 6 : readLongCode(bits, table)
    if (symbol < 0) break
    if (symbol === repeat) words.fill(words[to - 1] ?? 0, to, (to += bits.read(8)))
    else words[to++] = symbol
  }
  if (to !== count) throw new Error(DAMAGED)
  return words
}
