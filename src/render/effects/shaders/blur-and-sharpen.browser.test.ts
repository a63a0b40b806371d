import { describe, expect, it } from 'vitest'
import type { EvaluatedParams } from '../../../document/records/evaluated-types.ts'
import { drawEffect, type EffectJob } from '../../testing/effect-bench.ts'
import { bytesAt, picture, type Picture, type Pixel, pixelAt } from '../../testing/pass-bench.ts'

const FLOAT: EffectJob = { format: 'rgba32f' }
const WHITE: Pixel = [1, 1, 1, 1]
const BLACK: Pixel = [0, 0, 0, 1]
const CLEAR: Pixel = [0, 0, 0, 0]

/** A white column in the dark, in the middle of 601. */
const line = picture(601, 1, (x) => (x === 300 ? WHITE : BLACK))
const dot = picture(21, 21, (x, y) => (x === 10 && y === 10 ? WHITE : BLACK))
/** White up to column 20, then nothing. */
const edge = picture(41, 3, (x) => (x <= 20 ? WHITE : CLEAR))

const row = (image: Picture, channel: number, y = 0) =>
  Array.from({ length: image.width }, (_, x) => pixelAt(image, x, y)[channel]!)
const column = (image: Picture, x: number) => Array.from({ length: image.height }, (_, y) => pixelAt(image, x, y)[0]!)
const sum = (values: readonly number[]) => values.reduce((total, value) => total + value, 0)
const nonZero = (values: readonly number[]) => values.filter((value) => value > 1e-6).length

describe('Gaussian Blur', () => {
  it.each([
    [1, 2],
    [12, 2],
    [24, 2],
    [60, 0],
    [60, 2],
    [60, 3],
    [150, 1],
  ])('of radius %d is half as wide as that, without steps or gaps, at quality %d', (radius, quality) => {
    const weights = row(drawEffect('gaussian-blur', line, { radius, quality }, FLOAT), 0)
    const variance = sum(weights.map((weight, x) => weight * (x - 300) ** 2))
    expect(sum(weights)).toBeCloseTo(1, 4)
    expect(Math.sqrt(variance) / (radius / 2)).toBeCloseTo(1, 1.5)
    const half = weights.slice(0, 301)
    expect(half.every((weight, x) => x === 0 || weight >= half[x - 1]! - 1e-6)).toBe(true)
    const steepest = Math.max(...half.map((weight, x) => weight - (half[x - 1] ?? 0)))
    expect(steepest).toBeLessThan(0.002 + (1.05 * 0.242) / (radius / 2) ** 2)
  })

  it('keeps the colour of soft edges, and their shape when the edge repeats', () => {
    const soft = drawEffect('gaussian-blur', edge, { radius: 10 })
    expect(bytesAt(soft, 24, 1).slice(0, 3)).toEqual([255, 255, 255])
    expect(sum(row(soft, 3, 1).slice(20, 22))).toBeCloseTo(1, 1.9)
    expect(row(drawEffect('gaussian-blur', edge, { radius: 10, repeatEdge: 1 }), 3)).toEqual(row(edge, 3))
  })

  it('spreads what 8 bits cannot hold, so that a gradient has no bands, but leaves plain colours alone', () => {
    const half = picture(64, 64, (x) => (x < 32 ? [0.2, 0.2, 0.2, 1] : [56 / 255, 56 / 255, 56 / 255, 1]))
    const soft = drawEffect('gaussian-blur', half, { radius: 24 })
    const exact = drawEffect('gaussian-blur', half, { radius: 24 }, FLOAT)
    const mean = (image: Picture, x: number) => sum(column(image, x)) / 64
    for (let x = 0; x < 64; x++) expect(Math.abs(mean(soft, x) - mean(exact, x)) * 255).toBeLessThan(0.35)
    const plain = picture(32, 32, () => [0.2, 0.4, 0.6, 0.8])
    expect(drawEffect('gaussian-blur', plain, { radius: 60 })).toEqual(
      drawEffect('gaussian-blur', plain, { radius: 0 }),
    )
  })
})

