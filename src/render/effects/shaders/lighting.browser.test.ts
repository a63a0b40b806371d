import { describe, expect, it } from 'vitest'
import type { EvaluatedParams } from '../../../document/records/evaluated-types.ts'
import { createEngineContext } from '../../compositor/engine/create-engine-context.ts'
import { drawEffect, type EffectJob } from '../../testing/effect-bench.ts'
import { effect } from '../../testing/layer-effects.ts'
import { bytesAt, passBench, picture, type Picture, type Pixel, pixelAt } from '../../testing/pass-bench.ts'
import { box, drawFrame, scene } from '../../testing/scene-bench.ts'

const FLOAT: EffectJob = { format: 'rgba32f' }
const CLEAR: Pixel = [0, 0, 0, 0]
type Point = readonly [x: number, y: number]

const SIDE = 101
const MIDDLE = 50
const pixelOf = (image: Picture, [x, y]: Point) => pixelAt(image, x + MIDDLE, y + MIDDLE)
const near = (pixel: readonly number[]) => pixel.map((value) => expect.closeTo(value, 1.7) as number)

/** A bright square of 21 pixels in the middle. */
const square = picture(SIDE, SIDE, (x, y) =>
  Math.max(Math.abs(x - MIDDLE), Math.abs(y - MIDDLE)) <= 10 ? [4, 2, 0, 1] : CLEAR,
)
const LAYER: Pixel = [4, 2, 0, 1]
const shadow = (alpha: number): Pixel => [0, 0, 0, alpha]
const red = { r: 1, g: 0, b: 0, a: 1 }
const rightwards = { direction: 90 }

describe('shadows', () => {
  it.each<[id: string, name: string, params: EvaluatedParams, found: [Point, Pixel][]]>([
    [
      'drop-shadow',
      'falls down to the right',
      { distance: 10 * Math.SQRT2 },
      [
        [[0, 0], LAYER],
        [[20, 20], shadow(0.5)],
        [[-15, 0], CLEAR],
      ],
    ],
    [
      'drop-shadow',
      'is soft on both sides of its edge',
      { ...rightwards, distance: 20.5, softness: 10 },
      [[[31, 0], shadow(0.25)]],
    ],
    [
      'drop-shadow',
      'alone',
      { ...rightwards, distance: 5, shadowOnly: 1, shadowColor: red },
      [
        [
          [15, 0],
          [1, 0, 0, 0.5],
        ],
        [
          [-9, 0],
          [1, 0, 0, 0],
        ],
      ],
    ],
    [
      'drop-shadow',
      'blends with what it lies under',
      { distance: 0, shadowOnly: 1, blend: 3, shadowColor: red },
      [
        [
          [0, 0],
          [4, 0, 0, 0.5],
        ],
      ],
    ],
    [
      'inner-shadow',
      'lies within the layer',
      { ...rightwards, distance: 5, softness: 0 },
      [
        [
          [-8, 0],
          [2, 1, 0, 1],
        ],
        [[-2, 0], LAYER],
        [[-12, 0], CLEAR],
      ],
    ],
    [
      'inner-shadow',
      'alone',
      { ...rightwards, distance: 5, softness: 0, shadowOnly: 1 },
      [
        [[-8, 0], shadow(0.5)],
        [[8, 0], CLEAR],
      ],
    ],
    [
      'long-shadow',
      'is drawn out',
      { ...rightwards, length: 33 },
      [
        [[11, 0], shadow(0.75)],
        [[43, 10], shadow(0.75)],
        [[44, 0], CLEAR],
        [[-11, 0], CLEAR],
      ],
    ],
    [
      'long-shadow',
      'fades',
      { ...rightwards, length: 40, fade: 1, opacity: 100 },
      [
        [[20, 0], shadow(0.75)],
        [[40, 3], shadow(0.25)],
      ],
    ],
  ])('%s %s', (id, _name, params, found) => {
    const drawn = drawEffect(id, square, params, FLOAT)
    expect(found.map(([at]) => pixelOf(drawn, at))).toEqual(found.map(([, pixel]) => near(pixel)))
  })

  it('reach as far at every resolution', () => {
    const small = picture(51, 51, (x, y) => (Math.max(Math.abs(x - 25), Math.abs(y - 25)) <= 5 ? [1, 1, 1, 1] : CLEAR))
    const half = { ...FLOAT, resolution: 0.5 }
    const dropped = drawEffect('drop-shadow', small, { ...rightwards, distance: 20 }, half)
    expect([30, 31, 40, 41].map((x) => pixelAt(dropped, x, 25)[3])).toEqual([1, 0.5, 0.5, 0])
    const long = drawEffect('long-shadow', small, { ...rightwards, length: 20 }, half)
    expect([31, 40, 41].map((x) => pixelAt(long, x, 25)[3])).toEqual([0.75, 0.75, 0])
  })

  it('of thin lines have no gaps, however long they are', () => {
    const line = picture(900, 12, (x, y) => (x === 4 && y > 3 && y < 8 ? [1, 1, 1, 1] : CLEAR))
    const drawn = drawEffect('long-shadow', line, { ...rightwards, length: 850, opacity: 100 }, FLOAT)
    const alphas = Array.from({ length: 850 }, (_, x) => pixelAt(drawn, x + 5, 6)[3]!)
    expect(Math.min(...alphas)).toBeGreaterThan(0.99)
  })

  it('come from what lies beyond the frame', () => {
    const engine = createEngineContext(passBench().gl)
    const size = { width: 20, height: 20 }
    const white = { r: 1, g: 1, b: 1, a: 1 }
    const settings = { opacity: 100, direction: 90, distance: 15, softness: 4 }
    const shaded = { effects: [effect('inner-shadow', settings)], size: { x: 140, y: 140 }, at: { x: -60, y: -60 } }
    expect(bytesAt(drawFrame(engine, scene(20, 20, [box(size, { color: white, ...shaded })])), 0, 10)).toEqual([
      255, 255, 255, 255,
    ])
    const outside = { effects: [effect('drop-shadow', settings)], size: { x: 20, y: 20 }, at: { x: -22, y: 0 } }
    const drawn = drawFrame(engine, scene(20, 20, [box(size, { color: white, ...outside })]))
    expect(bytesAt(drawn, 5, 10)).toEqual([0, 0, 0, expect.closeTo(255, -1)])
  })

  it('leave no dark rim on the lit side of soft edges', () => {
    const soft = picture(SIDE, SIDE, (x) => [1, 1, 1, Math.min(1, Math.max(0, (x - 40) / 2))])
    const drawn = drawEffect('long-shadow', soft, { ...rightwards, length: 10, opacity: 100 }, FLOAT)
    expect(pixelAt(drawn, 41, 50)).toEqual([1, 1, 1, 0.5])
  })
})

