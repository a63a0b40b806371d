import type { DecodedSound } from './sound-decoding.ts'

const WINDOW = 2048
const BINS = WINDOW / 2

const real = new Float32Array(WINDOW)
const imaginary = new Float32Array(WINDOW)
const magnitudes = new Float32Array(BINS)

const weights = Float32Array.from({ length: WINDOW }, (_, k) => 0.5 - 0.5 * Math.cos((2 * Math.PI * k) / (WINDOW - 1)))
const cosines = Float64Array.from({ length: BINS }, (_, k) => Math.cos((2 * Math.PI * k) / WINDOW))
const sines = Float64Array.from({ length: BINS }, (_, k) => -Math.sin((2 * Math.PI * k) / WINDOW))

/** The place of each sample when its index is read backwards in binary. */
const reversed = Uint16Array.from({ length: WINDOW }, (_, k) => {
  let index = 0
  for (let bit = 1; bit < WINDOW; bit <<= 1) index = (index << 1) | (k & bit ? 1 : 0)
  return index
})

function transform(): void {
  for (let size = 2; size <= WINDOW; size *= 2) {
    const half = size / 2
    const stride = WINDOW / size
    for (let start = 0; start < WINDOW; start += size) {
      for (let k = 0; k < half; k++) {
        const cos = cosines[k * stride]!
        const sin = sines[k * stride]!
        const a = start + k
        const b = a + half
        const x = real[b]! * cos - imaginary[b]! * sin
        const y = real[b]! * sin + imaginary[b]! * cos
        real[b] = real[a]! - x
        imaginary[b] = imaginary[a]! - y
        real[a]! += x
        imaginary[a]! += y
      }
    }
  }
}

export interface Spectrum {
  /** From 0, at -60 dB, to 1. The next spectrum overwrites them. */
  mags: Float32Array
  /** Hertz from one to the next. */
  binHz: number
}

/**
 * The frequencies round a time of a sound that is played so many times as loud. What is turned up looks as if it had been
 * recorded louder: levels are in decibels, so that multiplied, nearly all of a quiet voice would reach the top.
 */
export function spectrumAt({ pcm, sampleRate }: DecodedSound, time: number, gain = 1): Spectrum {
  const start = Math.round(time * sampleRate) - BINS
  for (let k = 0; k < WINDOW; k++) {
    const index = reversed[k]!
    real[index] = (pcm[start + k] ?? 0) * weights[k]!
    imaginary[index] = 0
  }
  transform()
  const boost = Math.max(1, gain)
  for (let bin = 0; bin < BINS; bin++) {
    const decibels = 20 * Math.log10((boost * Math.hypot(real[bin]!, imaginary[bin]!)) / (WINDOW / 4) + 1e-6)
    magnitudes[bin] = Math.min(1, Math.max(0, (decibels + 60) / 60)) * (gain / boost)
  }
  return { mags: magnitudes, binHz: sampleRate / WINDOW }
}
