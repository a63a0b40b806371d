/*
 * Turns a compact table of expected pixels into a flat list of cases, one for each row. The rows
 * are grouped by effect and written with shared pixels and small helpers for greys, curves and
 * ramps; the last step adds the effect's key to each row and fills in a float result that was left
 * out. Nothing is rendered or compared here: the expected values are constants or plain arithmetic
 * that uses none of the effects' own code.
 */
import type { EvaluatedParams } from '../../document/records/evaluated-types.ts'
import type { PathValue } from '../../document/records/value-types.ts'
import type { Pixel } from './pass-bench.ts'

// What the colour effects make of single pixels. Their tests and the self-check page for graphics cards use it.

export interface ColorCase {
  /**
   * The key of the row's group in `ROWS`. Names may repeat between effects, as 'alpha' and 'float
   * colours' do, so only both together identify a case.
   */
  effect: string
  /** Says in a few words what the pixel shows; unique within the effect. */
  name: string
  /** Parameters that aren't given have their defaults. */
  params: EvaluatedParams
  /**
   * Red, green, blue and alpha, with colour not multiplied by alpha. Channels may lie outside 0 to
   * 1.
   */
  given: Pixel
  /**
   * In frames that hold 0 to 1. The input counts as clamped before the effect runs: for a red of 4
   * the luminance is 0.299, not 1.196 cut down to 1.
   */
  standard: Pixel
  /** In float frames. */
  float: Pixel
}

/**
 * The fifth item is given only where float frames differ from standard ones, be it by values out
 * of range or by another transfer curve.
 */
type Row = [name: string, params: EvaluatedParams, given: Pixel, standard: Pixel, float?: Pixel]

const BLACK: Pixel = [0, 0, 0, 1]
/**
 * Four 8-bit steps of blue, too little to count as a hue. A lightness of 20 therefore lifts all
 * three channels by 0.2, whereas it turns a blue of 0.4 into 0.8 and leaves red and green at 0.
 */
const NOISE: Pixel = [0, 0, 4 / 255, 1]
const GRAY: Pixel = [0.6, 0.6, 0.6, 1]
const WHITE: Pixel = [1, 1, 1, 1]
const RED: Pixel = [1, 0, 0, 1]
/**
 * Red exceeds alpha, which premultiplied colour can't do, so a wrong multiplication by alpha shows
 * up as 0.6 instead of 1.
 */
const HALF_RED: Pixel = [1, 0, 0, 0.6]
/**
 * One channel above the range, one below and one within. An input white of 0.5 doubles them to 6,
 * -0.5 and 0.8 in float frames; standard frames give 1, 0 and 0.8.
 */
const BEYOND: Pixel = [3, -0.25, 0.4, 1]

const gray = (value: number): Pixel => [value, value, value, 1]
/**
 * An open path whose points have handles of zero length. Float frames follow the slope past the
 * last point: from (0.25, 0.25) to (0.75, 0.5) it is 0.5, so white becomes 0.5 + 0.25 * 0.5 =
 * 0.625, while standard frames stay at 0.5.
 */
const curve = (...points: [x: number, y: number][]): PathValue => ({
  closed: false,
  vertices: points.map(([x, y]) => ({ p: { x, y }, in: { x: 0, y: 0 }, out: { x: 0, y: 0 } })),
})
/**
 * Spaces the stops evenly from 0 to 1. A single colour lands at 0, as the divisor is at least 1;
 * otherwise 0 / 0 would make its position NaN.
 */
const ramp = (...colors: Pixel[]) =>
  colors.map(([r, g, b, a], index) => ({ pos: index / Math.max(1, colors.length - 1), color: { r, g, b, a } }))
/**
 * Stops at 0, 0.5 and 1. Multiplied by 250 percent, a grey of 0.6 reaches 1.5, which the way back
 * folds to 0.5, green. Going on past the end, 1.5 lies twice the distance from green to blue,
 * hence [0, -1, 2].
 */
const RED_GREEN_BLUE = ramp(RED, [0, 1, 0, 1], [0, 0, 1, 1])

