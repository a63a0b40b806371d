// Browsers convert planes that were written by a program, not by a decoder, with too little blue when they are deep or
// transparent and of limited range: they take pure blue for 242 of 255, and yellow for a little blue. Those of full range
// are right.

interface ValueRange {
  /** Where nothing is, and how much there can be, as 8 bits count. */
  zero: number
  size: number
}

/** By their value in the limited range, all values in the full one. */
function wideningTable(bits: number, { zero, size }: ValueRange, newZero: number): Uint16Array {
  const unit = 2 ** (bits - 8)
  const limit = 2 ** bits - 1
  return Uint16Array.from({ length: limit + 1 }, (_, value) => {
    const wide = ((value - zero * unit) * limit) / (size * unit) + newZero * unit
    return Math.min(limit, Math.max(0, Math.round(wide)))
  })
}

const WIDENING_TABLES = new Map(
  [8, 10, 12].map((bits) => [
    bits,
    {
      luma: wideningTable(bits, { zero: 16, size: 219 }, 0),
      chroma: wideningTable(bits, { zero: 128, size: 224 }, 128),
    },
  ]),
)

interface Planes {
  /** Brightness, two tints and, if there is one, transparency, after each other. */
  samples: Uint8Array | Uint16Array
  bits: number
  width: number
  height: number
  hasAlpha: boolean
}

/** Gives planes of limited range the full one, in place. */
export function widenRange({ samples, bits, width, height, hasAlpha }: Planes): void {
  const { luma, chroma } = WIDENING_TABLES.get(bits)!
  const pixels = width * height
  // Transparency always has the full range.
  const end = samples.length - (hasAlpha ? pixels : 0)
  for (let at = 0; at < pixels; at++) samples[at] = luma[samples[at]!]!
  for (let at = pixels; at < end; at++) samples[at] = chroma[samples[at]!]!
}
