import { PATTERNED_NOISE_PASS } from './grain-shaders.ts'
import type { EffectPassTable } from './pass-conventions.ts'

export const STYLIZE_PASSES: EffectPassTable = {
  twitch: [],
  minimax: [],
  'patterned-noise': [PATTERNED_NOISE_PASS],
  pixelize: [],
  'chromatic-aberration': [],
  vignette: [],
  'edge-detect': [],
  emboss: [],
}
