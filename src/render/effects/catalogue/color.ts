import { identityCurvePath } from './curve-values.ts'
import { checkbox, choice, color, gradient, number, other, type EffectRecord } from './param-records.ts'

const BLACK_TO_WHITE = ['#000', '#fff'] as const
const BLACK_TO_RED = ['#000', '#f00'] as const
const BLACK_TO_GREEN = ['#000', '#0f0'] as const
const BLACK_TO_BLUE = ['#000', '#00f'] as const
const GREY_RAMP = ['#1a1a1a', '#ededed'] as const

const RGBA_SOURCES = ['Red', 'Green', 'Blue', 'Alpha', 'Luminance', 'Full On', 'Full Off']
const HSV_SOURCES = ['Hue', 'Saturation', 'Value', 'Alpha', 'Luminance', 'Full On', 'Full Off']

export const COLOUR_EFFECTS: readonly EffectRecord[] = [
  {
    id: 'recolor',
    name: 'Recolor',
    category: 'Color',
    params: [
      number('hue', 'Hue', 30, [0, 360, 1]),
      number('saturation', 'Saturation', 50, [0, 100, 1]),
      number('lightness', 'Lightness', 0, [-100, 100, 1]),
      number('amount', 'Amount', 100, [0, 100, 1]),
    ],
  },
  {
    id: 'threshold',
    name: 'Threshold',
    category: 'Color',
    params: [
      number('level', 'Level', 127, [0, 255, 1]),
      number('feather', 'Feather', 0, [0, 100, 0.5]),
      choice('channelMode', 'Channel', 0, ['Luminance', 'RGB']),
      checkbox('invert', 'Invert'),
    ],
  },
  {
    id: 'invert',
    name: 'Invert',
    category: 'Color',
    params: [
      choice('channel', 'Channel', 0, ['RGB', 'Red', 'Green', 'Blue', 'Hue', 'Saturation', 'Lightness', 'Alpha']),
      number('blend', 'Blend With Original', 0, [0, 100, 1]),
    ],
  },
  {
    id: 'swap-channels',
    name: 'Swap RGBA',
    category: 'Color',
    params: [
      choice('takeAlpha', 'Take Alpha From', 3, RGBA_SOURCES),
      choice('takeRed', 'Take Red From', 0, RGBA_SOURCES),
      choice('takeGreen', 'Take Green From', 1, RGBA_SOURCES),
      choice('takeBlue', 'Take Blue From', 2, RGBA_SOURCES),
    ],
  },
  {
    id: 'swap-hsv',
    name: 'Swap HSV',
    category: 'Color',
    params: [
      choice('takeAlpha', 'Take Alpha From', 3, HSV_SOURCES),
      choice('takeHue', 'Take Hue From', 0, HSV_SOURCES),
      choice('takeSaturation', 'Take Saturation From', 1, HSV_SOURCES),
      choice('takeValue', 'Take Value From', 2, HSV_SOURCES),
    ],
  },
  {
    id: 'color-ramp',
    name: 'Color Ramp',
    category: 'Color',
    params: [
      gradient('ramp', 'Gradient Ramp', [
        [0, [0, 0, 0]],
        [1, [1, 1, 1]],
      ]),
      number('smoothness', 'Smoothness', 100, [0, 100, 1]),
      number('offset', 'Offset', 0, [-20000, 20000, 1], { perPixel: 1 }),
      number('multiply', 'Multiply', 100, [0, 40000, 1], { perPixel: 2 }),
      choice('extension', 'Extension', 0, ['Repeat', 'Extend', 'Ping-Pong', 'Extrapolate']),
      number('blend', 'Blend With Original', 0, [0, 100, 1]),
    ],
  },
  {
    id: 'leave-color',
    name: 'Leave Color',
    category: 'Color',
    params: [
      number('amount', 'Amount to Decolor', 100, [0, 100, 0.5]),
      color('colorToLeave', 'Color To Leave', [1, 0.9, 0]),
      number('tolerance', 'Tolerance', 15, [0, 100, 0.5]),
      number('edgeSoftness', 'Edge Softness', 0, [0, 100, 0.5]),
      choice('matchColors', 'Match Colors', 0, ['Using RGB', 'Using Hue']),
    ],
  },
  {
    id: 'quantize',
    name: 'Posterize',
    category: 'Stylize',
    params: [number('level', 'Level', 7, [2, 64, 1])],
  },
  {
    id: 'levels-rgba',
    name: 'Levels RGBA',
    category: 'Color',
    params: [
      choice('channel', 'Channel', 0, ['RGB', 'Red', 'Green', 'Blue', 'Alpha'], { static: true }),
      number('rgbInputBlack', 'Input Black', 0, [0, 1, 0.001], { track: BLACK_TO_WHITE }),
      number('rgbInputWhite', 'Input White', 1, [0, 1, 0.001], { track: BLACK_TO_WHITE }),
      number('rgbGamma', 'Gamma', 1, [0.1, 10, 0.01], { track: GREY_RAMP }),
      number('rgbOutputBlack', 'Output Black', 0, [0, 1, 0.001], { track: BLACK_TO_WHITE }),
      number('rgbOutputWhite', 'Output White', 1, [0, 1, 0.001], { track: BLACK_TO_WHITE }),
      number('redInputBlack', 'Red Input Black', 0, [0, 1, 0.001], { track: BLACK_TO_RED }),
      number('redInputWhite', 'Red Input White', 1, [0, 1, 0.001], { track: BLACK_TO_RED }),
      number('redGamma', 'Red Gamma', 1, [0.1, 10, 0.01], { track: GREY_RAMP }),
      number('redOutputBlack', 'Red Output Black', 0, [0, 1, 0.001], { track: BLACK_TO_RED }),
      number('redOutputWhite', 'Red Output White', 1, [0, 1, 0.001], { track: BLACK_TO_RED }),
      number('greenInputBlack', 'Green Input Black', 0, [0, 1, 0.001], { track: BLACK_TO_GREEN }),
      number('greenInputWhite', 'Green Input White', 1, [0, 1, 0.001], { track: BLACK_TO_GREEN }),
      number('greenGamma', 'Green Gamma', 1, [0.1, 10, 0.01], { track: GREY_RAMP }),
      number('greenOutputBlack', 'Green Output Black', 0, [0, 1, 0.001], { track: BLACK_TO_GREEN }),
      number('greenOutputWhite', 'Green Output White', 1, [0, 1, 0.001], { track: BLACK_TO_GREEN }),
      number('blueInputBlack', 'Blue Input Black', 0, [0, 1, 0.001], { track: BLACK_TO_BLUE }),
      number('blueInputWhite', 'Blue Input White', 1, [0, 1, 0.001], { track: BLACK_TO_BLUE }),
      number('blueGamma', 'Blue Gamma', 1, [0.1, 10, 0.01], { track: GREY_RAMP }),
      number('blueOutputBlack', 'Blue Output Black', 0, [0, 1, 0.001], { track: BLACK_TO_BLUE }),
      number('blueOutputWhite', 'Blue Output White', 1, [0, 1, 0.001], { track: BLACK_TO_BLUE }),
      number('alphaInputBlack', 'Alpha Input Black', 0, [0, 1, 0.001], { track: BLACK_TO_WHITE }),
      number('alphaInputWhite', 'Alpha Input White', 1, [0, 1, 0.001], { track: BLACK_TO_WHITE }),
      number('alphaGamma', 'Alpha Gamma', 1, [0.1, 10, 0.01], { track: GREY_RAMP }),
      number('alphaOutputBlack', 'Alpha Output Black', 0, [0, 1, 0.001], { track: BLACK_TO_WHITE }),
      number('alphaOutputWhite', 'Alpha Output White', 1, [0, 1, 0.001], { track: BLACK_TO_WHITE }),
    ],
  },
  {
    id: 'curves',
    name: 'Curves',
    category: 'Color',
    params: [
      choice('channel', 'Channel', 0, ['RGB', 'Red', 'Green', 'Blue', 'Alpha'], { static: true }),
      other('curve', 'rgbCurve', 'RGB Curve', identityCurvePath()),
      other('curve', 'redCurve', 'Red Curve', identityCurvePath()),
      other('curve', 'greenCurve', 'Green Curve', identityCurvePath()),
      other('curve', 'blueCurve', 'Blue Curve', identityCurvePath()),
      other('curve', 'alphaCurve', 'Alpha Curve', identityCurvePath()),
      number('blend', 'Blend with Original', 0, [0, 100, 1]),
    ],
  },
  {
    id: 'brightness-contrast',
    name: 'Brightness & Contrast',
    category: 'Color',
    params: [number('brightness', 'Brightness', 0, [-150, 150, 1]), number('contrast', 'Contrast', 0, [-100, 100, 1])],
  },
  {
    id: 'black-white',
    name: 'Black & White',
    category: 'Color',
    params: [
      number('reds', 'Reds', 40, [-200, 300, 1]),
      number('yellows', 'Yellows', 60, [-200, 300, 1]),
      number('greens', 'Greens', 40, [-200, 300, 1]),
      number('cyans', 'Cyans', 60, [-200, 300, 1]),
      number('blues', 'Blues', 20, [-200, 300, 1]),
      number('magentas', 'Magentas', 80, [-200, 300, 1]),
      checkbox('tint', 'Tint'),
      color('tintColor', 'Tint Color', [0.89, 0.84, 0.75]),
    ],
  },
  {
    id: 'cc-toner',
    name: 'Tint',
    category: 'Color',
    params: [
      choice('tones', 'Tones', 0, ['Duotone', 'Tritone', 'Pentone']),
      color('highlights', 'Highlights', [1, 1, 1]),
      color('brights', 'Brights', [0.89, 0.84, 0.75]),
      color('midtones', 'Midtones', [0.78, 0.71, 0.63]),
      color('darktones', 'Darktones', [0.66, 0.6, 0.5]),
      color('shadows', 'Shadows', [0, 0, 0]),
      number('blend', 'Blend w. Original', 0, [0, 100, 1]),
    ],
  },
  {
    id: 'exposure',
    name: 'Exposure',
    category: 'Color',
    params: [
      choice('channels', 'Channels', 0, ['Master', 'Individual Channels']),
      number('exposure', 'Exposure', 0, [-20, 20, 0.01]),
      number('offset', 'Offset', 0, [-1, 1, 0.0001]),
      number('gamma', 'Gamma Correction', 1, [0.1, 10, 0.01]),
      number('redExposure', 'Red Exposure', 0, [-20, 20, 0.01]),
      number('redOffset', 'Red Offset', 0, [-1, 1, 0.0001]),
      number('redGamma', 'Red Gamma', 1, [0.1, 10, 0.01]),
      number('greenExposure', 'Green Exposure', 0, [-20, 20, 0.01]),
      number('greenOffset', 'Green Offset', 0, [-1, 1, 0.0001]),
      number('greenGamma', 'Green Gamma', 1, [0.1, 10, 0.01]),
      number('blueExposure', 'Blue Exposure', 0, [-20, 20, 0.01]),
      number('blueOffset', 'Blue Offset', 0, [-1, 1, 0.0001]),
      number('blueGamma', 'Blue Gamma', 1, [0.1, 10, 0.01]),
    ],
  },
  {
    id: 'hue-saturation',
    name: 'Hue/Saturation',
    category: 'Color',
    params: [
      number('hue', 'Hue', 0, [-180, 180, 1]),
      number('saturation', 'Saturation', 0, [-100, 100, 1]),
      number('lightness', 'Lightness', 0, [-100, 100, 1]),
    ],
  },
  {
    id: 'levels',
    name: 'Levels',
    category: 'Color',
    params: [
      number('inBlack', 'Input Black', 0, [0, 1, 0.01], { track: BLACK_TO_WHITE }),
      number('inWhite', 'Input White', 1, [0, 1, 0.01], { track: BLACK_TO_WHITE }),
      number('gamma', 'Gamma', 1, [0.1, 4, 0.01], { track: GREY_RAMP }),
      number('outBlack', 'Output Black', 0, [0, 1, 0.01], { track: BLACK_TO_WHITE }),
      number('outWhite', 'Output White', 1, [0, 1, 0.01], { track: BLACK_TO_WHITE }),
    ],
  },
]
