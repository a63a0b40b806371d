import type { EffectPassTable } from './pass-conventions.ts'

export const DISTORT_PASSES: EffectPassTable = {
  bulge: [],
  bend: [],
  fisheye: [],
  mosaic: [],
  warp: [],
  mirror: [],
  'polar-coords': [],
  ripple: [],
  'wave-distort': [],
  'lens-distortion': [],
}
