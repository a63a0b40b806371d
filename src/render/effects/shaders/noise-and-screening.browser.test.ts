import { describe, expect, it } from 'vitest'
import type { EvaluatedParams } from '../../../document/records/evaluated-types.ts'
import { drawEffect, type EffectJob } from '../../testing/effect-bench.ts'
import { picture, type Picture, pixelAt } from '../../testing/pass-bench.ts'

const FLOAT: EffectJob = { format: 'rgba32f' }

const plain = (size: number, value: number, alpha = 1) => picture(size, size, () => [value, value, value, alpha])
const reds = ({ data }: Picture) => [...data.filter((_, index) => index % 4 === 0)]
const mean = (values: readonly number[]) => values.reduce((sum, value) => sum + value, 0) / values.length
const spread = (values: readonly number[]) => {
  const middle = mean(values)
  return Math.sqrt(mean(values.map((value) => (value - middle) ** 2)))
}
const near = (values: readonly number[], digits = 3) => values.map((value) => expect.closeTo(value, digits) as number)

/** What a preview at half the size should look like. */
const halved = (image: Picture) =>
  picture(image.width / 2, image.height / 2, (x, y) => {
    const four = [0, 1, 2, 3].map((i) => pixelAt(image, 2 * x + (i & 1), 2 * y + (i >> 1)))
    return [0, 1, 2, 3].map((channel) => mean(four.map((pixel) => pixel[channel]!))) as never
  })

describe('Fractal Noise', () => {
  it.each<[string, EvaluatedParams, number]>([
    ['without contrast is grey', { contrast: 0 }, 0.5],
    ['clips', { contrast: 0, brightness: 80, overflow: 0 }, 1],
    ['folds what is too bright', { contrast: 0, brightness: 80, overflow: 2 }, 0.7],
    ['folds what is too dark', { contrast: 0, brightness: -70, overflow: 2 }, 0.2],
    ['bends what is too bright', { contrast: 0, brightness: 50, overflow: 1 }, 0.5 + 0.5 * Math.tanh(1)],
    ['keeps light beyond white', { contrast: 0, brightness: 150 }, 2],
    ['is inverted last', { contrast: 0, brightness: 30, overflow: 0, invert: 1 }, 0.2],
    ['is added', { contrast: 0, blend: 1 }, 0.75],
    ['is screened', { contrast: 0, blend: 2 }, 0.625],
    ['darkens', { contrast: 0, blend: 6 }, 0.25],
    ['covers half', { contrast: 0, opacity: 50 }, 0.375],
  ])('%s', (_name, params, expected) => {
    expect(pixelAt(drawEffect('fractal-noise', plain(4, 0.25), params, FLOAT), 1, 1)).toEqual(
      near([expected, expected, expected, 1]),
    )
  })

  it.each([0, 1, 2, 3])('of type %d looks the same at half the resolution', (fractalType) => {
    const params = { fractalType, scale: 10, subInfluence: 90 }
    const full = reds(halved(drawEffect('fractal-noise', plain(128, 0), params, FLOAT)))
    const half = reds(drawEffect('fractal-noise', plain(64, 0), params, { ...FLOAT, resolution: 0.5 }))
    const differences = full.map((value, index) => value - half[index]!)
    expect(mean(differences)).toBeCloseTo(0, 1.7)
    expect(spread(differences)).toBeLessThan(0.4 * spread(full))
  })

  it('evolves, and does so by whole cells with every turn', () => {
    const at = (evolution: number) =>
      reds(drawEffect('fractal-noise', plain(16, 0), { evolution, noiseType: 0, complexity: 1 }, FLOAT))
    expect(at(359)).toEqual(at(1))
    expect(at(360)).not.toEqual(at(0))
  })
})

