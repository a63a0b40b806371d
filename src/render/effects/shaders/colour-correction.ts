import type { EffectPassTable } from './pass-conventions.ts'

export const COLOUR_CORRECTION_PASSES: EffectPassTable = {
  'color-correction': [],
}
