import { INVERT_PASS, SHIFT_CHANNELS_PASS, SWAP_HSV_PASS } from '../shaders/channel-shaders.ts'
import { GRADIENT_MAP_PASS } from '../shaders/color-ramp-shader.ts'
import { CURVES_PASSES } from '../shaders/curve-shaders.ts'
import {
  BRIGHTNESS_CONTRAST_PASS,
  EXPOSURE_PASS,
  LEVELS_INDIVIDUAL_PASS,
  LEVELS_PASS,
} from '../shaders/tone-shaders.ts'
import {
  BLACK_WHITE_PASS,
  COLORIZE_PASS,
  HUE_SATURATION_PASS,
  LEAVE_COLOR_PASS,
  POSTERIZE_PASS,
  THRESHOLD_PASS,
  TONER_PASS,
} from '../shaders/toning-shaders.ts'
import { identityCurvePath } from './curve-values.ts'
import { checkbox, choice, color, gradient, number, other, type EffectRecord } from './param-records.ts'
import { HELP_BLEND_WITH_ORIGINAL } from './shared-help.ts'

const BLACK_TO_WHITE = ['#000', '#fff'] as const
const BLACK_TO_RED = ['#000', '#f00'] as const
const BLACK_TO_GREEN = ['#000', '#0f0'] as const
const BLACK_TO_BLUE = ['#000', '#00f'] as const
const GRAY_RAMP = ['#1a1a1a', '#ededed'] as const

const RGBA_SOURCES = ['Red', 'Green', 'Blue', 'Alpha', 'Luminance', 'Full On', 'Full Off']
const HSV_SOURCES = ['Hue', 'Saturation', 'Value', 'Alpha', 'Luminance', 'Full On', 'Full Off']

