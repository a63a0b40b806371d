import { clamp } from '../../../base/clamp.ts'

// What can be heard, on a logarithmic axis from 0 to 1.

export const LOWEST_HZ = 20
export const HIGHEST_HZ = 20_000
const SPAN = HIGHEST_HZ / LOWEST_HZ
/** The ends of a band stay about a semitone apart. */
const LEAST_RATIO = 1.06

/** In hertz. */
export interface Band {
  low: number
  high: number
}

export const placeOfFrequency = (hertz: number) => Math.log(Math.max(LOWEST_HZ, hertz) / LOWEST_HZ) / Math.log(SPAN)
export const frequencyAt = (place: number) => LOWEST_HZ * SPAN ** clamp(place, 0, 1)

export function frequencyText(hertz: number): string {
  return hertz < 1000 ? String(Math.round(hertz)) : `${(hertz / 1000).toFixed(hertz < 10_000 ? 1 : 0)}k`
}

export function nearerEnd({ low, high }: Band, place: number): keyof Band {
  return Math.abs(place - placeOfFrequency(low)) <= Math.abs(place - placeOfFrequency(high)) ? 'low' : 'high'
}

export function moveBandEnd({ low, high }: Band, end: keyof Band, place: number): Band {
  const hertz = Math.round(frequencyAt(place))
  return end === 'low'
    ? { low: Math.max(LOWEST_HZ, Math.min(hertz, Math.round(high / LEAST_RATIO))), high }
    : { low, high: Math.min(HIGHEST_HZ, Math.max(hertz, Math.round(low * LEAST_RATIO))) }
}
