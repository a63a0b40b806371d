import type { Steps } from '../base/cooperative-tasks.ts'
import type { DecodedSound } from './sound-decoding.ts'

export const PEAKS_PER_SECOND = 1000
const PEAKS_PER_STEP = 1000

/** The largest swing of each thousandth of a second, the largest of all being 1. */
export function* waveformPeaks({ pcm, sampleRate }: DecodedSound): Steps<Float32Array> {
  // Few rates have a whole number of samples in a bin.
  const edge = (bin: number) => Math.round((bin * sampleRate) / PEAKS_PER_SECOND)
  const peaks = new Float32Array(Math.max(1, Math.ceil((pcm.length * PEAKS_PER_SECOND) / sampleRate)))
  let highest = 0
  for (let i = 0; i < peaks.length; i++) {
    if (i % PEAKS_PER_STEP === 0) yield
    let peak = 0
    const end = Math.min(pcm.length, Math.max(edge(i) + 1, edge(i + 1)))
    for (let k = edge(i); k < end; k++) peak = Math.max(peak, Math.abs(pcm[k]!))
    peaks[i] = peak
    highest = Math.max(highest, peak)
  }
  if (highest > 1e-6) for (let i = 0; i < peaks.length; i++) peaks[i]! /= highest
  return peaks
}