describe('lights', () => {
  const gray = picture(SIDE, SIDE, () => [0.2, 0.2, 0.2, 1])
  const plain = { colorFromSource: 0, color: red, warpSoftness: 100 }
  it('Ray Burst shines from its centre, over the layer or alone', () => {
    const drawn = drawEffect('cc-light-rays', gray, plain, FLOAT)
    // The brightness of the layer at the centre, 0.2, and 0.1 make the light.
    const [r, g] = pixelOf(drawn, [0, 0])
    expect([r! > 0.2 + 0.45 && r! < 0.2 + 0.75, g]).toEqual([true, expect.closeTo(0.2, 5)])
    const alone = drawEffect('cc-light-rays', gray, { ...plain, transfer: 0, radius: 5 }, FLOAT)
    const alphas = [0, 10, 20, 40].map((x) => pixelOf(alone, [x, 0])[3]!)
    expect(alphas).toEqual(alphas.toSorted((a, b) => b - a))
    const capped = drawEffect('cc-light-rays', gray, { ...plain, intensity: 1000, allowBrightening: 0 }, FLOAT)
    expect(pixelOf(capped, [0, 0])[0]).toBe(1)
  })

  it('Ray Burst keeps its brightness while its centre moves over fine detail', () => {
    const stripes = picture(SIDE, SIDE, (x, y) => ((x + (y >> 2)) % 7 < 3 ? [1, 1, 1, 1] : CLEAR))
    const lights = Array.from({ length: 8 }, (_unused, x) => {
      const settings = { ...plain, transfer: 0, radius: 20, center: { x, y: 0 } }
      return pixelOf(drawEffect('cc-light-rays', stripes, settings, FLOAT), [x, 0])[3]!
    })
    expect(Math.max(...lights) / Math.min(...lights)).toBeLessThan(1.02)
  })

  it.each<[name: string, params: EvaluatedParams, at: Point, expected: Pixel]>([
    ['adds its light', { sweepIntensity: 50 }, [0, 0], [4.5, 2.5, 0.5, 1]],
    ['fades to the sides of its band', { sweepIntensity: 100, width: 10 }, [3, 0], [4.4, 2.4, 0.4, 1]],
    ['is turned', { sweepIntensity: 100, width: 10, direction: 90 }, [9, 6], LAYER],
    ['cuts the layer out', { sweepIntensity: 50, reception: 2 }, [0, 0], [1, 1, 1, 0.5]],
    ['mixes', { sweepIntensity: 50, reception: 1 }, [0, 0], [2.5, 1.5, 0.5, 1]],
    ['shines on edges', { sweepIntensity: 0, edgeIntensity: 100 }, [0, 9], [5, 3, 1, 1]],
    ['leaves the outside alone', { sweepIntensity: 100 }, [0, 12], [1, 1, 1, 0]],
  ])('Shine %s', (_name, params, at, expected) => {
    const light = { lightColor: { r: 1, g: 1, b: 1, a: 1 }, edgeIntensity: 0, ...params }
    expect(pixelOf(drawEffect('cc-light-sweep', square, light, FLOAT), at)).toEqual(near(expected))
  })
})
