import { describe, expect, it } from 'vitest'
import type { EvaluatedParams } from '../../../document/records/evaluated-types.ts'
import { drawEffect, type EffectJob } from '../../testing/effect-bench.ts'
import {
  bytesAt,
  largestDifference,
  picture,
  type Picture,
  type Pixel,
  pixelAt,
  premultiplied,
} from '../../testing/pass-bench.ts'

const FLOAT: EffectJob = { format: 'rgba32f' }
const WHITE: Pixel = [1, 1, 1, 1]
const BLACK: Pixel = [0, 0, 0, 1]
const CLEAR: Pixel = [0, 0, 0, 0]

const near = (values: readonly number[], digits = 3) => values.map((value) => expect.closeTo(value, digits) as number)
const row = (image: Picture, channel: number, y: number) =>
  Array.from({ length: image.width }, (_, x) => pixelAt(image, x, y)[channel]!)
const pixelsOf = (image: Picture) =>
  Array.from({ length: image.width * image.height }, (_, i) =>
    pixelAt(image, i % image.width, Math.floor(i / image.width)),
  )

/** A bright disc with nothing around it. */
const disc = picture(48, 32, (x, y) => (Math.hypot(x - 23.5, y - 15.5) < 10 ? [4, 4, 4, 1] : CLEAR))
const gray = picture(32, 32, () => [0.5, 0.5, 0.5, 1])

describe('stylize effects', () => {
  it.each<[id: string, params: EvaluatedParams]>([
    ['twitch', { amplitude: 100, exposure: 0, frequency: 7 }],
    ['twitch', { amplitude: 100, exposure: 0, frequency: 7, continuousRgbSplit: 1, blurMode: 1 }],
    ['minimax', {}],
    ['minimax', { operation: 1, channel: 2, radius: 3 }],
    ['pixelize', { size: 7 }],
    ['pixelize', { size: 7, sharpColors: 1 }],
    ['chromatic-aberration', { amount: 20, mode: 1 }],
  ])('%s never darkens an edge: %j', (id, params) => {
    const drawn = pixelsOf(drawEffect(id, disc, params, { ...FLOAT, time: 0.37 })).filter(
      ([, , , alpha]) => alpha! > 0.02,
    )
    const brightest = drawn.map((pixel) => Math.max(...pixel.slice(0, 3)))
    expect([drawn.length > 100, Math.min(...brightest), Math.max(...brightest)]).toEqual([true, ...near([4, 4], 1.5)])
  })
})

describe('Minimax', () => {
  const dots = picture(101, 5, (x, y) => (x === 50 && y === 2 ? WHITE : BLACK))

  it.each([1, 2.5, 12, 13, 40])('widens what is bright by exactly %d pixels, without gaps', (radius) => {
    const drawn = drawEffect('minimax', dots, { radius, direction: 1 }, FLOAT)
    const reached = row(drawn, 0, 2)
    expect(reached.reduce((sum, value) => sum + value, 0)).toBeCloseTo(1 + 2 * radius, 1)
    expect(reached.slice(51 - radius, 50 + radius).every((value) => value > 0.999)).toBe(true)
    expect(row(drawn, 0, 1)).toEqual(row(dots, 0, 1))
  })

  it('widens no colour that a faint pixel has only by rounding, in light neither', () => {
    const softEdge = picture(9, 1, (x) => (x === 4 ? [1, 1, 1, 1 / 255] : x < 4 ? [0.8, 0.6, 0.6, 1] : CLEAR))
    for (const job of [{}, FLOAT]) {
      expect(Math.max(...row(drawEffect('minimax', softEdge, { radius: 3 }, job), 1, 0))).toBeCloseTo(0.6, 2)
    }
  })

  it('looks at the channels that it is asked for', () => {
    const drawn = drawEffect('minimax', dots, { radius: 1, channel: 3, direction: 2 })
    expect([bytesAt(drawn, 50, 1), bytesAt(drawn, 49, 2)]).toEqual([
      [255, 0, 0, 255],
      [0, 0, 0, 255],
    ])
    const smaller = drawEffect('minimax', disc, { radius: 3, channel: 1, operation: 1, direction: 1 }, FLOAT)
    expect([row(smaller, 3, 15).indexOf(1), pixelAt(smaller, 17, 15)[0]]).toEqual([17, 4])
    // Only the alpha grows: around the disc lies no colour.
    const larger = drawEffect('minimax', disc, { radius: 3, channel: 1, direction: 1 }, FLOAT)
    expect([row(larger, 3, 15).indexOf(1), pixelAt(larger, 12, 15)]).toEqual([11, [0, 0, 0, 1]])
  })
})

