import type { EffectPassTable } from './pass-conventions.ts'
import {
  ACIDIC_DECAY_PASS,
  ALPHA_TWIST_PASS,
  CARD_SHUFFLE_PASS,
  RADIAL_WARP_WIPE_PASS,
  STRETCH_WIPE_PASS,
  VITRIFICATION_PASS,
} from './warped-transitions.ts'
import {
  CLOCK_WIPE_PASS,
  CORRUPTION_PASS,
  ECLIPSE_PASS,
  GRID_DISSOLVE_PASS,
  IRIS_WIPE_PASS,
  LINEAR_WIPE_PASS,
  LUMA_DISSOLVE_PASS,
  RADIAL_WIPE_PASS,
  STAIRCASE_WIPE_PASS,
  VENETIAN_BLINDS_PASS,
  ZIGZAG_WIPE_PASS,
} from './wipe-shaders.ts'

export const TRANSITION_PASSES: EffectPassTable = {
  corruption: [CORRUPTION_PASS],
  'card-shuffle': [CARD_SHUFFLE_PASS],
  vitrification: [VITRIFICATION_PASS],
  'cc-grid-wipe': [GRID_DISSOLVE_PASS],
  'cc-image-wipe': [LUMA_DISSOLVE_PASS],
  'cc-jaws': [ZIGZAG_WIPE_PASS],
  eclipse: [ECLIPSE_PASS],
  'cc-line-sweep': [STAIRCASE_WIPE_PASS],
  'cc-radial-scalewipe': [RADIAL_WARP_WIPE_PASS],
  'cc-scale-wipe': [STRETCH_WIPE_PASS],
  'alpha-twist': [ALPHA_TWIST_PASS],
  'acidic-decay': [ACIDIC_DECAY_PASS],
  'clock-wipe': [CLOCK_WIPE_PASS],
  'iris-wipe': [IRIS_WIPE_PASS],
  'linear-wipe': [LINEAR_WIPE_PASS],
  'radial-wipe': [RADIAL_WIPE_PASS],
  'venetian-blinds': [VENETIAN_BLINDS_PASS],
}
