import {
  COLOR_CORRECTION_AMOUNT_LIMIT,
  COLOR_CORRECTION_HUE_LIMIT,
  COLOR_CORRECTION_HUE_RANGES,
} from '../../../document/effects/color-correction-limits.ts'
import { flatVsCurvePath } from './curve-values.ts'
import { number, other, point, type EffectRecord } from './param-records.ts'

/** The curves that shift one quality of a colour by another. The mode is the shader's; only hues wrap around. */
export const COLOR_CORRECTION_VS_CURVES = [
  { id: 'hueVsHue', name: 'Hue vs Hue', input: 'Hue', output: 'Hue shift', mode: 0 },
  { id: 'hueVsSat', name: 'Hue vs Saturation', input: 'Hue', output: 'Saturation', mode: 1 },
  { id: 'hueVsLum', name: 'Hue vs Luminance', input: 'Hue', output: 'Luminance', mode: 2 },
  { id: 'lumVsSat', name: 'Luminance vs Saturation', input: 'Luminance', output: 'Saturation', mode: 3 },
  { id: 'satVsSat', name: 'Saturation vs Saturation', input: 'Saturation', output: 'Saturation', mode: 4 },
  { id: 'satVsLum', name: 'Saturation vs Luminance', input: 'Saturation', output: 'Luminance', mode: 5 },
] as const

/** One parameter for each hue range. */
function rangeParams(idStart: string, nameStart: string, limit: number) {
  return COLOR_CORRECTION_HUE_RANGES.map((range) =>
    number(idStart + range, `${nameStart} ${range}`, 0, [-limit, limit, 1]),
  )
}

export const COLOUR_CORRECTION_EFFECT: EffectRecord = {
  id: 'color-correction',
  name: 'Color Correction',
  category: 'Color',
  params: [
    number('temperature', 'Temperature', 0, [-100, 100, 1]),
    number('tint', 'Tint', 0, [-100, 100, 1]),
    number('exposure', 'Exposure', 0, [-5, 5, 0.01]),
    number('contrast', 'Contrast', 0, [-100, 100, 1]),
    number('highlights', 'Highlights', 0, [-100, 100, 1]),
    number('shadows', 'Shadows', 0, [-100, 100, 1]),
    number('whites', 'Whites', 0, [-100, 100, 1]),
    number('blacks', 'Blacks', 0, [-100, 100, 1]),
    number('texture', 'Texture', 0, [-100, 100, 1]),
    number('clarity', 'Clarity', 0, [-100, 100, 1]),
    number('dehaze', 'Dehaze', 0, [-100, 100, 1]),
    number('vibrance', 'Vibrance', 0, [-100, 100, 1]),
    number('saturation', 'Saturation', 0, [-100, 100, 1]),
    ...rangeParams('hue', 'Hue', COLOR_CORRECTION_HUE_LIMIT),
    ...rangeParams('sat', 'Saturation', COLOR_CORRECTION_AMOUNT_LIMIT),
    ...rangeParams('lum', 'Luminance', COLOR_CORRECTION_AMOUNT_LIMIT),
    ...COLOR_CORRECTION_VS_CURVES.map(({ id, name }) => other('curve', id, name, flatVsCurvePath())),
    point('shadowWheel', 'Shadows Wheel', [0, 0], { noPointControl: true }),
    number('shadowLum', 'Shadows Luminance', 0, [-100, 100, 1]),
    point('midWheel', 'Midtones Wheel', [0, 0], { noPointControl: true }),
    number('midLum', 'Midtones Luminance', 0, [-100, 100, 1]),
    point('highWheel', 'Highlights Wheel', [0, 0], { noPointControl: true }),
    number('highLum', 'Highlights Luminance', 0, [-100, 100, 1]),
  ],
}