describe('Pixelize', () => {
  it('shows the mean of every cell, counted from the middle', () => {
    const stripes = picture(32, 32, (x, y) => ((x + y) % 3 === 0 ? WHITE : BLACK))
    const drawn = drawEffect('pixelize', stripes, { size: 12 }, FLOAT)
    expect([pixelAt(drawn, 16, 16)[0], pixelAt(drawn, 27, 27)[0], pixelAt(drawn, 4, 20)[0]]).toEqual(
      near([1 / 3, 1 / 3, 1 / 3]),
    )
    const quarters = drawEffect(
      'pixelize',
      picture(32, 32, (x, y) => [x < 16 ? 1 : 0, y < 16 ? 1 : 0, 0, 1]),
      { size: 16 },
    )
    expect([bytesAt(quarters, 15, 15), bytesAt(quarters, 16, 16)]).toEqual([
      [255, 255, 0, 255],
      [0, 0, 0, 255],
    ])
  })
})

describe('Dispersion', () => {
  it('moves red outward and blue inward, by its amount', () => {
    const line = picture(101, 3, (x) => (x === 50 ? WHITE : BLACK))
    const drawn = drawEffect('chromatic-aberration', line, { mode: 1, amount: 20 }, FLOAT)
    const middleOf = (channel: number) => {
      const values = row(drawn, channel, 1)
      return values.reduce((sum, value, x) => sum + value * x, 0) / values.reduce((sum, value) => sum + value, 0)
    }
    // What lies ahead is seen earlier. A colour's part of the way is a slope and then level.
    expect([middleOf(0) < 45, middleOf(1), middleOf(2) > 55]).toEqual([true, expect.closeTo(50, 0.5), true])
    const gray2 = drawEffect('chromatic-aberration', gray, { amount: 60, repeatEdge: 1 }, FLOAT)
    expect(pixelAt(gray2, 3, 9)).toEqual(near([0.5, 0.5, 0.5, 1]))
  })
})

describe('Vignette', () => {
  it('darkens the corners by its amount and leaves the middle', () => {
    const drawn = drawEffect('vignette', gray, { amount: 60, softness: 50 }, FLOAT)
    expect([pixelAt(drawn, 16, 16)[0], pixelAt(drawn, 0, 0)[0]]).toEqual(near([0.5, 0.2], 1.5))
  })
})

describe('Find Edges', () => {
  const step = picture(9, 9, (x) => (x < 4 ? [0.2, 0.2, 0.2, 1] : [0.24, 0.24, 0.24, 1]))

  it.each([
    ['Sobel', 0, 0.16],
    ['Laplace', 1, 0.04],
    ['Prewitt', 2, 0.12],
    ['Kirsch', 3, 0.6],
  ])('measures a step by %s', (_name, method, expected) => {
    const drawn = drawEffect('edge-detect', step, { method }, FLOAT)
    expect([pixelAt(drawn, 3, 4)[0], pixelAt(drawn, 1, 4)[0]]).toEqual(near([expected, 0]))
    const dark = drawEffect('edge-detect', step, { method, invert: 0, blend: 50 }, FLOAT)
    expect(pixelAt(dark, 3, 4)[0]).toBeCloseTo((1 - expected + 0.2) / 2, 3)
  })
})

describe('Bevel & Emboss', () => {
  it('lights one side of a shape and shades the other, and keeps its outline', () => {
    const square = picture(48, 48, (x, y) => (x > 11 && x < 36 && y > 11 && y < 36 ? [0.5, 0.5, 0.5, 1] : CLEAR))
    const at = (params: EvaluatedParams, x: number, y: number) =>
      pixelAt(drawEffect('emboss', square, params, FLOAT), x, y)
    const up = { size: 6, azimuth: 0 }
    // Light from the left: -cos 0 points there.
    expect([at(up, 12, 24)[0]! > 0.55, at(up, 35, 24)[0]! < 0.4, at(up, 24, 24)[0]]).toEqual([
      true,
      true,
      expect.closeTo(0.5, 4),
    ])
    expect(at({ ...up, direction: 1 }, 12, 24)[0]).toBeLessThan(0.4)
    expect([at(up, 11, 24), at(up, 12, 24)[3]]).toEqual([CLEAR, 1])
  })
})

describe('Twitch', () => {
  it('rests without amplitude', () => {
    const blocks = drawEffect('pixelize', disc, { size: 7 })
    expect(drawEffect('twitch', blocks, { amplitude: 0 }, { ...FLOAT, runsAll: true })).toEqual(blocks)
  })

  it('covers the whole layer when it is scaled to fit, and nothing around it', () => {
    const shaken = { amplitude: 100, slide: { x: 6, y: 6 }, rotation: 20, exposure: 0, scaleToFit: 1, rgbSplit: 4 }
    for (const size of [32, 20]) {
      const edge = (32 - size) / 2
      const isOnLayer = (x: number, y: number) => Math.min(x, y) >= edge && Math.max(x, y) < 32 - edge
      const square = picture(32, 32, (x, y) => (isOnLayer(x, y) ? [0.5, 0.5, 0.5, 1] : CLEAR))
      for (const time of [0.1, 0.45, 0.8, 1.3]) {
        const drawn = drawEffect('twitch', square, shaken, { ...FLOAT, time, content: { x: size, y: size } })
        expect([size, time, largestDifference(premultiplied(drawn), premultiplied(square))]).toEqual([size, time, 0])
      }
    }
  })
})
