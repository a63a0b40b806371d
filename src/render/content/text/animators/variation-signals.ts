import { smoothNoise } from '../../../../document/evaluation/modifiers/smooth-noise.ts'
import { textHash } from '../../../effects/catalogue/text-scrambling.ts'
import type { AnimatorParams } from './animator-params.ts'

/** How much unit number `unit` differs on a channel, from -1 to 1 or from 0 to 1. */
export interface VariationSignal {
  at: (unit: number, channel: number) => number
  /** The values lie on both sides of 0. */
  isSigned: boolean
}

/** Each property of a letter varies in its own way. */
export const CHANNELS = { x: 1, y: 2, scaleX: 3, scaleY: 4, rotation: 5, opacity: 6, blur: 7, color: 0.01 } as const

export function axisChannel(tag: string): number {
  let hash = 0x811c9dc5
  for (let i = 0; i < tag.length; i++) hash = Math.imul(hash ^ tag.charCodeAt(i), 0x1000193)
  return 0.02 + ((hash >>> 0) % 961) / 1000
}

export function variationSignal(params: AnimatorParams, count: number, defaultWavelength: number): VariationSignal {
  const phase = params.number('evolution', 0) / 360
  const wavelength = Math.max(1, params.number('waveWidth', defaultWavelength))
  switch (params.whole('mode', 0)) {
    case 1:
      return { at: (unit) => Math.sin(2 * Math.PI * (unit / wavelength - phase)), isSigned: true }
    case 2:
      return { at: () => 1, isSigned: false }
    case 3:
      return { at: pulse(params, count, wavelength), isSigned: false }
    default:
      return { at: randomSignal(params.whole('seed', 0), phase), isSigned: true }
  }
}

const ROUNDING = 1e-9

/** Half a wavelength wide, it runs from before the first unit to behind the last. */
function pulse(params: AnimatorParams, count: number, wavelength: number): VariationSignal['at'] {
  const first = -0.5 - wavelength / 4
  const last = count - 0.5 + wavelength / 4
  const center = (first + (last - first) * params.share('progress', 50)) / wavelength
  const smoothness = params.share('pulseSmoothness', 100)
  return (unit) => {
    const x = unit / wavelength - center
    // Without slopes it leaves one unit as it reaches the next, so that there is no frame between them without either.
    if (smoothness === 0) return Math.abs(x - ROUNDING) < 0.25 ? 1 : 0
    return Math.abs(x) >= 0.25 ? 0 : Math.cos(2 * Math.PI * x) ** smoothness
  }
}

function randomSignal(seed: number, phase: number): VariationSignal['at'] {
  return (unit, channel) => {
    const key = (unit + 104729 * seed) * 8 + channel
    const noise = smoothNoise(phase + textHash(7919.13 * key + 0.5), mixBits(Math.round(1000 * key)))
    // Noise lies mostly near 0; this spreads it evenly.
    return Math.min(1, Math.max(-1, erf(noise / (0.2304 * Math.SQRT2))))
  }
}

function mixBits(value: number): number {
  let hash = value | 0
  hash = Math.imul(hash ^ (hash >>> 15), 0x85ebca77)
  hash = Math.imul(hash ^ (hash >>> 13), 0xc2b2ae3d)
  return hash ^ (hash >>> 16)
}

/** Abramowitz and Stegun, 7.1.26. */
function erf(x: number): number {
  const t = 1 / (1 + 0.3275911 * Math.abs(x))
  const sum = ((((1.061405429 * t - 1.453152027) * t + 1.421413741) * t - 0.284496736) * t + 0.254829592) * t
  return Math.sign(x) * (1 - sum * Math.exp(-x * x))
}
