import type { EffectPassTable } from './pass-conventions.ts'

export const STYLIZE_PASSES: EffectPassTable = {
  twitch: [],
  minimax: [],
  'patterned-noise': [],
  pixelize: [],
  'chromatic-aberration': [],
  vignette: [],
  'edge-detect': [],
  emboss: [],
}
