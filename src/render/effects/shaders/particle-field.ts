import type { EffectPassTable } from './pass-conventions.ts'

export const PARTICLE_FIELD_PASSES: EffectPassTable = {
  sand: [],
}
