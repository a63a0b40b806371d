import type { EffectPassTable } from './pass-conventions.ts'

export const TURING_PATTERN_PASSES: EffectPassTable = {
  'turing-pattern': [],
}
