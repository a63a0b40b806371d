import { describe, expect, it } from 'vitest'
import type { EvaluatedParams } from '../../../document/evaluation/frame-types.ts'
import type { PathValue } from '../../../document/records/value-types.ts'
import { defaultValues, drawEffect, effectDefinition } from '../../testing/effect-bench.ts'
import { picture, type Pixel, pixelAt } from '../../testing/pass-bench.ts'
import { limitRampStops } from './color-ramp-shader.ts'
import { COLOUR_PASSES } from './colour.ts'
import { COLOUR_CORRECTION_PASSES } from './colour-correction.ts'

type Case = [id: string, params: EvaluatedParams, given: Pixel, standard: Pixel, float?: Pixel]

const NOT_IN_RANGE: Pixel = [3, -0.25, 0.5, 1]
const HALF_RED: Pixel = [1, 0, 0, 0.5]
const GREY: Pixel = [0.6, 0.6, 0.6, 1]
const WHITE: Pixel = [1, 1, 1, 1]

const curve = (...points: [x: number, y: number][]): PathValue => ({
  closed: false,
  vertices: points.map(([x, y]) => ({ p: { x, y }, in: { x: 0, y: 0 }, out: { x: 0, y: 0 } })),
})
const ramp = (...colors: Pixel[]) =>
  colors.map(([r, g, b, a], index) => ({ pos: index / (colors.length - 1), color: { r, g, b, a } }))
const THREE_COLOURS = ramp([1, 0, 0, 1], [0, 1, 0, 1], [0, 0, 1, 1])

/** What single pixels become in standard and in float frames, which are the same unless a fifth pixel says otherwise. */
const CASES: readonly Case[] = [
  // Hue 120 and saturation 0.5 at the pixel's own lightness.
  ['recolor', { hue: 120 }, GREY, [0.4, 0.8, 0.4, 1]],
  ['recolor', { hue: -90, saturation: 100, amount: 50 }, GREY, [0.6, 0.4, 0.8, 1]],
  ['recolor', { amount: 0 }, HALF_RED, HALF_RED],
  ['threshold', { channelMode: 1 }, HALF_RED, HALF_RED],
  ['threshold', { level: 127 }, [127 / 255, 127 / 255, 127 / 255, 1], [0, 0, 0, 1]],
  ['threshold', { level: 153, feather: 50, invert: 1 }, GREY, [0.5, 0.5, 0.5, 1]],
  ['invert', { channel: 4 }, [1, 0, 0, 1], [0, 1, 1, 1]],
  ['invert', { channel: 6 }, [0, 0, 0.5, 1], [0.5, 0.5, 1, 1]],
  ['invert', { channel: 7, blend: 50 }, [1, 0, 0, 0.8], HALF_RED],
  ['swap-channels', { takeAlpha: 0, takeRed: 4, takeGreen: 5, takeBlue: 3 }, HALF_RED, [0.299, 1, 0.5, 1]],
  ['swap-hsv', { takeSaturation: 6 }, [0.8, 0.4, 0.2, 0.5], [0.8, 0.8, 0.8, 0.5]],
  ['swap-hsv', { takeHue: 6, takeAlpha: 5 }, [0.2, 0.4, 0.8, 0.5], [0.8, 0.2, 0.2, 1]],
  ['color-ramp', { ramp: THREE_COLOURS }, WHITE, [0, 0, 1, 1]],
  ['color-ramp', { ramp: THREE_COLOURS, multiply: 500 }, [0.2, 0.2, 0.2, 1], [0, 0, 1, 1]],
  ['color-ramp', { ramp: THREE_COLOURS, smoothness: 0 }, [0.2, 0.2, 0.2, 0.5], [1, 0, 0, 0.5]],
  ['color-ramp', { ramp: THREE_COLOURS, smoothness: 0 }, [0.3, 0.3, 0.3, 0.5], [0, 1, 0, 0.5]],
  ['color-ramp', { ramp: ramp([0, 1, 0, 1]).map((s) => ({ ...s, pos: 0.5 })) }, GREY, [0, 1, 0, 1]],
  ['color-ramp', { ramp: THREE_COLOURS, extension: 2, multiply: 250 }, GREY, [0, 1, 0, 1]],
  ['color-ramp', { ramp: 'broken', blend: 50 }, [0, 0, 0.5, 1], [0.0285, 0.0285, 0.2785, 1]],
  ['leave-color', {}, [1, 0.9, 0, 1], [1, 0.9, 0, 1]],
  ['leave-color', { amount: 50 }, [0, 0, 1, 1], [0.057, 0.057, 0.557, 1]],
  ['leave-color', { matchColors: 1, tolerance: 5 }, [0.5, 0.45, 0, 1], [0.5, 0.45, 0, 1]],
  ['quantize', { level: 2 }, [0.49, 0.51, 1, 0.5], [0, 1, 1, 0.5]],
  ['levels-rgba', { greenInputWhite: 0.5, rgbGamma: 2 }, [0.25, 0.0625, 0, 1], [0.5, 0.5, 0, 1]],
  ['levels-rgba', { alphaOutputWhite: 0.5, blueOutputBlack: 1, blueOutputWhite: 0 }, WHITE, [1, 1, 0, 0.5]],
  ['levels', { gamma: 2, outBlack: 1, outWhite: 0 }, [0.25, 1, 0, 0.5], [0.5, 0, 1, 0.5]],
  ['levels', { inBlack: 0.6, inWhite: 0.5 }, [0.4, 0.8, 0, 1], [0, 1, 0, 1], [-200, 200, -600, 1]],
  ['levels', { inWhite: 0.5 }, NOT_IN_RANGE, [1, 0, 1, 1], [6, -0.5, 1, 1]],
  ['curves', { rgbCurve: curve([0, 0], [0.5, 0.75], [1, 1]) }, [0.5, 0, 1, 0.5], [0.75, 0, 1, 0.5]],
  ['curves', { redCurve: curve([0, 1], [1, 0]), blend: 50 }, HALF_RED, [0.5, 0, 0, 0.5]],
  ['curves', { alphaCurve: curve([0, 0], [1, 0.5]) }, WHITE, [1, 1, 1, 0.5]],
  ['curves', { greenCurve: curve([0.25, 0.25], [0.75, 0.5]) }, WHITE, [1, 0.5, 1, 1], [1, 0.625, 1, 1]],
  ['brightness-contrast', { brightness: 150 }, [0.25, 0, 1, 0.5], [0.5, 0, 1, 0.5]],
  ['brightness-contrast', { contrast: -100 }, [0, 0, 0, 1], [0.4029, 0.4029, 0.4029, 1], [0.4025, 0.4025, 0.4025, 1]],
  ['black-white', {}, HALF_RED, [0.4, 0.4, 0.4, 0.5]],
  ['black-white', { tint: 1, tintColor: { r: 1, g: 0.5, b: 0, a: 1 } }, [0, 1, 1, 1], [1, 0.6, 0.2, 1]],
  ['cc-toner', { highlights: { r: 1, g: 0, b: 0, a: 1 }, blend: 50 }, GREY, [0.6, 0.3, 0.3, 1]],
  ['cc-toner', { tones: 1 }, [0.25, 0.25, 0.25, 1], [0.39, 0.355, 0.315, 1]],
  ['cc-toner', { tones: 2 }, [0.75, 0.75, 0.75, 1], [0.89, 0.84, 0.75, 1]],
  ['exposure', { exposure: 2.2 }, [0.25, 0, 1, 0.5], [0.5, 0, 1, 0.5], [0.5, 0, 2, 0.5]],
  ['exposure', { channels: 1, blueGamma: 2, redExposure: -2.2 }, [1, 0.5, 0.25, 1], [0.5, 0.5, 0.5, 1]],
  ['hue-saturation', { hue: 120 }, HALF_RED, [0, 1, 0, 0.5]],
  ['hue-saturation', { saturation: -100, lightness: 25 }, [0, 1, 0, 1], [0.75, 0.75, 0.75, 1]],
  ['hue-saturation', { hue: 180 }, [2, 0, 0, 1], [0, 1, 1, 1], [0, 2, 2, 1]],
]

