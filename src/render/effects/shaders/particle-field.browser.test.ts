import { describe, expect, it } from 'vitest'
import type { EvaluatedParams } from '../../../document/records/evaluated-types.ts'
import { drawEffect, type EffectJob } from '../../testing/effect-bench.ts'
import { bytesAt, picture, type Picture, type Pixel, pixelAt } from '../../testing/pass-bench.ts'

const FLOAT: EffectJob = { format: 'rgba32f' }
const WHITE: Pixel = [1, 1, 1, 1]

const white = picture(160, 160, () => WHITE)
const field = (params: EvaluatedParams, input = white, job = FLOAT) => drawEffect('sand', input, params, job)
const alphaAt = (image: Picture, x: number, y: number) => pixelAt(image, Math.floor(x), Math.floor(y))[3]!
const near = (value: number, digits = 2) => expect.closeTo(value, digits) as number

/** The mean alpha of pixels whose distance from the middle lies between two numbers. */
function coverage(image: Picture, from: number, to: number): number {
  const alphas: number[] = []
  for (let y = 0; y < image.height; y++) {
    for (let x = 0; x < image.width; x++) {
      const away = Math.hypot(x + 0.5 - image.width / 2, y + 0.5 - image.height / 2)
      if (away >= from && away < to) alphas.push(alphaAt(image, x, y))
    }
  }
  return alphas.reduce((sum, alpha) => sum + alpha, 0) / alphas.length
}

describe('Particle Field', () => {
  it('has a grain in every cell, with the colour that the layer has there', () => {
    const halves = picture(160, 160, (x) => (x < 80 ? [1, 0, 0, 1] : [0, 0, 1, 0.5]))
    const drawn = field({ size: 16 }, halves, {})
    // The discs are 13.6 pixels wide.
    expect([80, 82, 88, 93, 95].map((x) => bytesAt(drawn, x, 88)[3])).toEqual([0, 128, 128, 128, 0])
    expect([bytesAt(drawn, 72, 72), bytesAt(drawn, 88, 72)]).toEqual([
      [255, 0, 0, 255],
      [0, 0, 255, 128],
    ])
  })

  it.each([
    ['Square', 0, 0.5 ** 2],
    ['Circle', 1, Math.PI * 0.25 ** 2],
    ['Diamond', 2, 2 * 0.25 ** 2],
    ['Triangle', 3, 3 * Math.sqrt(3) * 0.25 ** 2],
    ['Pentagon', 4, 5 * Math.tan(Math.PI / 5) * 0.25 ** 2],
    ['Hexagon', 5, 6 * Math.tan(Math.PI / 6) * 0.25 ** 2],
  ])('%s covers as much of a cell as it should', (_name, shape, area) => {
    expect(coverage(field({ shape, size: 20, shapeSize: 50 }), 0, 200)).toBeCloseTo(area, 2)
  })

  it('thins out by the same grains each time', () => {
    // The draws of the cells (0, 0), (1, 0) and (-1, 0) are 0, 0.5149 and 0.5906.
    const shown = (density: number) => {
      const drawn = field({ density, size: 16, evolution: density * 7 })
      return [88, 104, 72].map((x) => alphaAt(drawn, x, 88))
    }
    expect([0, 1, 51, 52, 59, 60].map(shown)).toEqual([
      [0, 0, 0],
      [1, 0, 0],
      [1, 0, 0],
      [1, 1, 0],
      [1, 1, 0],
      [1, 1, 1],
    ])
  })

  it.each([0, 1, 2, 3, 4])('loses no grain of distribution %d, however far from the centre', (distribution) => {
    const drawn = field({ distribution, size: 4, shapeSize: 60 })
    const expected = (Math.PI * 0.3 ** 2) / (distribution === 2 ? Math.sqrt(0.75) : 1)
    const rings = [0, 1, 2, 3].map((ring) => coverage(drawn, 20 * ring, 20 * ring + 20))
    expect(rings).toEqual(rings.map(() => near(expected, 1.4)))
  })

  it('places a golden spiral exactly', () => {
    const drawn = field({ distribution: 4, size: 5, shapeSize: 90 })
    const golden = Math.PI * (3 - Math.sqrt(5))
    const shown = Array.from({ length: 700 }, (_, n) => {
      const radius = 5 * Math.sqrt(n / Math.PI)
      return alphaAt(drawn, 80 + radius * Math.cos(golden * n), 80 + radius * Math.sin(golden * n))
    })
    expect(Math.min(...shown)).toBeGreaterThan(0.99)
  })

  it.each([0, 3, 4])('keeps all grains that move, in distribution %d', (distribution) => {
    // Small grains seldom meet, and none leaves the picture.
    const disc = picture(160, 160, (x, y) => (Math.hypot(x - 80, y - 80) < 45 ? WHITE : [0, 0, 0, 0]))
    const params = { distribution, size: 8, shapeSize: 30 }
    const still = coverage(field(params, disc), 0, 200)
    const moved = coverage(field({ ...params, randPosition: { x: 300, y: 300 } }, disc), 0, 200)
    expect(moved / still).toBeCloseTo(1, 1)
  })

  it('moves, grows and fades by a map', () => {
    const map = picture(160, 160, (x) => (x < 80 ? WHITE : [0, 0, 0, 1]))
    const job = { ...FLOAT, map }
    const moved = field({ mapSource: 1, size: 16, shapeSize: 50, randPosition: { x: 50, y: 0 } }, white, job)
    expect([72, 80, 88].map((x) => alphaAt(moved, x, 72))).toEqual([0, 1, 0])
    const faded = field({ mapSource: 1, size: 16, randOpacity: 100, randScale: 0 }, white, job)
    expect([alphaAt(faded, 72, 72), alphaAt(faded, 88, 72)]).toEqual([1, 0])
  })

  it('shows another layer in place of grains', () => {
    const map = picture(160, 160, (x) => (x < 80 ? [1, 0, 0, 1] : [0, 1, 0, 1]))
    const drawn = field({ shape: 6, instanceLayer: 'map', size: 32, shapeSize: 100 }, white, { map })
    expect([bytesAt(drawn, 84, 90), bytesAt(drawn, 108, 90)]).toEqual([
      [255, 0, 0, 255],
      [0, 255, 0, 255],
    ])
    expect(field({ shape: 6 }, white, {})).toEqual(white)
  })

  it('keeps the colour of soft edges', () => {
    const disc = picture(160, 160, (x, y) => (Math.hypot(x - 79.5, y - 79.5) < 50 ? [4, 4, 4, 1] : [0, 0, 0, 0]))
    const drawn = field({ sharpColors: 0, size: 16, shape: 0, shapeSize: 100 }, disc)
    const reds = Array.from({ length: 160 }, (_, x) => pixelAt(drawn, x, 70)).filter((pixel) => pixel[3]! > 0.01)
    expect([reds.length > 100, Math.min(...reds.map(([red]) => red!))]).toEqual([true, near(4)])
  })
})