describe('blurs', () => {
  it.each<[string, string, EvaluatedParams]>([
    ['gaussian-blur', 'alone', {}],
    ['cc-cross-blur', 'alone', {}],
    ['fast-box-blur', 'alone', { radius: 3 }],
    ['channel-blur', 'of the alpha alone', { alphaBlur: 12 }],
    ['directional-blur', 'along the edge', { direction: 60 }],
    ['radial-blur', 'round the middle', { amount: 90 }],
    ['zoom-blur', 'outward', { amount: 100 }],
  ])('never darken an edge, and keep light beyond white: %s %s', (id, _name, params) => {
    const bright = picture(41, 41, (x, y) => (x <= 20 && y > 10 ? [4, 4, 4, 1] : CLEAR))
    const drawn = drawEffect(id, bright, params, FLOAT)
    const pixels = Array.from({ length: 41 * 41 }, (_, index) => pixelAt(drawn, index % 41, Math.floor(index / 41)))
    const reds = pixels.filter(([, , , alpha]) => alpha! > 0.01).map(([red]) => red!)
    expect([Math.min(...reds), Math.max(...reds)]).toEqual([4, 4].map((v) => expect.closeTo(v, 3) as number))
    const partly = pixels.filter(([, , , alpha]) => alpha! > 0.1 && alpha! < 0.9).length
    expect(partly).toBeGreaterThan(10)
  })

  it('Directional Blur starts along the vertical', () => {
    const drawn = drawEffect('directional-blur', dot, { length: 4 }, FLOAT)
    expect([nonZero(column(drawn, 10)), nonZero(row(drawn, 0, 10))]).toEqual([13, 1])
    const turned = drawEffect('directional-blur', dot, { length: 4, direction: 90 }, FLOAT)
    expect([nonZero(column(turned, 10)), nonZero(row(turned, 0, 10))]).toEqual([1, 13])
  })

  it('Fast Box Blur averages boxes that grow smoothly, without gaps where they are wide', () => {
    const of = (params: EvaluatedParams) => drawEffect('fast-box-blur', line, { dimensions: 1, ...params }, FLOAT)
    const ninths = row(of({ radius: 1 }), 0).slice(297, 304)
    expect(ninths.map((weight) => Math.round(weight * 9))).toEqual([0, 1, 2, 3, 2, 1, 0])
    expect(row(of({ radius: 0.5 }), 0)[300]).toBeCloseTo((1 + 2 * 0.25) / 4, 5)
    const wide = row(of({ radius: 100, quality: 0 }), 0)
    expect(Math.max(...wide.map((weight, x) => Math.abs(weight - (wide[x - 1] ?? 0))))).toBeLessThan(3e-4)
  })

  it.each(['gaussian-blur', 'fast-box-blur'])('%s is as wide in a smaller picture', (id) => {
    const variance = (resolution: number) => {
      const weights = row(drawEffect(id, line, { radius: 40, dimensions: 1 }, { ...FLOAT, resolution }), 0)
      return sum(weights.map((weight, x) => weight * ((x - 300) / resolution) ** 2))
    }
    expect(variance(0.25) / variance(1)).toBeCloseTo(1, 1.6)
  })

  it('Channel Blur leaves the channels sharp that it is not asked for', () => {
    const drawn = drawEffect('channel-blur', line, { redBlur: 40, greenBlur: 3 }, FLOAT)
    expect(pixelAt(drawn, 300, 0)[2]).toBeCloseTo(1, 2)
    expect(pixelAt(drawn, 299, 0)[2]).toBeLessThan(1e-3)
    const variance = (channel: number) => sum(row(drawn, channel).map((weight, x) => weight * (x - 300) ** 2))
    expect([variance(0) / 400, variance(1) / 2.25].every((share) => Math.abs(share - 1) < 0.15)).toBe(true)
  })

  it.each([
    ['Blend', 0, 0.5],
    ['Add', 1, 1],
    ['Screen', 2, 0.75],
    ['Lighten', 3, 0.5],
  ])('Cross Blur can %s its two halves', (_name, transfer, alpha) => {
    const half = picture(9, 9, () => [1, 1, 1, 0.5])
    const drawn = pixelAt(drawEffect('cc-cross-blur', half, { transfer, radiusX: 2, radiusY: 2 }, FLOAT), 4, 4)
    expect(drawn[3]).toBeCloseTo(alpha, 5)
  })

  it('round or towards a centre follow circles or rays', () => {
    const rings = picture(41, 41, (x, y) => (Math.hypot(x - 20, y - 20) < 10 ? WHITE : BLACK))
    const turned = drawEffect('radial-blur', rings, { amount: 360 }, FLOAT)
    expect([pixelAt(turned, 20, 13)[0], pixelAt(turned, 34, 20)[0]]).toEqual(
      [1, 0].map((v) => expect.closeTo(v, 2) as number),
    )
    const zoomed = drawEffect('zoom-blur', rings, { amount: 100 }, FLOAT)
    // The disc ends at 9.5. A point at 15 sees it from where its distance is divided by 1.58 up to the end, at 2.
    expect(pixelAt(zoomed, 35, 20)[0]).toBeCloseTo(0.42, 1.5)
    const inward = drawEffect('zoom-blur', rings, { amount: -100 }, FLOAT)
    expect([pixelAt(inward, 35, 20)[0], pixelAt(inward, 27, 20)[0]! < 0.6]).toEqual([0, true])
    const far = drawEffect('radial-blur', rings, { type: 1, amount: 100 }, FLOAT)
    expect(pixelAt(far, 39, 20)[0]).toBeCloseTo(0.5, 1.5)
  })
})

