/*
 * Reduces decoded sound to normalised peaks in cooperative steps, yielding before each block of
 * 1000 peaks.
 */
import type { Steps } from '../../base/cooperative-tasks.ts'
import type { DecodedSound } from './sound-decoding.ts'

export const PEAKS_PER_SECOND = 1000
const PEAKS_PER_STEP = 1000

/** The largest swing of each thousandth of a second, the largest of all being 1. */
export function* waveformPeaks({ pcm, sampleRate }: DecodedSound): Steps<Float32Array> {
  // Rounded to whole samples: 44100 Hz gives 44 samples a peak, so slightly more than 1000 peaks a
  // second.
  const size = Math.max(1, Math.round(sampleRate / PEAKS_PER_SECOND))
  const peaks = new Float32Array(Math.max(1, Math.ceil(pcm.length / size)))
  let highest = 0
  for (let i = 0; i < peaks.length; i++) {
    if (i % PEAKS_PER_STEP === 0) yield
    let peak = 0
    const end = Math.min(pcm.length, (i + 1) * size)
    for (let k = i * size; k < end; k++) peak = Math.max(peak, Math.abs(pcm[k]!))
    peaks[i] = peak
    highest = Math.max(highest, peak)
  }
  // Near silence is left as it is, which also avoids dividing by zero.
  if (highest > 1e-6) for (let i = 0; i < peaks.length; i++) peaks[i]! /= highest
  return peaks
}
