import { DISPERSION_PASS } from './dispersion-shader.ts'
import { BEVEL_PASSES, FIND_EDGES_PASS, VIGNETTE_PASS } from './edge-shaders.ts'
import { PATTERNED_NOISE_PASS } from './grain-shaders.ts'
import { MINIMAX_PASSES } from './minimax-shaders.ts'
import type { EffectPassTable } from './pass-conventions.ts'
import { PIXELIZE_PASSES } from './pixelize-shaders.ts'
import { TWITCH_PASSES } from './twitch-shaders.ts'

export const STYLIZE_PASSES: EffectPassTable = {
  twitch: TWITCH_PASSES,
  minimax: MINIMAX_PASSES,
  'patterned-noise': [PATTERNED_NOISE_PASS],
  pixelize: PIXELIZE_PASSES,
  'chromatic-aberration': [DISPERSION_PASS],
  vignette: [VIGNETTE_PASS],
  'edge-detect': [FIND_EDGES_PASS],
  emboss: BEVEL_PASSES,
}
