import { INVERT_PASS, SHIFT_CHANNELS_PASS, SWAP_HSV_PASS } from './channel-shaders.ts'
import { GRADIENT_MAP_PASS } from './color-ramp-shader.ts'
import { CURVES_PASSES } from './curve-shaders.ts'
import type { EffectPassTable } from './pass-conventions.ts'
import { BRIGHTNESS_CONTRAST_PASS, EXPOSURE_PASS, LEVELS_INDIVIDUAL_PASS, LEVELS_PASS } from './tone-shaders.ts'
import {
  BLACK_WHITE_PASS,
  COLORIZE_PASS,
  HUE_SATURATION_PASS,
  LEAVE_COLOR_PASS,
  POSTERIZE_PASS,
  THRESHOLD_PASS,
  TONER_PASS,
} from './toning-shaders.ts'

export const COLOUR_PASSES: EffectPassTable = {
  recolor: [COLORIZE_PASS],
  threshold: [THRESHOLD_PASS],
  invert: [INVERT_PASS],
  'swap-channels': [SHIFT_CHANNELS_PASS],
  'swap-hsv': [SWAP_HSV_PASS],
  'color-ramp': [GRADIENT_MAP_PASS],
  'leave-color': [LEAVE_COLOR_PASS],
  quantize: [POSTERIZE_PASS],
  'levels-rgba': [LEVELS_INDIVIDUAL_PASS],
  curves: CURVES_PASSES,
  'brightness-contrast': [BRIGHTNESS_CONTRAST_PASS],
  'black-white': [BLACK_WHITE_PASS],
  'cc-toner': [TONER_PASS],
  exposure: [EXPOSURE_PASS],
  'hue-saturation': [HUE_SATURATION_PASS],
  levels: [LEVELS_PASS],
}
