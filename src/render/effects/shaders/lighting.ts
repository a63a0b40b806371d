import { RAY_BURST_PASSES, SHINE_PASS } from './light-shaders.ts'
import type { EffectPassTable } from './pass-conventions.ts'
import { DROP_SHADOW_PASSES, INNER_SHADOW_PASSES, LONG_SHADOW_PASSES } from './shadow-shaders.ts'

export const LIGHTING_PASSES: EffectPassTable = {
  'drop-shadow': DROP_SHADOW_PASSES,
  'inner-shadow': INNER_SHADOW_PASSES,
  'long-shadow': LONG_SHADOW_PASSES,
  'cc-light-rays': RAY_BURST_PASSES,
  'cc-light-sweep': [SHINE_PASS],
}
