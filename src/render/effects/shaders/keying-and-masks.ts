import type { EffectPassTable } from './pass-conventions.ts'

export const KEYING_AND_MASK_PASSES: EffectPassTable = {
  'chroma-key': [],
  'linear-color-key': [],
  'alpha-offset': [],
  stencil: [],
}
