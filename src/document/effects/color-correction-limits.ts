export const COLOR_CORRECTION_HUE_RANGES = [
  'Reds',
  'Oranges',
  'Yellows',
  'Greens',
  'Aquas',
  'Blues',
  'Purples',
  'Magentas',
] as const

/** Degrees to either side. */
export const COLOR_CORRECTION_HUE_LIMIT = 180
/** Saturation and luminance to either side. */
export const COLOR_CORRECTION_AMOUNT_LIMIT = 100
