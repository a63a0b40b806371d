import { DAMAGED, HALF_VALUES, type ExrBlock } from './exr-block.ts'

const END_OF_CELL = 0xff00
const LARGEST_HALF = 0x7bff

/** The places of a cell's coefficients in the order in which they are stored: to and fro along its diagonals. */
const ZIGZAG = Uint8Array.from({ length: 64 }, (_, place) => place).sort((a, b) => zigzagRank(a) - zigzagRank(b))

function zigzagRank(place: number): number {
  const diagonal = (place >> 3) + (place & 7)
  return diagonal * 8 + (diagonal % 2 ? place >> 3 : place & 7)
}

/** By 8 times the frequency plus the position. */
const COSINES = new Float32Array(64).map(
  (_, at) => Math.cos(((2 * (at & 7) + 1) * (at >> 3) * Math.PI) / 16) * (at < 8 ? Math.SQRT1_2 / 2 : 0.5),
)

/** Colors are coded with a gamma up to 1, and logarithmically above. By the bits of a half float. */
const LINEAR_VALUES = HALF_VALUES.slice(0, LARGEST_HALF + 1).map((value) =>
  Math.min(65504, value <= 1 ? value ** 2.2 : Math.exp(2.2 * (value - 1))),
)

const float = new Float32Array(1)
const floatBits = new Int32Array(float.buffer)

function toLinear(value: number): number {
  float[0] = Math.abs(value)
  // The nearest half float; those too small for its exponent are black anyway.
  const half = (floatBits[0]! - (112 << 23) + 0x1000) >> 13
  return Math.sign(value) * LINEAR_VALUES[Math.min(LARGEST_HALF, Math.max(0, half))]!
}

const rows = new Float32Array(64)

/** From frequencies to pixels, in place. Most frequencies are 0. */
function undoCosineTransform(cell: Float32Array) {
  rows.fill(0)
  let usedRows = 0
  for (let at = 0; at < 64; at++) {
    const amount = cell[at]!
    if (amount === 0) continue
    usedRows = (at >> 3) + 1
    for (let x = 0; x < 8; x++) rows[(at & 56) + x]! += amount * COSINES[(at & 7) * 8 + x]!
  }
  for (let at = 0; at < 64; at++) {
    let sum = 0
    for (let row = 0; row < usedRows; row++) sum += rows[row * 8 + (at & 7)]! * COSINES[row * 8 + (at >> 3)]!
    cell[at] = sum
  }
}

/** Answers where the next cell's details begin. */
function readCell(mean: number, details: Uint16Array, start: number, cell: Float32Array): number {
  cell.fill(0)
  cell[0] = HALF_VALUES[mean]!
  let at = start
  for (let index = 1; index < 64;) {
    const word = details[at++] ?? END_OF_CELL
    if (word === END_OF_CELL) break
    if (word > END_OF_CELL) index += word & 255
    else cell[ZIGZAG[index++]!] = HALF_VALUES[word]!
  }
  undoCosineTransform(cell)
  return at
}

/** Red, green and blue of a block, which are stored as brightness and two differences in cells of 8 × 8 pixels. */
export function decodeDwaColors(means: Uint16Array, details: Uint16Array, { width, height }: ExrBlock): Float32Array[] {
  const columns = Math.ceil(width / 8)
  const count = columns * Math.ceil(height / 8)
  const cells = [0, 1, 2].map(() => new Float32Array(64))
  const planes = cells.map(() => new Float32Array(width * height))
  const [luma, blueness, redness] = cells as [Float32Array, Float32Array, Float32Array]
  const [red, green, blue] = planes as [Float32Array, Float32Array, Float32Array]
  let next = 0
  for (let index = 0; index < count; index++) {
    for (let part = 0; part < 3; part++) next = readCell(means[part * count + index]!, details, next, cells[part]!)
    const left = (index % columns) * 8
    const top = Math.floor(index / columns) * 8
    for (let at = 0; at < 64; at++) {
      if (left + (at & 7) >= width || top + (at >> 3) >= height) continue
      const to = (top + (at >> 3)) * width + left + (at & 7)
      red[to] = toLinear(luma[at]! + 1.5747 * redness[at]!)
      green[to] = toLinear(luma[at]! - 0.1873 * blueness[at]! - 0.4682 * redness[at]!)
      blue[to] = toLinear(luma[at]! + 1.8556 * blueness[at]!)
    }
  }
  if (means.length < 3 * count || next > details.length) throw new Error(DAMAGED)
  return planes
}
