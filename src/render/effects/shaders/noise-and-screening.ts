import { FRACTAL_NOISE_PASS } from './fractal-noise-shader.ts'
import type { EffectPassTable } from './pass-conventions.ts'

export const NOISE_AND_SCREENING_PASSES: EffectPassTable = {
  'fractal-noise': [FRACTAL_NOISE_PASS],
  grain: [],
  'noise-hls': [],
  halftone: [],
  dither: [],
}
