import { describe, expect, it } from 'vitest'
import { BLEND_MODE_CODES, type BlendMode } from '../../../document/records/layer-types.ts'
import { passBench, picture, pixelAt, type Pixel } from '../../testing/pass-bench.ts'
import { runEchoStep } from './accumulation-passes.ts'
import { runAdjustmentMix, runComposite } from './composite-pass.ts'
import { runMatte } from './matte-pass.ts'

const { pass, read, target, upload } = passBench()

/** One pixel as a float target, so that nothing is rounded. */
const dot = (pixel: Pixel) =>
  upload(
    picture(1, 1, () => pixel),
    'rgba32f',
  )

function blend(layer: Pixel, below: Pixel, mode: BlendMode, opacity = 1, isFloat = false): number[] {
  const output = target(1, 1, 'rgba32f')
  runComposite(pass, { layer: dot(layer), backdrop: dot(below).texture, output, mode, opacity, isFloat })
  return pixelAt(read(output), 0, 0)
}

const close = (values: readonly number[]) => values.map((value) => expect.closeTo(value, 4))

describe('blend modes', () => {
  const layer = [0.25, 0.5, 0.75, 1] as const
  const below = [0.6, 0.2, 0.5, 1] as const
  // Worked out by hand from the formulas of the W3C and of the modes that it lacks.
  const expected: Record<Exclude<BlendMode, 'dissolve'>, readonly [number, number, number]> = {
    normal: [0.25, 0.5, 0.75],
    multiply: [0.15, 0.1, 0.375],
    screen: [0.7, 0.6, 0.875],
    overlay: [0.4, 0.2, 0.75],
    add: [0.85, 0.7, 1],
    darken: [0.25, 0.2, 0.5],
    lighten: [0.6, 0.5, 0.75],
    'color-burn': [0, 0, 1 / 3],
    'linear-burn': [0, 0, 0.25],
    'color-dodge': [0.8, 0.4, 1],
    'soft-light': [0.48, 0.2, 0.5 + 0.5 * (Math.SQRT1_2 - 0.5)],
    'hard-light': [0.3, 0.2, 0.75],
    'vivid-light': [0.2, 0.2, 1],
    'linear-light': [0.1, 0.2, 1],
    'pin-light': [0.5, 0.2, 0.5],
    'hard-mix': [0, 0, 1],
    difference: [0.35, 0.3, 0.25],
    exclusion: [0.55, 0.5, 0.5],
    subtract: [0.35, 0, 0],
    divide: [1, 0.4, 2 / 3],
    'darker-color': [0.6, 0.2, 0.5],
    'lighter-color': [0.25, 0.5, 0.75],
    hue: [0.191, 0.391, 0.591],
    saturation: [0.66175, 0.16175, 0.53675],
    color: [0.1505, 0.4005, 0.6505],
    luminosity: [0.6995, 0.2995, 0.5995],
  }

  it.each(Object.entries(expected))('%s', (mode, color) => {
    expect(blend(layer, below, mode as BlendMode)).toEqual(close([...color, 1]))
    // Float frames give the same as long as nothing is brighter than white.
    const inFloat = blend(layer, below, mode as BlendMode, 1, true)
    expect(inFloat).toEqual(close(mode === 'add' ? [0.85, 0.7, 1.25, 1] : [...color, 1]))
  })

  const overLight = (mode: string, grey: number, light: number) =>
    blend([grey, grey, grey, 1], [light, light, light, 1], mode as BlendMode, 1, true)[0]!

  it.each(Object.keys(expected))('%s lets no lamp go out', (mode) => {
    for (const grey of [0, 0.5, 1]) {
      expect(overLight(mode, grey, 8)).toBeGreaterThanOrEqual(overLight(mode, grey, 1) - 1e-4)
    }
  })

  it.each(['screen', 'add', 'lighten', 'overlay', 'soft-light', 'difference', 'exclusion', 'subtract'])(
    '%s shows nothing of a black layer over a lamp',
    (mode) => expect(overLight(mode, 0, 8)).toBeCloseTo(8, 4),
  )

  it('show the layer as it is over nothing, and fade in with what lies below', () => {
    for (const mode of Object.keys(BLEND_MODE_CODES) as BlendMode[]) {
      expect(blend([0.25, 0.5, 0.75, 0.5], [1, 1, 1, 0], mode === 'dissolve' ? 'normal' : mode)).toEqual(
        close([0.25, 0.5, 0.75, 0.5]),
      )
    }
    // Half multiplied where half is covered: colour (0.5 + 0.25) / 2, weighted by its own alpha against the rest.
    expect(blend([0.5, 0.5, 0.5, 1], [0.5, 0.5, 0.5, 0.5], 'multiply')).toEqual(close([0.375, 0.375, 0.375, 1]))
  })

  it('leave everything below as it is without opacity', () => {
    for (const mode of ['normal', 'dissolve', 'difference'] as const) {
      expect(blend([1, 0, 0, 1], [0, 1, 0, 0.5], mode, 0)).toEqual(close([0, 1, 0, 0.5]))
    }
  })

  it('dissolve keeps the share of pixels that the opacity names, each as it is', () => {
    const layer64 = upload(picture(64, 64, () => [1, 0, 0, 0.5]))
    const output = target(64, 64)
    runComposite(pass, { layer: layer64, backdrop: target(64, 64).texture, output, opacity: 0.5, mode: 'dissolve' })
    const { data } = read(output)
    const alphas = data.filter((_value, index) => index % 4 === 3)
    const kept = alphas.filter((alpha) => alpha > 0)
    expect(new Set(kept).size).toBe(1)
    expect(kept[0]).toBeCloseTo(0.5, 2)
    expect(kept.length / alphas.length).toBeCloseTo(0.25, 1)
  })
})

