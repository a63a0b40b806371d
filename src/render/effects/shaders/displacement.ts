import type { EffectPassTable } from './pass-conventions.ts'

export const DISPLACEMENT_PASSES: EffectPassTable = {
  'turbulent-displace': [],
  'displacement-map': [],
}
