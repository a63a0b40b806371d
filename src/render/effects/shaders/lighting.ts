import type { EffectPassTable } from './pass-conventions.ts'

export const LIGHTING_PASSES: EffectPassTable = {
  'drop-shadow': [],
  'inner-shadow': [],
  'long-shadow': [],
  'cc-light-rays': [],
  'cc-light-sweep': [],
}
