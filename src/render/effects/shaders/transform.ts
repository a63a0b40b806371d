import type { EffectPassTable } from './pass-conventions.ts'

export const TRANSFORM_PASSES: EffectPassTable = {
  'basic-3d': [],
  'corner-pin': [],
  'tile-edges': [],
  'transform-fx': [],
}