/**
 * The power part of the sRGB curve without its straight piece near black, so it holds only for
 * values above about 0.04.
 */
const toLinear = (value: number) => ((value + 0.055) / 1.055) ** 2.4
/**
 * Holds above about 0.0031; 0 would give -0.055. The contrast rows stay clear of that, with 0.135
 * and about 0.039. Their float results use a plain power of 2.2 instead, so the two expectations
 * differ slightly even within 0 to 1.
 */
const fromLinear = (value: number) => 1.055 * value ** (1 / 2.4) - 0.055
/** Three neighbours share the hue of pure red, so that it turns only as far as all of them do. */
const REDS = { hueReds: 180, hueOranges: 180, hueMagentas: 180 }

/**
 * Parameters that a row leaves out take the effect's defaults, so changing a default can change
 * what a row must expect, above all one with `{}`. A blend of 50 averages result and original:
 * inverting an alpha of 0.8 gives 0.2, and the mean is 0.5. Where roots are taken of float
 * colours, the sign is kept, so -4 becomes -2.
 */
const ROWS: Readonly<Record<string, readonly Row[]>> = {
  recolor: [
    ['keeps the lightness', { hue: 120 }, GRAY, [0.4, 0.8, 0.4, 1]],
    ['turns hues around', { hue: -90, saturation: 100, amount: 50 }, GRAY, [0.6, 0.4, 0.8, 1]],
    ['at 0', { amount: 0 }, HALF_RED, HALF_RED],
  ],
  threshold: [
    ['by channel', { channelMode: 1 }, HALF_RED, HALF_RED],
    ['at the level', { level: 51 }, gray(0.2), BLACK],
    ['in the soft band', { level: 153, feather: 50, invert: 1 }, GRAY, gray(0.50002)],
  ],
  invert: [
    ['colours', {}, [1, 0, 0.2, 0.6], [0, 1, 0.8, 0.6]],
    ['float colours', {}, [3, 0, 0, 1], [0, 1, 1, 1], [-2, 1, 1, 1]],
    ['hue', { channel: 4 }, RED, [0, 1, 1, 1]],
    ['lightness', { channel: 6 }, [0, 0, 0.6, 1], [0.4, 0.4, 1, 1]],
    ['half of alpha', { channel: 7, blend: 50 }, [1, 0, 0, 0.8], [1, 0, 0, 0.5]],
  ],
  'swap-channels': [
    ['all', { takeAlpha: 0, takeRed: 4, takeGreen: 5, takeBlue: 3 }, HALF_RED, [0.299, 1, 0.6, 1]],
    ['luminance of float colours', { takeRed: 4 }, [4, 0, 0, 1], [0.299, 0, 0, 1], [1.196, 0, 0, 1]],
  ],
  'swap-hsv': [
    ['without saturation', { takeSaturation: 6 }, [0.8, 0.4, 0.2, 0.6], [0.8, 0.8, 0.8, 0.6]],
    ['without hue, opaque', { takeHue: 6, takeAlpha: 5 }, [0.2, 0.4, 0.8, 0.6], [0.8, 0.2, 0.2, 1]],
  ],
  'color-ramp': [
    ['ends at white', { ramp: RED_GREEN_BLUE }, WHITE, [0, 0, 1, 1]],
    ['ends each repetition', { ramp: RED_GREEN_BLUE, multiply: 500 }, gray(0.2), [0, 0, 1, 1]],
    ['below the middle of two stops', { ramp: RED_GREEN_BLUE, smoothness: 0 }, [0.2, 0.2, 0.2, 0.6], [1, 0, 0, 0.6]],
    ['above the middle of two stops', { ramp: RED_GREEN_BLUE, smoothness: 0 }, [0.4, 0.4, 0.4, 0.6], [0, 1, 0, 0.6]],
    ['with one stop', { ramp: ramp([0, 1, 0, 1]) }, GRAY, [0, 1, 0, 1]],
    ['there and back', { ramp: RED_GREEN_BLUE, extension: 2, multiply: 250 }, GRAY, [0, 1, 0, 1]],
    ['goes on beyond white', { ramp: RED_GREEN_BLUE, extension: 3 }, gray(1.5), [0, 0, 1, 1], [0, -1, 2, 1]],
    ['without a ramp', { ramp: 'broken', blend: 50 }, [0, 0, 1, 1], [0.057, 0.057, 0.557, 1]],
  ],
  'leave-color': [
    ['keeps the colour', {}, [1, 0.9, 0, 1], [1, 0.9, 0, 1]],
    ['fades others', { amount: 50 }, [0, 0, 1, 1], [0.057, 0.057, 0.557, 1]],
    ['keeps the hue', { matchColors: 1, tolerance: 5 }, [0.4, 0.36, 0, 1], [0.4, 0.36, 0, 1]],
  ],
  quantize: [['at two levels', { level: 2 }, [0.49, 0.51, 1, 0.6], [0, 1, 1, 0.6]]],
  'levels-rgba': [
    ['all before each', { greenInputWhite: 0.5, rgbGamma: 2 }, [0.36, 0.04, 0, 1], [0.6, 0.4, 0, 1]],
    ['alpha', { alphaOutputWhite: 0.6, blueOutputBlack: 1, blueOutputWhite: 0 }, WHITE, [1, 1, 0, 0.6]],
    ['float colours', { rgbGamma: 2 }, [4, -4, 0, 1], [1, 0, 0, 1], [2, -2, 0, 1]],
  ],
  levels: [
    ['turned over', { gamma: 2, outBlack: 1, outWhite: 0 }, [0.36, 1, 0, 0.6], [0.4, 0, 1, 0.6]],
    ['without a range', { inBlack: 0, inWhite: 0 }, [0.4, 0.8, 0, 1], [1, 1, 0, 1], [400, 800, 0, 1]],
    ['float colours', { inWhite: 0.5 }, BEYOND, [1, 0, 0.8, 1], [6, -0.5, 0.8, 1]],
  ],
  curves: [
    ['through three points', { rgbCurve: curve([0, 0], [0.6, 0.8], [1, 1]) }, [0.6, 0, 1, 0.6], [0.8, 0, 1, 0.6]],
    ['half of the original', { redCurve: curve([0, 1], [1, 0]), blend: 50 }, HALF_RED, [0.5, 0, 0, 0.6]],
    ['alpha', { alphaCurve: curve([0, 0], [1, 0.6]) }, WHITE, [1, 1, 1, 0.6]],
    ['beyond their ends', { greenCurve: curve([0.25, 0.25], [0.75, 0.5]) }, WHITE, [1, 0.5, 1, 1], [1, 0.625, 1, 1]],
  ],
  'brightness-contrast': [
    ['bright', { brightness: 150 }, [0.36, 0, 1, 0.6], [0.6, 0, 1, 0.6]],
    ['bright float colours', { brightness: 150 }, [4, -4, 0, 1], [1, 0, 0, 1], [2, -2, 0, 1]],
    ['soft black', { contrast: -100 }, BLACK, gray(fromLinear(0.135)), gray(0.135 ** (1 / 2.2))],
    [
      'hard grey',
      { contrast: 100 },
      gray(0.4),
      gray(fromLinear(3 * toLinear(0.4) - 0.36)),
      gray((3 * 0.4 ** 2.2 - 0.36) ** (1 / 2.2)),
    ],
  ],
  'black-white': [
    ['red', {}, HALF_RED, [0.4, 0.4, 0.4, 0.6]],
    ['tinted', { tint: 1, tintColor: { r: 1, g: 0.5, b: 0, a: 1 } }, [0, 1, 1, 1], [1, 0.6, 0.2, 1]],
  ],
  'cc-toner': [
    ['two tones', { highlights: { r: 1, g: 0, b: 0, a: 1 }, blend: 50 }, GRAY, [0.6, 0.3, 0.3, 1]],
    ['three tones', { tones: 1 }, gray(0.2), [0.312, 0.284, 0.252, 1]],
    ['five tones', { tones: 2 }, gray(0.8), [0.912, 0.872, 0.8, 1]],
  ],
  exposure: [
    ['by a stop', { exposure: 1 }, [0.2, 0, 0.4, 0.6], [0.2 * 2 ** (1 / 2.2), 0, 0.4 * 2 ** (1 / 2.2), 0.6]],
    ['by channel', { channels: 1, blueGamma: 2, redExposure: -2.2 }, [0.8, 0.4, 0.36, 1], [0.4, 0.4, 0.6, 1]],
    ['with an offset', { offset: 0.25 }, BLACK, gray(0.25 ** (1 / 2.2))],
  ],
  'hue-saturation': [
    ['hue', { hue: 120 }, HALF_RED, [0, 1, 0, 0.6]],
    ['saturation and lightness', { saturation: -100, lightness: 30 }, [0, 1, 0, 1], gray(0.8)],
    ['lightness of dark colours', { lightness: 20 }, [0, 0, 0.4, 1], [0, 0, 0.8, 1]],
    ['lightness of the noise in black', { lightness: 20 }, NOISE, [0.2, 0.2, 0.2 + 4 / 255, 1]],
    ['hue of float colours', { hue: 180 }, [2, 0, 0, 1], [0, 1, 1, 1], [0, 2, 2, 1]],
  ],
  'color-correction': [
    ['exposure', { exposure: 1 }, gray(0.2), gray(0.4), gray(0.2 * 2 ** (1 / 2.2))],
    ['temperature', { temperature: 100 }, WHITE, [1, 1, 0.75, 1], [1.25, 1, 0.75, 1]],
    ['highlights', { highlights: -100 }, WHITE, WHITE, gray(2 ** (-1 / 2.2))],
    ['vibrance', { vibrance: 100 }, [0.6, 0.4, 0.4, 1], [0.725984, 0.365984, 0.365984, 1]],
    ['hue of one range', { hueReds: 180 }, RED, [0.5, 1, 0, 1]],
    ['hue of all ranges', REDS, RED, [0, 1, 1, 1]],
    ['as far as it is opaque', REDS, HALF_RED, [0.4, 0.6, 0.6, 0.6], [0, 1, 1, 0.6]],
    ['saturation of a range', { satGreens: -100 }, [0, 1, 0, 1], gray(0.5)],
    ['lightness of a range', { lumBlues: 100 }, [0, 0, 1, 1], [0.4, 0.4, 1, 1]],
    ['the noise in black has no hue', { lumBlues: 100 }, NOISE, NOISE],
    ['greys have no hue', { satReds: 100, lumReds: 100, hueVsLum: curve([0, 1], [1, 1]) }, GRAY, GRAY],
    ['hue by hue', { hueVsHue: curve([0, 1], [0.5, 0.5], [1, 0]) }, RED, [0, 1, 1, 1]],
    ['saturation by hue', { hueVsSat: curve([0, 0], [1, 0.2]) }, RED, gray(0.5)],
    ['lightness by saturation', { satVsLum: curve([0, 0.75], [1, 0.75]) }, [0.4, 0.2, 0, 0.2], [0.6, 0.3, 0, 0.2]],
    ['wheel of the shadows', { shadowWheel: { x: 0, y: 7 } }, BLACK, [0.25, 0, 0, 1], [0.25, -0.25, -0.25, 1]],
    ['light of the highlights', { highLum: -100 }, WHITE, gray(0.75)],
  ],
}

/**
 * The default applies when a row has no fifth item, and `float` is then the very same array as
 * `standard`. Shared pixels such as `RED` also appear in several cases, so a user must not change
 * a pixel in place. Cases keep the order of the table.
 */
export const COLOR_CASES: readonly ColorCase[] = Object.entries(ROWS).flatMap(([effect, rows]) =>
  rows.map(([name, params, given, standard, float = standard]) => ({ effect, name, params, given, standard, float })),
)
