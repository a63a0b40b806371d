import { COLOR_CORRECTION_HUE_RANGES } from '../../../../document/effects/color-correction-limits.ts'
import { HELP_BLEND_WITH_ORIGINAL, HELP_MIX, type HelpTable } from './help-table.ts'

function levelsHelp(): Record<string, string> {
  const channels = { rgb: 'combined RGB', red: 'red', green: 'green', blue: 'blue', alpha: 'alpha' }
  const texts = Object.entries(channels).flatMap(([key, word]) => [
    [`${key}InputBlack`, `Sets the ${word} input value mapped to black. Higher values clip more low-value detail.`],
    [`${key}InputWhite`, `Sets the ${word} input value mapped to white. Lower values clip more high-value detail.`],
    [`${key}Gamma`, `Adjusts the ${word} midtones while keeping the black and white endpoints fixed.`],
    [`${key}OutputBlack`, `Sets the lowest output value for the ${word} channel. Raise it to lift the darkest values.`],
    [
      `${key}OutputWhite`,
      `Sets the highest output value for the ${word} channel. Lower it to reduce the brightest values.`,
    ],
  ])
  return Object.fromEntries(texts) as Record<string, string>
}

function channelExposureHelp(): Record<string, string> {
  const texts = ['red', 'green', 'blue'].flatMap((channel) => [
    [
      `${channel}Exposure`,
      `Adjusts exposure of the ${channel} channel in stops. Each additional stop doubles its values.`,
    ],
    [
      `${channel}Offset`,
      `Adds a constant value to the ${channel} channel, shifting its black level along with brighter values.`,
    ],
    [`${channel}Gamma`, `Adjusts midtone brightness in the ${channel} channel without changing its black endpoint.`],
  ])
  return Object.fromEntries(texts) as Record<string, string>
}

function hueRangeHelp(): Record<string, string> {
  const texts = COLOR_CORRECTION_HUE_RANGES.flatMap((range) => {
    const colors = range.toLowerCase()
    return [
      [`hue${range}`, `Shifts the hue of source ${colors} toward neighboring colors.`],
      [`sat${range}`, `Increases or decreases the saturation of source ${colors}.`],
      [`lum${range}`, `Brightens or darkens source ${colors} without targeting other color ranges.`],
    ]
  })
  return Object.fromEntries(texts) as Record<string, string>
}

const COLOR_TRANSFORM_PARAM_HELP = {
  inputSpace: "Selects the color space in which the layer's colors are read. Automatic uses the working space.",
  outputSpace: 'Selects the color space to which the colors are converted.',
  direction: 'Selects whether the transform is applied or undone.',
  interpolation: 'Selects how values between the entries of the table are calculated. Best suits most files.',
  file: 'Selects the file that holds the color transform. It is stored in the project.',
  mix: HELP_MIX,
}

