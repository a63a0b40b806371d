import type { EffectPassTable } from './pass-conventions.ts'

export const ARRAY_AND_FILL_PASSES: EffectPassTable = {
  'linear-array': [],
  'radial-array': [],
  'path-array': [],
  fill: [],
  grid: [],
  composite: [],
}