describe('sharpening', () => {
  /** Grey on the left, lighter on the right, nothing from column 30 on. */
  const step = picture(40, 21, (x) => (x < 15 ? [0.4, 0.4, 0.4, 1] : x < 30 ? [0.6, 0.6, 0.6, 1] : CLEAR))

  it.each<[string, EvaluatedParams]>([
    ['sharpen', { amount: 100 }],
    ['unsharp-mask', { amount: 100, radius: 4 }],
    ['unsharp-mask', { amount: 100, radius: 8, mode: 1, quality: 0 }],
    ['detail-sharpen', {}],
  ])('%s brings out steps of lightness but not the silhouette', (id, params) => {
    const drawn = drawEffect(id, step, params, FLOAT)
    const [dark, light] = [pixelAt(drawn, 14, 10)[0]!, pixelAt(drawn, 15, 10)[0]!]
    expect(dark).toBeLessThan(0.39)
    expect(dark + light).toBeCloseTo(1, 4)
    expect(pixelAt(drawn, 29, 10)).toEqual([0.6, 0.6, 0.6, 1].map((v) => expect.closeTo(v, 5) as number))
    expect(row(drawn, 3)).toEqual(row(step, 3))
  })

  it('leaves steps below the threshold alone', () => {
    expect(drawEffect('unsharp-mask', step, { threshold: 60 })).toEqual(drawEffect('unsharp-mask', step, { amount: 0 }))
  })

  it('High-Pass Filter shows detail round a middle grey', () => {
    const drawn = drawEffect('high-pass-filter', step, { radius: 4 }, FLOAT)
    expect(pixelAt(drawn, 2, 10)).toEqual([0.5, 0.5, 0.5, 1].map((v) => expect.closeTo(v, 4) as number))
    expect(pixelAt(drawn, 14, 10)[0]! + pixelAt(drawn, 15, 10)[0]!).toBeCloseTo(1, 4)
    expect(pixelAt(drawn, 14, 10)[0]).toBeLessThan(0.45)
    expect(pixelAt(drawn, 35, 10)).toEqual([0, 0, 0, 0])
  })
})