describe('an adjustment', () => {
  const adjust = (processed: Pixel, original: Pixel, covered: number, mode: BlendMode = 'normal') => {
    const output = target(1, 1, 'rgba32f')
    const coverage = dot([0, 0, 0, covered])
    runAdjustmentMix(pass, {
      processed: dot(processed),
      original: dot(original).texture,
      coverage,
      output,
      opacity: 1,
      mode,
    })
    return pixelAt(read(output), 0, 0)
  }

  it('mixes weighted by alpha, so that transparent pixels lend no colour', () => {
    expect(adjust([1, 0, 0, 0.3], [0, 0, 0, 0], 0.5)).toEqual(close([1, 0, 0, 0.15]))
    expect(adjust([1, 0, 0, 1], [0, 0, 1, 1], 0.25)).toEqual(close([0.25, 0, 0.75, 1]))
  })

  it('blends only over what was there', () => {
    expect(adjust([0.5, 0.5, 0.5, 1], [0.5, 0.5, 0.5, 1], 1, 'multiply')).toEqual(close([0.25, 0.25, 0.25, 1]))
    expect(adjust([1, 1, 1, 1], [0, 0, 0, 0], 1, 'screen')).toEqual([0, 0, 0, 0])
  })
})

describe('a matte', () => {
  it.each([
    ['keeps as much as its alpha and opacity', {}, 0.8 * 0.5 * 0.5],
    ['turned round, keeps the rest', { inverted: true }, 0.8 * 0.75],
    ['by luminance, counts its brightness too', { byLuminance: true }, 0.8 * 0.25 * 0.7152],
  ])('%s', (_name, options, alpha) => {
    const output = target(1, 1, 'rgba32f')
    const layer = dot([0.1, 0.2, 0.3, 0.8])
    runMatte(pass, { layer, matte: dot([0, 1, 0, 0.5]).texture, output, opacity: 0.5, ...options })
    expect(pixelAt(read(output), 0, 0)).toEqual(close([0.1, 0.2, 0.3, alpha]))
  })
})

describe('echoes', () => {
  const echo = [1, 0, 0, 0.5] as const
  const before = [0, 0, 1, 0.5] as const
  it.each([
    ['add', 0, [0.5, 0, 0.5, 1]],
    ['maximum', 1, [1, 0, 1, 0.5]],
    ['minimum', 2, [0, 0, 0, 0.5]],
    ['screen', 3, [2 / 3, 0, 2 / 3, 0.75]],
    ['composite in back', 4, [1 / 3, 0, 2 / 3, 0.75]],
    ['composite in front', 5, [2 / 3, 0, 1 / 3, 0.75]],
    ['blend', 6, [0.25, 0, 0.75, 0.5]],
  ] as const)('combine echoes by %s', (_name, operator, expected) => {
    const output = target(1, 1, 'rgba32f')
    runEchoStep(pass, { echo: dot(echo), before: dot(before), output, operator, intensity: 1, weight: 0.25 })
    expect(pixelAt(read(output), 0, 0)).toEqual(close(expected))
  })
})
