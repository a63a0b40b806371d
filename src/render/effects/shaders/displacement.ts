import { DISPLACEMENT_MAP_PASS } from './displacement-map-shader.ts'
import type { EffectPassTable } from './pass-conventions.ts'
import { TURBULENCE_PASS } from './turbulence-shader.ts'

export const DISPLACEMENT_PASSES: EffectPassTable = {
  'turbulent-displace': [TURBULENCE_PASS],
  'displacement-map': [DISPLACEMENT_MAP_PASS],
}
