/*
 * Converts colours between channels from 0 to 1, hex text, CSS text and hue-based forms. Hex input
 * that can't be read gives null.
 */
import type { Color } from '../records/value-types.ts'

export type Rgb = Omit<Color, 'a'>

export const clamp01 = (x: number) => Math.min(1, Math.max(0, x))
/**
 * Clamps before scaling, so that 1.2 gives 255 and a channel in hex never needs a third digit.
 */
const toByte = (channel: number) => Math.round(255 * clamp01(channel))

export function clampColor(color: Rgb & { a?: number }, defaultAlpha = 1): Color {
  return { r: clamp01(color.r), g: clamp01(color.g), b: clamp01(color.b), a: clamp01(color.a ?? defaultAlpha) }
}

export function toCssRgba({ r, g, b, a }: Color): string {
  return `rgba(${Math.round(255 * r)}, ${Math.round(255 * g)}, ${Math.round(255 * b)}, ${a})`
}

/** Three or six hex digits, with or without "#". */
export function parseHexColor(text: string): Rgb | null {
  let digits = text.trim().replace(/^#/, '')
  // Doubles each digit: "abc" becomes "aabbcc".
  if (digits.length === 3) digits = digits.replace(/./g, '$&$&')
  if (!/^[\da-f]{6}$/i.test(digits)) return null
  const channel = (start: number) => parseInt(digits.slice(start, start + 2), 16) / 255
  return { r: channel(0), g: channel(2), b: channel(4) }
}

/** Six upper-case digits without "#". */
export function colorToHex({ r, g, b }: Rgb): string {
  return [r, g, b]
    .map((channel) => toByte(channel).toString(16).padStart(2, '0'))
    .join('')
    .toUpperCase()
}

/** Hue in degrees, of any size. */
export function hsvToRgb(hue: number, s: number, v: number): Rgb {
  // For hue −60, saturation 0.5 and value 0.8, the sector is 5 and `c` and `x` are both 0.4. The
  // row `[c, 0, x]` plus the rest of 0.4 gives 0.8, 0.4, 0.8.
  const sector = wrapDegrees(hue) / 60
  const c = v * s
  const x = c * (1 - Math.abs((sector % 2) - 1))
  const sectors: [number, number, number][] = [
    [c, x, 0],
    [x, c, 0],
    [0, c, x],
    [0, x, c],
    [x, 0, c],
    [c, 0, x],
  ]
  const [r, g, b] = sectors[Math.floor(sector) % 6]!
  const rest = v - c
  return { r: r + rest, g: g + rest, b: b + rest }
}

/** Hue in degrees from 0 to 360. Greys have hue 0. */
export function rgbToHsb(r: number, g: number, b: number): { h: number; s: number; b: number } {
  const max = Math.max(r, g, b)
  const range = max - Math.min(r, g, b)
  let h = 0
  if (range > 1e-9) {
    // `%` keeps the sign, so a red that leans to blue gets a negative hue here; the return adds
    // 360.
    if (max === r) h = 60 * (((g - b) / range) % 6)
    else if (max === g) h = 60 * ((b - r) / range + 2)
    else h = 60 * ((r - g) / range + 4)
  }
  return { h: h < 0 ? h + 360 : h, s: max < 1e-9 ? 0 : range / max, b: max }
}

/**
 * The second `%` is for negative input: −60 becomes 300, and −360 becomes 0.
 */
export function wrapDegrees(degrees: number): number {
  return ((degrees % 360) + 360) % 360
}
