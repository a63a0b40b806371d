import type { EffectPassTable } from './pass-conventions.ts'

export const NOISE_AND_SCREENING_PASSES: EffectPassTable = {
  'fractal-noise': [],
  grain: [],
  'noise-hls': [],
  halftone: [],
  dither: [],
}
