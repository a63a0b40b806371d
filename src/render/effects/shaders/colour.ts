import type { EffectPassTable } from './pass-conventions.ts'

export const COLOUR_PASSES: EffectPassTable = {
  recolor: [],
  threshold: [],
  invert: [],
  'swap-channels': [],
  'swap-hsv': [],
  'color-ramp': [],
  'leave-color': [],
  quantize: [],
  'levels-rgba': [],
  curves: [],
  'brightness-contrast': [],
  'black-white': [],
  'cc-toner': [],
  exposure: [],
  'hue-saturation': [],
  levels: [],
}
