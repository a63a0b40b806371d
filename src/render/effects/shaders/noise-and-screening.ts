import { FRACTAL_NOISE_PASS } from './fractal-noise-shader.ts'
import { GRAIN_PASS, NOISE_HLS_PASS } from './grain-shaders.ts'
import type { EffectPassTable } from './pass-conventions.ts'
import { DITHER_PASS, HALFTONE_PASS } from './screening-shaders.ts'

export const NOISE_AND_SCREENING_PASSES: EffectPassTable = {
  'fractal-noise': [FRACTAL_NOISE_PASS],
  grain: [GRAIN_PASS],
  'noise-hls': [NOISE_HLS_PASS],
  halftone: [HALFTONE_PASS],
  dither: [DITHER_PASS],
}