export const COLOUR_HELP: HelpTable = {
  'average-color': {
    center: 'Sets the center of the area whose colors are averaged.',
    width: 'Sets the width of the averaged area, in pixels.',
    height: 'Sets the height of the averaged area, in pixels.',
    preserveAlpha: "Keeps the layer's own transparency. When off, the color fills the whole layer.",
    blend: HELP_BLEND_WITH_ORIGINAL,
  },
  recolor: {
    hue: 'Sets the hue that the whole layer takes on.',
    saturation: 'Sets how strong the new color is. At 0, the layer becomes gray.',
    lightness: 'Brightens or darkens the recolored layer.',
    amount: 'Sets how far colors move toward the new one. At 0, the layer is unchanged.',
  },
  threshold: {
    level: 'Sets the brightness that separates black from white.',
    feather: 'Softens the step between black and white.',
    channelMode: 'Selects whether the brightness is compared, which gives black and white, or each color channel.',
    invert: 'Exchanges black and white.',
  },
  invert: {
    channel: 'Selects which values are inverted.',
    blend: HELP_BLEND_WITH_ORIGINAL,
  },
  'swap-channels': {
    takeAlpha: "Selects which of the layer's values becomes its transparency.",
    takeRed: "Selects which of the layer's values becomes its red channel.",
    takeGreen: "Selects which of the layer's values becomes its green channel.",
    takeBlue: "Selects which of the layer's values becomes its blue channel.",
  },
  'swap-hsv': {
    takeAlpha: "Selects which of the layer's values becomes its transparency.",
    takeHue: "Selects which of the layer's values becomes its hue.",
    takeSaturation: "Selects which of the layer's values becomes its saturation.",
    takeValue: "Selects which of the layer's values becomes its brightness.",
  },
  'color-ramp': {
    ramp: 'Sets the colors that replace the tones of the layer, from its darkest to its brightest.',
    smoothness:
      'Sets how gradually neighboring colors blend. At 0%, they meet in hard edges; at 100%, they blend evenly.',
    offset: 'Moves the gradient along the tones. Animate this value to make the colors cycle.',
    multiply: 'Sets how many times the gradient runs through the tones. At 100%, it runs once.',
    extension: 'Selects what tones beyond the ends of the gradient show.',
    blend: HELP_BLEND_WITH_ORIGINAL,
  },
  'leave-color': {
    amount: 'Sets how much color is removed from everything else. At 100, the rest becomes gray.',
    colorToLeave: 'Sets the color that remains.',
    tolerance: 'Sets how similar colors must be to remain. Higher values keep more of them.',
    edgeSoftness: 'Sets how gradually the remaining colors pass into gray.',
    matchColors: 'Selects whether colors are compared as a whole or only by their hue, whatever their brightness.',
  },
  quantize: { level: 'Sets the number of steps in each color channel. Lower values make broader areas of flat color.' },
  'levels-rgba': {
    channel: 'Selects which channel is shown for editing. The settings of all channels apply.',
    ...levelsHelp(),
  },
  curves: {
    channel: 'Selects which curve is shown for editing. All curves apply.',
    rgbCurve: 'Maps the tones of all three color channels. Raise the curve to brighten, lower it to darken.',
    redCurve: 'Maps the tones of the red channel. Raise the curve for more red, lower it for more cyan.',
    greenCurve: 'Maps the tones of the green channel. Raise the curve for more green, lower it for more magenta.',
    blueCurve: 'Maps the tones of the blue channel. Raise the curve for more blue, lower it for more yellow.',
    alphaCurve: "Maps the layer's transparency. Raise the curve to make it more opaque.",
    blend: HELP_BLEND_WITH_ORIGINAL,
  },
  'brightness-contrast': {
    brightness: 'Brightens or darkens the layer while keeping pure black and white.',
    contrast: 'Increases or reduces the difference between dark and bright areas.',
  },
  'black-white': {
    reds: 'Sets how bright reds become in the gray image.',
    yellows: 'Sets how bright yellows become in the gray image.',
    greens: 'Sets how bright greens become in the gray image.',
    cyans: 'Sets how bright cyans become in the gray image.',
    blues: 'Sets how bright blues become in the gray image.',
    magentas: 'Sets how bright magentas become in the gray image.',
    tint: 'Colors the gray image.',
    tintColor: 'Sets the color of the tint. Black and white stay as they are.',
  },
  'cc-toner': {
    tones: 'Selects how many colors the tones of the layer are mapped to.',
    highlights: 'Sets the color of the brightest tones.',
    brights: 'Sets the color of tones between the midtones and the highlights.',
    midtones: 'Sets the color of the middle tones.',
    darktones: 'Sets the color of tones between the shadows and the midtones.',
    shadows: 'Sets the color of the darkest tones.',
    blend: HELP_BLEND_WITH_ORIGINAL,
  },
  exposure: {
    channels: 'Selects whether all color channels are adjusted together or each on its own.',
    exposure: 'Adjusts exposure in stops. Each additional stop doubles the light.',
    offset: 'Adds a constant value, shifting the black level along with brighter values.',
    gamma: 'Adjusts midtone brightness without changing the black endpoint.',
    ...channelExposureHelp(),
  },
  'hue-saturation': {
    hue: 'Shifts all colors around the color wheel.',
    saturation: 'Strengthens or weakens all colors. At -100, the layer becomes gray.',
    lightness: 'Moves all colors toward white or black.',
  },
  levels: {
    inBlack: 'Sets the input value mapped to black. Higher values clip more shadow detail.',
    inWhite: 'Sets the input value mapped to white. Lower values clip more highlight detail.',
    gamma: 'Adjusts the midtones while keeping the black and white endpoints fixed.',
    outBlack: 'Sets the darkest output value. Raise it to lift the shadows.',
    outWhite: 'Sets the brightest output value. Lower it to reduce the highlights.',
  },
  lut: COLOR_TRANSFORM_PARAM_HELP,
  'ocio-colorspace': COLOR_TRANSFORM_PARAM_HELP,
  'ocio-display': {
    ...COLOR_TRANSFORM_PARAM_HELP,
    display: 'Selects the display for which the colors are prepared. Automatic uses the default of the configuration.',
    view: "Selects how the display renders the colors. Automatic uses the display's default.",
    invert: 'Undoes the transform, from display colors back to the input space.',
  },
  'ocio-look': {
    ...COLOR_TRANSFORM_PARAM_HELP,
    look: 'Selects the look of the color configuration to apply. With none, the effect does nothing.',
  },
  'ocio-file': {
    ...COLOR_TRANSFORM_PARAM_HELP,
    workingSpace: 'Selects the color space that the file expects. Automatic applies the file without a conversion.',
  },
  'color-correction': {
    temperature:
      'Makes colors warmer or cooler. Positive values shift them toward orange, negative values toward blue.',
    tint: 'Balances green and magenta. Positive values shift colors toward magenta, negative values toward green.',
    exposure: 'Adjusts exposure in stops. Each additional stop doubles the light.',
    contrast: 'Increases or reduces the difference between dark and bright areas.',
    highlights: 'Brightens or darkens only the bright areas. Lower it to recover detail in them.',
    shadows: 'Brightens or darkens only the dark areas. Raise it to reveal detail in them.',
    whites: 'Moves the brightest tones.',
    blacks: 'Moves the darkest tones.',
    texture: 'Emphasizes or softens fine detail such as skin, hair and fabric.',
    clarity: 'Emphasizes or softens broader shapes, mostly in the midtones.',
    dehaze: 'Removes haze by deepening contrast and color. Negative values add haze.',
    vibrance: 'Strengthens weak colors more than those that are already strong.',
    saturation: 'Strengthens or weakens all colors equally. At -100, the layer becomes gray.',
    ...hueRangeHelp(),
    hueVsHue: 'Shifts individual hues. Raise or lower the curve at the hue to change.',
    hueVsSat: 'Changes the saturation of individual hues. Raise the curve at a hue to strengthen it.',
    hueVsLum: 'Changes the brightness of individual hues. Raise the curve at a hue to brighten it.',
    lumVsSat: 'Changes saturation by brightness, for example to calm colors in the shadows.',
    satVsSat: 'Changes saturation by how strong colors already are.',
    satVsLum: 'Changes brightness by how strong colors are.',
    shadowWheel: 'Tints the dark areas. The direction selects the hue, the distance from the center its strength.',
    shadowLum: 'Brightens or darkens the dark areas.',
    midWheel: 'Tints the midtones. The direction selects the hue, the distance from the center its strength.',
    midLum: 'Brightens or darkens the midtones.',
    highWheel: 'Tints the bright areas. The direction selects the hue, the distance from the center its strength.',
    highLum: 'Brightens or darkens the bright areas.',
  },
}
