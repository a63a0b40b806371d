import { BEND_PASS, WARP_PASS } from './bend-and-warp-shaders.ts'
import { BULGE_PASS, FISHEYE_PASS, LENS_DISTORTION_PASS } from './lens-shaders.ts'
import type { EffectPassTable } from './pass-conventions.ts'
import { MIRROR_PASS, POLAR_COORDS_PASS, REPLICATE_PASS } from './repeating-shaders.ts'
import { RIPPLE_PASS, WAVE_PASS } from './wave-shaders.ts'

export const DISTORT_PASSES: EffectPassTable = {
  bulge: [BULGE_PASS],
  bend: [BEND_PASS],
  fisheye: [FISHEYE_PASS],
  mosaic: [REPLICATE_PASS],
  warp: [WARP_PASS],
  mirror: [MIRROR_PASS],
  'polar-coords': [POLAR_COORDS_PASS],
  ripple: [RIPPLE_PASS],
  'wave-distort': [WAVE_PASS],
  'lens-distortion': [LENS_DISTORTION_PASS],
}
