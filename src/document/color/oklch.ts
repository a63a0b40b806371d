/*
 * Turns OKLCH into sRGB by way of linear light. A colour that doesn't fit is searched for again
 * with less chroma before its channels are encoded, and the hex form builds on the same result.
 */
import { clamp01, colorToHex, type Rgb } from './color-conversions.ts'
import { linearToSrgb } from './srgb.ts'

/**
 * Slack for rounding in linear light, so that colours right on the gamut's edge count as inside.
 */
const TOLERANCE = 0.0001

/** What sRGB can't show keeps its lightness and hue and loses as much chroma as needed. */
export function oklchToRgb(lightness: number, chroma: number, hue: number): Rgb {
  let linear = oklchToLinear(lightness, chroma, hue)
  if (!isInGamut(linear)) {
    // `inside` stays at a chroma known to fit, starting from grey, and `outside` at one that
    // doesn't. Twenty halvings narrow a chroma of 0.4 to less than 0.000001.
    let inside = 0
    let outside = chroma
    for (let round = 0; round < 20; round++) {
      const middle = (inside + outside) / 2
      if (isInGamut(oklchToLinear(lightness, middle, hue))) inside = middle
      else outside = middle
    }
    // Computed anew, because the last middle tried may have been outside.
    linear = oklchToLinear(lightness, inside, hue)
  }
  const [r, g, b] = linear
  return { r: encoded(r), g: encoded(g), b: encoded(b) }
}

/** "#rrggbb" in lower case. */
export function oklchToHex(lightness: number, chroma: number, hue: number): string {
  return `#${colorToHex(oklchToRgb(lightness, chroma, hue)).toLowerCase()}`
}

type Triple = [number, number, number]

function oklchToLinear(lightness: number, chroma: number, hue: number): Triple {
  const radians = (hue * Math.PI) / 180
  const a = chroma * Math.cos(radians)
  const b = chroma * Math.sin(radians)
  const l = (lightness + 0.3963377774 * a + 0.2158037573 * b) ** 3
  const m = (lightness - 0.1055613458 * a - 0.0638541728 * b) ** 3
  const s = (lightness - 0.0894841775 * a - 1.291485548 * b) ** 3
  return [
    4.0767416621 * l - 3.3077115913 * m + 0.2309699292 * s,
    -1.2684380046 * l + 2.6097574011 * m - 0.3413193965 * s,
    -0.0041960863 * l - 0.7034186147 * m + 1.707614701 * s,
  ]
}

function isInGamut(linear: Triple): boolean {
  return linear.every((channel) => channel >= -TOLERANCE && channel <= 1 + TOLERANCE)
}

/**
 * Clamping removes what the tolerance let through.
 */
const encoded = (light: number) => clamp01(linearToSrgb(light))
