import { COLOR_CORRECTION_HUE_RANGES } from '../../../document/effects/color-correction-limits.ts'

// What the panel of Color Correction shows, and on which tracks. Ranges are those of the effect's definition.

export interface CorrectionSliderPlan {
  paramId: string
  label: string
  /** A CSS background. */
  track: string
}

const ramp = (...colors: string[]) => `linear-gradient(to right, ${colors.join(', ')})`
const NEUTRAL = ramp('#2e2e2e', '#e6e6e6')
const SATURATION = ramp('#6f8f8f', '#a49f77', '#c4795a')

const basic = (label: string, track = NEUTRAL): CorrectionSliderPlan => ({ paramId: label.toLowerCase(), label, track })

/** In the runs that lines set apart. */
export const BASIC_SLIDERS: readonly (readonly CorrectionSliderPlan[])[] = [
  [
    basic('Temperature', ramp('#3d7bd0', '#8a8a8a', '#e6a53c')),
    basic('Tint', ramp('#52b06a', '#8a8a8a', '#c95fc0')),
    ...['Exposure', 'Contrast', 'Highlights', 'Shadows', 'Whites', 'Blacks'].map((label) => basic(label)),
  ],
  [basic('Texture'), basic('Clarity'), basic('Dehaze')],
  [basic('Vibrance', SATURATION), basic('Saturation', SATURATION)],
]

/** In degrees, in the order of the ranges. */
const COLOR_MIXER_BAND_HUES = [0, 30, 60, 120, 180, 240, 285, 330]

const bandSliders = (prefix: string, track: (hue: number) => string): CorrectionSliderPlan[] =>
  COLOR_CORRECTION_HUE_RANGES.map((label, index) => ({
    paramId: prefix + label,
    label,
    track: track(COLOR_MIXER_BAND_HUES[index]!),
  }))

const hueSweep = (hue: number) =>
  ramp(...Array.from({ length: 13 }, (_, step) => `hsl(${(hue + 180 + 30 * step) % 360} 48% 52%)`))

export const MIXER_ADJUSTMENTS = [
  { value: 'hue', label: 'Hue', sliders: bandSliders('hue', hueSweep) },
  {
    value: 'sat',
    label: 'Saturation',
    sliders: bandSliders('sat', (hue) => ramp(`hsl(${hue} 4% 48%)`, `hsl(${hue} 78% 55%)`)),
  },
  {
    value: 'lum',
    label: 'Luminance',
    sliders: bandSliders('lum', (hue) => ramp(`hsl(${hue} 35% 14%)`, `hsl(${hue} 45% 80%)`)),
  },
]

export const WHEELS = [
  { label: 'Midtones', wheelId: 'midWheel', lumId: 'midLum' },
  { label: 'Shadows', wheelId: 'shadowWheel', lumId: 'shadowLum' },
  { label: 'Highlights', wheelId: 'highWheel', lumId: 'highLum' },
]

export const wheelSearchLabels = (label: string) => [`${label} luminance`, `${label} color wheel`]

/** What a search finds each section by. */
export const SECTION_LABELS = {
  basic: BASIC_SLIDERS.flat().map(({ label }) => label),
  mixer: COLOR_CORRECTION_HUE_RANGES,
  wheels: WHEELS.flatMap(({ label }) => wheelSearchLabels(label)),
}
