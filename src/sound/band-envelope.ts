import type { Steps } from '../base/cooperative-tasks.ts'
import type { DecodedSound } from './sound-decoding.ts'

export const ENVELOPE_RATE = 240
const RELEASE = 0.12
const SAMPLES_PER_STEP = 1 << 16

/** The standard second-order filters of web audio, with their default resonance of 1 dB. */
class Biquad {
  readonly #b0: number
  readonly #b1: number
  readonly #b2: number
  readonly #a1: number
  readonly #a2: number
  #x1 = 0
  #x2 = 0
  #y1 = 0
  #y2 = 0

  constructor(type: 'highpass' | 'lowpass', frequency: number, sampleRate: number) {
    const angle = (2 * Math.PI * frequency) / sampleRate
    const cos = Math.cos(angle)
    const alpha = Math.sin(angle) / (2 * 10 ** (1 / 20))
    const a0 = 1 + alpha
    const sign = type === 'lowpass' ? -1 : 1
    this.#b0 = (1 + sign * cos) / 2 / a0
    this.#b1 = (-sign * (1 + sign * cos)) / a0
    this.#b2 = this.#b0
    this.#a1 = (-2 * cos) / a0
    this.#a2 = (1 - alpha) / a0
  }

  next(x: number): number {
    const y = this.#b0 * x + this.#b1 * this.#x1 + this.#b2 * this.#x2 - this.#a1 * this.#y1 - this.#a2 * this.#y2
    this.#x2 = this.#x1
    this.#x1 = x
    this.#y2 = this.#y1
    this.#y1 = y
    return y
  }
}

function bandFilters(low: number, high: number, sampleRate: number): Biquad[] {
  const nyquist = sampleRate / 2
  const filters: Biquad[] = []
  const addPair = (type: 'highpass' | 'lowpass', frequency: number) =>
    filters.push(new Biquad(type, frequency, sampleRate), new Biquad(type, frequency, sampleRate))
  if (low > 20) addPair('highpass', Math.min(low, nyquist))
  if (high < nyquist) addPair('lowpass', Math.max(0, high))
  return filters
}

/**
 * How loud a band of a sound is, 240 times a second, the loudest point being 1. It rises at once and falls slowly.
 */
export function* bandEnvelope({ pcm, sampleRate }: DecodedSound, low: number, high: number): Steps<Float32Array> {
  const filters = bandFilters(low, high, sampleRate)
  const envelope = new Float32Array(Math.max(1, Math.ceil((pcm.length / sampleRate) * ENVELOPE_RATE)))
  const window = Math.max(1, Math.round(sampleRate / 30))
  // The squares within the window, and their sum.
  const squares = new Float64Array(window)
  let sum = 0
  let start = 0
  let end = 0
  let level = 0
  let loudest = 0
  let pause = SAMPLES_PER_STEP
  for (let k = 0; k < envelope.length; k++) {
    const from = Math.max(0, Math.round((k / ENVELOPE_RATE) * sampleRate) - Math.floor(window / 2))
    const to = Math.min(pcm.length, from + window)
    while (end < to) {
      let value = pcm[end]!
      for (const filter of filters) value = filter.next(value)
      if (end - start >= window) sum -= squares[start++ % window]!
      squares[end % window] = value * value
      sum += value * value
      end++
    }
    while (start < Math.min(from, end)) sum -= squares[start++ % window]!
    const rms = end > start ? Math.sqrt(Math.max(0, sum) / (end - start)) : 0
    level = rms > level ? rms : level + (rms - level) * RELEASE
    envelope[k] = level
    loudest = Math.max(loudest, level)
    if (end < pause) continue
    yield end / pcm.length
    pause = end + SAMPLES_PER_STEP
  }
  if (loudest > 1e-6) for (let k = 0; k < envelope.length; k++) envelope[k]! /= loudest
  return envelope
}
