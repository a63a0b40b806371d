import type { Color, Gradient, GradientStop } from '../records/value-types.ts'
import { hsvToRgb, rgbToHsb, wrapDegrees } from './color-conversions.ts'

/**
 * How the colours between two stops are made, as shaders know it: 0 even, 1 eased, 2 constant, and 3 more when hues
 * are blended instead of red, green and blue. The first stop of the list as it is stored speaks for all.
 */
export function gradientModeCode(stops: readonly GradientStop[]): number {
  const first = stops[0]
  const method = first?.interpolation === 'ease' ? 1 : first?.interpolation === 'constant' ? 2 : 0
  return method + (first?.colorSpace === 'hsv' ? 3 : 0)
}

function blendWeight(fraction: number, mode: number): number {
  const method = mode % 3
  if (method === 2) return fraction >= 1 ? 1 : 0
  return method === 1 ? fraction * fraction * (3 - 2 * fraction) : fraction
}

const mix = (a: number, b: number, weight: number) => a + (b - a) * weight

/** Hues go the short way round. A grey takes the hue of the other colour. */
function mixHues(a: Color, b: Color, weight: number): Color {
  const from = rgbToHsb(a.r, a.g, a.b)
  const to = rgbToHsb(b.r, b.g, b.b)
  const fromHue = from.s < 1e-9 ? to.h : from.h
  const toHue = to.s < 1e-9 ? fromHue : to.h
  const hue = fromHue + (wrapDegrees(toHue - fromHue + 180) - 180) * weight
  return { ...hsvToRgb(hue, mix(from.s, to.s, weight), mix(from.b, to.b, weight)), a: mix(a.a, b.a, weight) }
}

function mixStops(a: Color, b: Color, fraction: number, mode: number): Color {
  const weight = blendWeight(fraction, mode)
  if (mode >= 3) return mixHues(a, b, weight)
  return { r: mix(a.r, b.r, weight), g: mix(a.g, b.g, weight), b: mix(a.b, b.b, weight), a: mix(a.a, b.a, weight) }
}

/** The colour at a position from 0 to 1. The stops are in order. */
export function gradientColorAt(
  stops: readonly GradientStop[],
  position: number,
  mode = gradientModeCode(stops),
): Color {
  const first = stops[0]
  if (!first) return { r: 0, g: 0, b: 0, a: 1 }
  if (position <= first.pos) return first.color
  for (let i = 1; i < stops.length; i++) {
    const next = stops[i]!
    if (next.pos <= position) continue
    const previous = stops[i - 1]!
    const fraction = (position - previous.pos) / Math.max(1e-9, next.pos - previous.pos)
    return mixStops(previous.color, next.color, fraction, mode)
  }
  return stops.at(-1)!.color
}

const STEPS_BETWEEN_STOPS = 32

/**
 * Stops in order that look the same in a renderer that only knows even blends of red, green and blue. Where colours are
 * converted first, even blends have to be baked too.
 */
export function bakeGradientStops(stops: readonly GradientStop[], knowsEvenBlends = true): Gradient {
  const sorted = stops.toSorted((a, b) => a.pos - b.pos)
  const mode = gradientModeCode(stops)
  if ((mode === 0 && knowsEvenBlends) || sorted.length < 2) return sorted
  const baked: GradientStop[] = [sorted[0]!]
  for (let i = 1; i < sorted.length; i++) {
    const previous = sorted[i - 1]!
    const next = sorted[i]!
    if (mode % 3 === 2) baked.push({ pos: next.pos, color: previous.color })
    else {
      for (let k = 1; k < STEPS_BETWEEN_STOPS; k++) {
        const fraction = k / STEPS_BETWEEN_STOPS
        const color = mixStops(previous.color, next.color, fraction, mode)
        baked.push({ pos: mix(previous.pos, next.pos, fraction), color })
      }
    }
    baked.push(next)
  }
  return baked
}

/** The same blend for shaders: `gradientMix`, of two colours with straight alpha, with the mode as a float. */
export const GRADIENT_MIX_GLSL = `
vec3 gradientToHsv(vec3 c) {
  float top = max(c.r, max(c.g, c.b));
  float range = top - min(c.r, min(c.g, c.b));
  float hue = 0.0;
  if (range > 1e-9) {
    if (top == c.r) hue = mod((c.g - c.b) / range + 6.0, 6.0);
    else if (top == c.g) hue = (c.b - c.r) / range + 2.0;
    else hue = (c.r - c.g) / range + 4.0;
  }
  return vec3(hue / 6.0, top > 1e-9 ? range / top : 0.0, top);
}

vec4 gradientMix(vec4 a, vec4 b, float f, float mode) {
  float method = mod(mode, 3.0);
  float weight = method > 1.5 ? step(1.0, f) : method > 0.5 ? f * f * (3.0 - 2.0 * f) : f;
  if (mode < 2.5) return mix(a, b, weight);
  vec3 from = gradientToHsv(a.rgb);
  vec3 to = gradientToHsv(b.rgb);
  if (from.y < 1e-9) from.x = to.x;
  if (to.y < 1e-9) to.x = from.x;
  float hue = fract(from.x + (mod(to.x - from.x + 1.5, 1.0) - 0.5) * weight);
  vec2 sv = mix(from.yz, to.yz, weight);
  vec3 pure = clamp(abs(mod(6.0 * hue + vec3(0.0, 4.0, 2.0), 6.0) - 3.0) - 1.0, 0.0, 1.0);
  return vec4(sv.y * (1.0 - sv.x * (1.0 - pure)), mix(a.a, b.a, weight));
}
`