function drawPixel(id: string, params: EvaluatedParams, given: Pixel, format: 'rgba8' | 'rgba32f', runsAll = false) {
  const input = picture(1, 1, () => given)
  return pixelAt(drawEffect(id, input, params, { format, runsAll }), 0, 0)
}

const near = (pixel: Pixel, tolerance: number) =>
  pixel.map((value) => expect.closeTo(value, -Math.log10(2 * tolerance * Math.max(1, Math.abs(value)))) as number)

/** Where passes are likely to be neutral. */
const SETTINGS: readonly EvaluatedParams[] = [{}, { blend: 100 }, { amount: 0 }]

describe('colour effects', () => {
  it.each(CASES)('%s %o', (id, params, given, standard, float = standard) => {
    expect(drawPixel(id, params, given, 'rgba8')).toEqual(near(standard, 0.0045))
    expect(drawPixel(id, params, given, 'rgba32f')).toEqual(near(float, 1e-4))
  })

  it.each(Object.entries({ ...COLOUR_PASSES, ...COLOUR_CORRECTION_PASSES }))(
    'leave passes out only where these copy their input: %s',
    (id, passes) => {
      const input = picture(4, 4, (x, y) => [x * 0.8 - 0.4, y / 3, 0.4, 1 - y / 4])
      for (const params of SETTINGS) {
        const values = { ...defaultValues(effectDefinition(id)), ...params }
        if (!passes.every(({ isNeutral }) => isNeutral?.(values))) continue
        const floats = drawEffect(id, input, params, { format: 'rgba32f', runsAll: true })
        floats.data.forEach((value, index) => expect(value).toBeCloseTo(input.data[index]!, 5))
        expect(drawEffect(id, input, params, { runsAll: true })).toEqual(drawEffect(id, input, params))
      }
    },
  )

  it.each(['swap-hsv', 'hue-saturation', 'levels-rgba', 'curves', 'color-correction', 'exposure'])(
    'keep what float colours have beyond white and black: %s',
    (id) => expect(drawPixel(id, {}, NOT_IN_RANGE, 'rgba32f', true)).toEqual(near(NOT_IN_RANGE, 1e-6)),
  )

  it('map light beyond white by the slope of the ramp, and expose it without an overflow', () => {
    expect(drawPixel('color-ramp', {}, [3, 3, 3, 1], 'rgba32f')).toEqual(near([3, 3, 3, 1], 1e-5))
    const light = 1e20 * 2 ** (20 / 2.2)
    expect(drawPixel('exposure', { exposure: 20 }, [1e20, 0, 0, 1], 'rgba32f')).toEqual(near([light, 0, 0, 1], 1e-4))
  })

  it('keep the first, the last and four colours between them of long ramps', () => {
    const long = ramp(...Array.from({ length: 11 }, (_, index): Pixel => [index / 10, 0, 0, 1]))
    const { stops } = limitRampStops(long)
    expect(stops.map(({ pos }) => pos)).toEqual([0, 0.2, 0.4, 0.6, 0.8, 1].map((pos) => expect.closeTo(pos) as number))
    expect(stops.map(({ color }) => color.r)).toEqual(stops.map(({ pos }) => expect.closeTo(pos) as number))
  })
})