describe('grain', () => {
  it.each<[string, EvaluatedParams]>([
    ['grain', { intensity: 0.5 }],
    ['grain', { intensity: 0.5, softness: 0, randomSeed: 3, animateSmoothly: 1 }],
    ['patterned-noise', {}],
    ['noise-hls', { lightness: 20 }],
  ])('%s keeps brightness and alpha at every resolution, and light beyond white: %j', (id, params) => {
    const bright = 0.5
    const full = drawEffect(id, plain(64, bright, 0.5), params, { ...FLOAT, time: 0.35 })
    const half = drawEffect(id, plain(32, bright, 0.5), params, { ...FLOAT, time: 0.35, resolution: 0.5 })
    expect([mean(reds(full)), pixelAt(full, 3, 3)[3]]).toEqual(near([bright, 0.5], 1.3))
    expect(spread(reds(full))).toBeGreaterThan(0.01)
    expect(spread(reds(half)) / spread(reds(halved(full)))).toBeCloseTo(1, 0.5)
    expect(Math.max(...reds(drawEffect(id, plain(8, 3), params, FLOAT)))).toBeCloseTo(3, 0.5)
  })

  it('Grain has a new pattern 24 times a second', () => {
    const at = (time: number) => reds(drawEffect('grain', plain(16, 0.5), {}, { ...FLOAT, time }))
    expect(at(12 / 24)).toEqual(at(12.9 / 24))
    expect(at(12 / 24)).not.toEqual(at(13 / 24))
  })

  it('Noise HLS can change the hue alone', () => {
    const drawn = drawEffect(
      'noise-hls',
      picture(8, 8, () => [0.8, 0.2, 0.2, 1]),
      { hue: 100 },
      FLOAT,
    )
    const ranges = Array.from({ length: 64 }, (_, i) => pixelAt(drawn, i % 8, i >> 3).slice(0, 3)).map((rgb) => [
      Math.min(...rgb),
      Math.max(...rgb),
    ])
    expect(ranges).toEqual(ranges.map(() => near([0.2, 0.8])))
    expect(new Set(reds(drawn).map((red) => Math.round(red * 20))).size).toBeGreaterThan(5)
  })
})

describe('Halftone', () => {
  it.each([
    ['dots whose radius is the root of the ink', 0, [0.7, 0.8, 0.9], (ink: number) => 1 - (Math.PI / 2) * ink],
    ['lines as wide as there is ink', 2, [0.1, 0.3, 0.5, 0.8], (ink: number) => 1 - ink],
  ])('draws %s', (_name, screen, tones, brightness) => {
    const drawn = tones.map((tone) =>
      reds(drawEffect('halftone', plain(96, tone), { screen, cellSize: 16, contrast: 100 }, FLOAT)),
    )
    expect(drawn.map(mean)).toEqual(
      near(
        tones.map((tone) => brightness(1 - tone)),
        1.3,
      ),
    )
  })

  it.each([0, 1, 2, 3])('leaves white paper white and full ink black on screen %i', (screen) => {
    for (const dot of [0, 1]) {
      for (const tone of [0, 1]) {
        const page = plain(48, tone)
        expect(drawEffect('halftone', page, { screen, dot, cellSize: 16 }, FLOAT)).toEqual(page)
      }
    }
  })

  it('is as bright where it is too fine for a preview', () => {
    const params = { screen: 0, cellSize: 4, contrast: 100 }
    const full = mean(reds(drawEffect('halftone', plain(96, 0.7), params, FLOAT)))
    const preview = mean(reds(drawEffect('halftone', plain(24, 0.7), params, { ...FLOAT, resolution: 0.25 })))
    expect(preview).toBeCloseTo(full, 1)
  })
})

describe('Dither', () => {
  it('of 2 × 2 thresholds compares each pixel with its own', () => {
    const tone = (value: number) => drawEffect('dither', plain(2, value), { type: 0, levels: 2 })
    const pixels = (image: Picture) => [0, 1].flatMap((y) => [0, 1].map((x) => pixelAt(image, x, y)[0]))
    // The cells begin in the middle: their thresholds are 3/8 and 7/8 in the first row, 5/8 and 1/8 in the second.
    expect([0.2, 0.3, 0.5, 0.7].map((value) => pixels(tone(value)))).toEqual([
      [0, 1, 0, 0],
      [0, 1, 0, 0],
      [0, 1, 1, 0],
      [1, 1, 1, 0],
    ])
  })

  it.each([0, 1, 2, 3, 4])('of type %d keeps the mean, also in smaller previews', (type) => {
    for (const resolution of [1, 0.5]) {
      const drawn = drawEffect('dither', plain(64, 0.5), { type, levels: 2 }, { resolution })
      expect(new Set(reds(drawn))).toEqual(new Set([0, 1]))
      expect(mean(reds(drawn))).toBeCloseTo(0.5, 1.3)
    }
  })

  it('gives each cell one colour', () => {
    const ramp = picture(16, 16, (x) => [x / 15, x / 15, x / 15, 1])
    const drawn = drawEffect('dither', ramp, { pixelSize: 4 })
    const cells = Array.from({ length: 256 }, (_, i) => [i % 16, i >> 4] as const)
    expect(cells.map(([x, y]) => pixelAt(drawn, x, y)[0])).toEqual(
      cells.map(([x, y]) => pixelAt(drawn, x - (x % 4), y - (y % 4))[0]),
    )
  })
})