export const COLOR_EFFECTS: readonly EffectRecord[] = [
  {
    id: 'recolor',
    name: 'Recolor',
    category: 'Color',
    inDisplayColors: true,
    params: [
      number('hue', 'Hue', 30, [0, 360, 1], {
        isEndless: true,
        tooltip: 'Sets the hue that the whole layer takes on.',
      }),
      number('saturation', 'Saturation', 50, [0, 100, 1], {
        tooltip: 'Sets how strong the new color is. At 0, the layer becomes gray.',
      }),
      number('lightness', 'Lightness', 0, [-100, 100, 1], { tooltip: 'Brightens or darkens the recolored layer.' }),
      number('amount', 'Amount', 100, [0, 100, 1], {
        tooltip: 'Sets how far colors move toward the new one. At 0, the layer is unchanged.',
      }),
    ],
    passes: [COLORIZE_PASS],
  },
  {
    id: 'threshold',
    name: 'Threshold',
    category: 'Color',
    inDisplayColors: true,
    params: [
      number('level', 'Level', 127, [0, 255, 1], { tooltip: 'Sets the brightness that separates black from white.' }),
      number('feather', 'Feather', 0, [0, 100, 0.5], { tooltip: 'Softens the step between black and white.' }),
      choice('channelMode', 'Channel', 0, ['Luminance', 'RGB'], {
        tooltip: 'Selects whether the brightness is compared, which gives black and white, or each color channel.',
      }),
      checkbox('invert', 'Invert', 0, { tooltip: 'Exchanges black and white.' }),
    ],
    passes: [THRESHOLD_PASS],
  },
  {
    id: 'invert',
    name: 'Invert',
    category: 'Color',
    inDisplayColors: true,
    params: [
      choice('channel', 'Channel', 0, ['RGB', 'Red', 'Green', 'Blue', 'Hue', 'Saturation', 'Lightness', 'Alpha'], {
        tooltip: 'Selects which values are inverted.',
      }),
      number('blend', 'Blend With Original', 0, [0, 100, 1], { tooltip: HELP_BLEND_WITH_ORIGINAL }),
    ],
    passes: [INVERT_PASS],
  },
  {
    id: 'swap-channels',
    name: 'Swap RGBA',
    category: 'Color',
    inDisplayColors: true,
    params: [
      choice('takeAlpha', 'Take Alpha From', 3, RGBA_SOURCES, {
        tooltip: "Selects which of the layer's values becomes its transparency.",
      }),
      choice('takeRed', 'Take Red From', 0, RGBA_SOURCES, {
        tooltip: "Selects which of the layer's values becomes its red channel.",
      }),
      choice('takeGreen', 'Take Green From', 1, RGBA_SOURCES, {
        tooltip: "Selects which of the layer's values becomes its green channel.",
      }),
      choice('takeBlue', 'Take Blue From', 2, RGBA_SOURCES, {
        tooltip: "Selects which of the layer's values becomes its blue channel.",
      }),
    ],
    passes: [SHIFT_CHANNELS_PASS],
  },
  {
    id: 'swap-hsv',
    name: 'Swap HSV',
    category: 'Color',
    inDisplayColors: true,
    params: [
      choice('takeAlpha', 'Take Alpha From', 3, HSV_SOURCES, {
        tooltip: "Selects which of the layer's values becomes its transparency.",
      }),
      choice('takeHue', 'Take Hue From', 0, HSV_SOURCES, {
        tooltip: "Selects which of the layer's values becomes its hue.",
      }),
      choice('takeSaturation', 'Take Saturation From', 1, HSV_SOURCES, {
        tooltip: "Selects which of the layer's values becomes its saturation.",
      }),
      choice('takeValue', 'Take Value From', 2, HSV_SOURCES, {
        tooltip: "Selects which of the layer's values becomes its brightness.",
      }),
    ],
    passes: [SWAP_HSV_PASS],
  },
  {
    id: 'color-ramp',
    name: 'Color Ramp',
    category: 'Color',
    inDisplayColors: true,
    params: [
      gradient(
        'ramp',
        'Gradient Ramp',
        [
          [0, [0, 0, 0]],
          [1, [1, 1, 1]],
        ],
        { tooltip: 'Sets the colors that replace the tones of the layer, from its darkest to its brightest.' },
      ),
      number('smoothness', 'Smoothness', 100, [0, 100, 1], {
        tooltip:
          'Sets how gradually neighboring colors blend. At 0%, they meet in hard edges; at 100%, they blend evenly.',
      }),
      number('offset', 'Offset', 0, [-20000, 20000, 1], {
        perPixel: 1,
        isEndless: true,
        tooltip: 'Moves the gradient along the tones. Animate this value to make the colors cycle.',
      }),
      number('multiply', 'Multiply', 100, [0, 40000, 1], {
        perPixel: 2,
        tooltip: 'Sets how many times the gradient runs through the tones. At 100%, it runs once.',
      }),
      choice('extension', 'Extension', 0, ['Repeat', 'Extend', 'Ping-Pong', 'Extrapolate'], {
        tooltip: 'Selects what tones beyond the ends of the gradient show.',
      }),
      number('blend', 'Blend With Original', 0, [0, 100, 1], { tooltip: HELP_BLEND_WITH_ORIGINAL }),
    ],
    passes: [GRADIENT_MAP_PASS],
  },
  {
    id: 'leave-color',
    name: 'Leave Color',
    category: 'Color',
    inDisplayColors: true,
    params: [
      number('amount', 'Amount to Decolor', 100, [0, 100, 0.5], {
        tooltip: 'Sets how much color is removed from everything else. At 100, the rest becomes gray.',
      }),
      color('colorToLeave', 'Color To Leave', [1, 0.9, 0], {
        isSourceColor: true,
        tooltip: 'Sets the color that remains.',
      }),
      number('tolerance', 'Tolerance', 15, [0, 100, 0.5], {
        tooltip: 'Sets how similar colors must be to remain. Higher values keep more of them.',
      }),
      number('edgeSoftness', 'Edge Softness', 0, [0, 100, 0.5], {
        tooltip: 'Sets how gradually the remaining colors pass into gray.',
      }),
      choice('matchColors', 'Match Colors', 0, ['Using RGB', 'Using Hue'], {
        tooltip: 'Selects whether colors are compared as a whole or only by their hue, whatever their brightness.',
      }),
    ],
    passes: [LEAVE_COLOR_PASS],
  },
  {
    id: 'quantize',
    name: 'Posterize',
    category: 'Stylize',
    inDisplayColors: true,
    params: [
      number('level', 'Level', 7, [2, 64, 1], {
        tooltip: 'Sets the number of steps in each color channel. Lower values make broader areas of flat color.',
      }),
    ],
    passes: [POSTERIZE_PASS],
  },
  {
    id: 'levels-rgba',
    name: 'Levels RGBA',
    category: 'Color',
    inDisplayColors: true,
    params: [
      choice('channel', 'Channel', 0, ['RGB', 'Red', 'Green', 'Blue', 'Alpha'], {
        static: true,
        tooltip: 'Selects which channel is shown for editing. The settings of all channels apply.',
      }),
      number('rgbInputBlack', 'Input Black', 0, [0, 1, 0.001], {
        track: BLACK_TO_WHITE,
        tooltip: 'Sets the combined RGB input value mapped to black. Higher values clip more low-value detail.',
      }),
      number('rgbInputWhite', 'Input White', 1, [0, 1, 0.001], {
        track: BLACK_TO_WHITE,
        tooltip: 'Sets the combined RGB input value mapped to white. Lower values clip more high-value detail.',
      }),
      number('rgbGamma', 'Gamma', 1, [0.1, 10, 0.01], {
        track: GRAY_RAMP,
        tooltip: 'Adjusts the combined RGB midtones while keeping the black and white endpoints fixed.',
      }),
      number('rgbOutputBlack', 'Output Black', 0, [0, 1, 0.001], {
        track: BLACK_TO_WHITE,
        tooltip: 'Sets the lowest output value for the combined RGB channel. Raise it to lift the darkest values.',
      }),
      number('rgbOutputWhite', 'Output White', 1, [0, 1, 0.001], {
        track: BLACK_TO_WHITE,
        tooltip: 'Sets the highest output value for the combined RGB channel. Lower it to reduce the brightest values.',
      }),
      number('redInputBlack', 'Red Input Black', 0, [0, 1, 0.001], {
        track: BLACK_TO_RED,
        tooltip: 'Sets the red input value mapped to black. Higher values clip more low-value detail.',
      }),
      number('redInputWhite', 'Red Input White', 1, [0, 1, 0.001], {
        track: BLACK_TO_RED,
        tooltip: 'Sets the red input value mapped to white. Lower values clip more high-value detail.',
      }),
      number('redGamma', 'Red Gamma', 1, [0.1, 10, 0.01], {
        track: GRAY_RAMP,
        tooltip: 'Adjusts the red midtones while keeping the black and white endpoints fixed.',
      }),
      number('redOutputBlack', 'Red Output Black', 0, [0, 1, 0.001], {
        track: BLACK_TO_RED,
        tooltip: 'Sets the lowest output value for the red channel. Raise it to lift the darkest values.',
      }),
      number('redOutputWhite', 'Red Output White', 1, [0, 1, 0.001], {
        track: BLACK_TO_RED,
        tooltip: 'Sets the highest output value for the red channel. Lower it to reduce the brightest values.',
      }),
      number('greenInputBlack', 'Green Input Black', 0, [0, 1, 0.001], {
        track: BLACK_TO_GREEN,
        tooltip: 'Sets the green input value mapped to black. Higher values clip more low-value detail.',
      }),
      number('greenInputWhite', 'Green Input White', 1, [0, 1, 0.001], {
        track: BLACK_TO_GREEN,
        tooltip: 'Sets the green input value mapped to white. Lower values clip more high-value detail.',
      }),
      number('greenGamma', 'Green Gamma', 1, [0.1, 10, 0.01], {
        track: GRAY_RAMP,
        tooltip: 'Adjusts the green midtones while keeping the black and white endpoints fixed.',
      }),
      number('greenOutputBlack', 'Green Output Black', 0, [0, 1, 0.001], {
        track: BLACK_TO_GREEN,
        tooltip: 'Sets the lowest output value for the green channel. Raise it to lift the darkest values.',
      }),
      number('greenOutputWhite', 'Green Output White', 1, [0, 1, 0.001], {
        track: BLACK_TO_GREEN,
        tooltip: 'Sets the highest output value for the green channel. Lower it to reduce the brightest values.',
      }),
      number('blueInputBlack', 'Blue Input Black', 0, [0, 1, 0.001], {
        track: BLACK_TO_BLUE,
        tooltip: 'Sets the blue input value mapped to black. Higher values clip more low-value detail.',
      }),
      number('blueInputWhite', 'Blue Input White', 1, [0, 1, 0.001], {
        track: BLACK_TO_BLUE,
        tooltip: 'Sets the blue input value mapped to white. Lower values clip more high-value detail.',
      }),
      number('blueGamma', 'Blue Gamma', 1, [0.1, 10, 0.01], {
        track: GRAY_RAMP,
        tooltip: 'Adjusts the blue midtones while keeping the black and white endpoints fixed.',
      }),
      number('blueOutputBlack', 'Blue Output Black', 0, [0, 1, 0.001], {
        track: BLACK_TO_BLUE,
        tooltip: 'Sets the lowest output value for the blue channel. Raise it to lift the darkest values.',
      }),
      number('blueOutputWhite', 'Blue Output White', 1, [0, 1, 0.001], {
        track: BLACK_TO_BLUE,
        tooltip: 'Sets the highest output value for the blue channel. Lower it to reduce the brightest values.',
      }),
      number('alphaInputBlack', 'Alpha Input Black', 0, [0, 1, 0.001], {
        track: BLACK_TO_WHITE,
        tooltip: 'Sets the alpha input value mapped to black. Higher values clip more low-value detail.',
      }),
      number('alphaInputWhite', 'Alpha Input White', 1, [0, 1, 0.001], {
        track: BLACK_TO_WHITE,
        tooltip: 'Sets the alpha input value mapped to white. Lower values clip more high-value detail.',
      }),
      number('alphaGamma', 'Alpha Gamma', 1, [0.1, 10, 0.01], {
        track: GRAY_RAMP,
        tooltip: 'Adjusts the alpha midtones while keeping the black and white endpoints fixed.',
      }),
      number('alphaOutputBlack', 'Alpha Output Black', 0, [0, 1, 0.001], {
        track: BLACK_TO_WHITE,
        tooltip: 'Sets the lowest output value for the alpha channel. Raise it to lift the darkest values.',
      }),
      number('alphaOutputWhite', 'Alpha Output White', 1, [0, 1, 0.001], {
        track: BLACK_TO_WHITE,
        tooltip: 'Sets the highest output value for the alpha channel. Lower it to reduce the brightest values.',
      }),
    ],
    passes: [LEVELS_INDIVIDUAL_PASS],
  },
  {
    id: 'curves',
    name: 'Curves',
    category: 'Color',
    inDisplayColors: true,
    params: [
      choice('channel', 'Channel', 0, ['RGB', 'Red', 'Green', 'Blue', 'Alpha'], {
        static: true,
        tooltip: 'Selects which curve is shown for editing. All curves apply.',
      }),
      other('curve', 'rgbCurve', 'RGB Curve', identityCurvePath(), {
        tooltip: 'Maps the tones of all three color channels. Raise the curve to brighten, lower it to darken.',
      }),
      other('curve', 'redCurve', 'Red Curve', identityCurvePath(), {
        tooltip: 'Maps the tones of the red channel. Raise the curve for more red, lower it for more cyan.',
      }),
      other('curve', 'greenCurve', 'Green Curve', identityCurvePath(), {
        tooltip: 'Maps the tones of the green channel. Raise the curve for more green, lower it for more magenta.',
      }),
      other('curve', 'blueCurve', 'Blue Curve', identityCurvePath(), {
        tooltip: 'Maps the tones of the blue channel. Raise the curve for more blue, lower it for more yellow.',
      }),
      other('curve', 'alphaCurve', 'Alpha Curve', identityCurvePath(), {
        tooltip: "Maps the layer's transparency. Raise the curve to make it more opaque.",
      }),
      number('blend', 'Blend with Original', 0, [0, 100, 1], { tooltip: HELP_BLEND_WITH_ORIGINAL }),
    ],
    passes: CURVES_PASSES,
  },
  {
    id: 'brightness-contrast',
    name: 'Brightness & Contrast',
    category: 'Color',
    inDisplayColors: true,
    params: [
      number('brightness', 'Brightness', 0, [-150, 150, 1], {
        tooltip: 'Brightens or darkens the layer while keeping pure black and white.',
      }),
      number('contrast', 'Contrast', 0, [-100, 100, 1], {
        tooltip: 'Increases or reduces the difference between dark and bright areas.',
      }),
    ],
    passes: [BRIGHTNESS_CONTRAST_PASS],
  },
  {
    id: 'black-white',
    name: 'Black & White',
    category: 'Color',
    inDisplayColors: true,
    params: [
      number('reds', 'Reds', 40, [-200, 300, 1], { tooltip: 'Sets how bright reds become in the gray image.' }),
      number('yellows', 'Yellows', 60, [-200, 300, 1], {
        tooltip: 'Sets how bright yellows become in the gray image.',
      }),
      number('greens', 'Greens', 40, [-200, 300, 1], { tooltip: 'Sets how bright greens become in the gray image.' }),
      number('cyans', 'Cyans', 60, [-200, 300, 1], { tooltip: 'Sets how bright cyans become in the gray image.' }),
      number('blues', 'Blues', 20, [-200, 300, 1], { tooltip: 'Sets how bright blues become in the gray image.' }),
      number('magentas', 'Magentas', 80, [-200, 300, 1], {
        tooltip: 'Sets how bright magentas become in the gray image.',
      }),
      checkbox('tint', 'Tint', 0, { tooltip: 'Colors the gray image.' }),
      color('tintColor', 'Tint Color', [0.89, 0.84, 0.75], {
        tooltip: 'Sets the color of the tint. Black and white stay as they are.',
      }),
    ],
    passes: [BLACK_WHITE_PASS],
  },
  {
    id: 'cc-toner',
    name: 'Tint',
    category: 'Color',
    inDisplayColors: true,
    params: [
      choice('tones', 'Tones', 0, ['Duotone', 'Tritone', 'Pentone'], {
        tooltip: 'Selects how many colors the tones of the layer are mapped to.',
      }),
      color('highlights', 'Highlights', [1, 1, 1], { tooltip: 'Sets the color of the brightest tones.' }),
      color('brights', 'Brights', [0.89, 0.84, 0.75], {
        tooltip: 'Sets the color of tones between the midtones and the highlights.',
      }),
      color('midtones', 'Midtones', [0.78, 0.71, 0.63], { tooltip: 'Sets the color of the middle tones.' }),
      color('darktones', 'Darktones', [0.66, 0.6, 0.5], {
        tooltip: 'Sets the color of tones between the shadows and the midtones.',
      }),
      color('shadows', 'Shadows', [0, 0, 0], { tooltip: 'Sets the color of the darkest tones.' }),
      number('blend', 'Blend w. Original', 0, [0, 100, 1], { tooltip: HELP_BLEND_WITH_ORIGINAL }),
    ],
    passes: [TONER_PASS],
  },
  {
    id: 'exposure',
    name: 'Exposure',
    category: 'Color',
    inDisplayColors: true,
    params: [
      choice('channels', 'Channels', 0, ['Master', 'Individual Channels'], {
        tooltip: 'Selects whether all color channels are adjusted together or each on its own.',
      }),
      number('exposure', 'Exposure', 0, [-20, 20, 0.01], {
        tooltip: 'Adjusts exposure in stops. Each additional stop doubles the light.',
      }),
      number('offset', 'Offset', 0, [-1, 1, 0.0001], {
        tooltip: 'Adds a constant value, shifting the black level along with brighter values.',
      }),
      number('gamma', 'Gamma Correction', 1, [0.1, 10, 0.01], {
        tooltip: 'Adjusts midtone brightness without changing the black endpoint.',
      }),
      number('redExposure', 'Red Exposure', 0, [-20, 20, 0.01], {
        tooltip: 'Adjusts exposure of the red channel in stops. Each additional stop doubles its values.',
      }),
      number('redOffset', 'Red Offset', 0, [-1, 1, 0.0001], {
        tooltip: 'Adds a constant value to the red channel, shifting its black level along with brighter values.',
      }),
      number('redGamma', 'Red Gamma', 1, [0.1, 10, 0.01], {
        tooltip: 'Adjusts midtone brightness in the red channel without changing its black endpoint.',
      }),
      number('greenExposure', 'Green Exposure', 0, [-20, 20, 0.01], {
        tooltip: 'Adjusts exposure of the green channel in stops. Each additional stop doubles its values.',
      }),
      number('greenOffset', 'Green Offset', 0, [-1, 1, 0.0001], {
        tooltip: 'Adds a constant value to the green channel, shifting its black level along with brighter values.',
      }),
      number('greenGamma', 'Green Gamma', 1, [0.1, 10, 0.01], {
        tooltip: 'Adjusts midtone brightness in the green channel without changing its black endpoint.',
      }),
      number('blueExposure', 'Blue Exposure', 0, [-20, 20, 0.01], {
        tooltip: 'Adjusts exposure of the blue channel in stops. Each additional stop doubles its values.',
      }),
      number('blueOffset', 'Blue Offset', 0, [-1, 1, 0.0001], {
        tooltip: 'Adds a constant value to the blue channel, shifting its black level along with brighter values.',
      }),
      number('blueGamma', 'Blue Gamma', 1, [0.1, 10, 0.01], {
        tooltip: 'Adjusts midtone brightness in the blue channel without changing its black endpoint.',
      }),
    ],
    passes: [EXPOSURE_PASS],
  },
  {
    id: 'hue-saturation',
    name: 'Hue/Saturation',
    category: 'Color',
    inDisplayColors: true,
    params: [
      number('hue', 'Hue', 0, [-180, 180, 1], {
        isEndless: true,
        tooltip: 'Shifts all colors around the color wheel.',
      }),
      number('saturation', 'Saturation', 0, [-100, 100, 1], {
        tooltip: 'Strengthens or weakens all colors. At -100, the layer becomes gray.',
      }),
      number('lightness', 'Lightness', 0, [-100, 100, 1], { tooltip: 'Moves all colors toward white or black.' }),
    ],
    passes: [HUE_SATURATION_PASS],
  },
  {
    id: 'levels',
    name: 'Levels',
    category: 'Color',
    inDisplayColors: true,
    params: [
      number('inBlack', 'Input Black', 0, [0, 1, 0.01], {
        track: BLACK_TO_WHITE,
        tooltip: 'Sets the input value mapped to black. Higher values clip more shadow detail.',
      }),
      number('inWhite', 'Input White', 1, [0, 1, 0.01], {
        track: BLACK_TO_WHITE,
        tooltip: 'Sets the input value mapped to white. Lower values clip more highlight detail.',
      }),
      number('gamma', 'Gamma', 1, [0.1, 4, 0.01], {
        track: GRAY_RAMP,
        tooltip: 'Adjusts the midtones while keeping the black and white endpoints fixed.',
      }),
      number('outBlack', 'Output Black', 0, [0, 1, 0.01], {
        track: BLACK_TO_WHITE,
        tooltip: 'Sets the darkest output value. Raise it to lift the shadows.',
      }),
      number('outWhite', 'Output White', 1, [0, 1, 0.01], {
        track: BLACK_TO_WHITE,
        tooltip: 'Sets the brightest output value. Lower it to reduce the highlights.',
      }),
    ],
    passes: [LEVELS_PASS],
  },
]
