import { describe, expect, it } from 'vitest'
import type { EvaluatedParams } from '../../../document/records/evaluated-types.ts'
import { drawEffect, effectDefinition, type EffectJob } from '../../testing/effect-bench.ts'
import { picture, type Picture, type Pixel, pixelAt } from '../../testing/pass-bench.ts'
import { TRANSITION_EFFECTS } from '../catalogue/transitions.ts'

const FLOAT: EffectJob = { format: 'rgba32f' }
const WHITE: Pixel = [1, 1, 1, 1]

const white = picture(40, 24, () => WHITE)
/** Grey from black on the left to beyond white on the right. */
const ramp = picture(40, 24, (x) => [x / 30, x / 30, x / 30, x < 20 ? 1 : 0.5])

const alphas = ({ data }: Picture) => data.filter((_, index) => index % 4 === 3)
const shownOf = (image: Picture) => alphas(image).reduce((sum, alpha) => sum + alpha, 0) / alphas(image).length
const alphaAt = (image: Picture, x: number, y: number) => pixelAt(image, x, y)[3]

/** With soft edges, which must not show before the first nor after the last frame. */
const SOFT: EvaluatedParams = { feather: 10, softness: 60 }

describe('transitions', () => {
  it.each(TRANSITION_EFFECTS.map(({ id }) => id))('%s leaves all at the beginning and nothing at the end', (id) => {
    expect(drawEffect(id, ramp, { ...SOFT, completion: 0 }, { ...FLOAT, runsAll: true })).toEqual({
      ...ramp,
      data: expect.toSatisfy((data: Float32Array) => data.every((value, i) => Math.abs(value - ramp.data[i]!) < 1e-4)),
    })
    const end = drawEffect(id, ramp, { ...SOFT, completion: 100 }, FLOAT)
    // That one ends with the layer's back.
    expect(Math.max(...alphas(end)) < 1e-4).toBe(id !== 'alpha-twist')
  })

  const tan = (degrees: number) => Math.tan((degrees * Math.PI) / 180)

  it.each<[string, EvaluatedParams, number]>([
    ['linear-wipe', {}, 0.3],
    ['linear-wipe', { wipeAngle: 180 }, 0.3],
    ['radial-wipe', { wipe: 2 }, (1 - tan(36) / 2) / 2],
    ['clock-wipe', { blades: 4 }, tan(27) / 2],
    ['venetian-blinds', { width: 8 }, 0.3],
    ['corruption', { blockWidth: 1, blockHeight: 1 }, 0.3],
  ])('%s has taken away what it should after three tenths: %j', (id, params, gone) => {
    const square = picture(64, 64, () => WHITE)
    expect(1 - shownOf(drawEffect(id, square, { ...params, completion: 30 }, FLOAT))).toBeCloseTo(gone, 1.6)
  })

  it('Linear Wipe goes from left to right, with an edge as smooth as a pixel', () => {
    const drawn = drawEffect('linear-wipe', white, { completion: (100 * 10.25) / 40 }, FLOAT)
    const row = [9, 10, 11].map((x) => alphaAt(drawn, x, 5))
    expect(row).toEqual([0, 0.75, 1].map((value) => expect.closeTo(value, 4) as number))
  })

  it.each([
    ['Counterclockwise', [1, 0, 1, 1]],
    ['Clockwise', [1, 1, 0, 1]],
    ['Both', [1, 0.5, 0.5, 1]],
  ])('Radial Wipe begins at the bottom and goes as its menu says: %s', (name, expected) => {
    const wipe = effectDefinition('radial-wipe')
      .params.find(({ id }) => id === 'wipe')!
      .options!.indexOf(name)
    const drawn = drawEffect('radial-wipe', white, { wipe, completion: 25 }, FLOAT)
    const quarter = (left: number, top: number) => {
      let sum = 0
      for (let y = top; y < top + 12; y++) for (let x = left; x < left + 12; x++) sum += alphaAt(drawn, x, y)!
      return sum / 144
    }
    const shown = [quarter(20, 0), quarter(20, 12), quarter(8, 12), quarter(8, 0)]
    expect(shown).toEqual(expected.map((value) => expect.closeTo(value, 0.9) as number))
  })

  it.each<[string, EvaluatedParams, number]>([
    ['iris-wipe', { roundness: 100 }, 0.75 * 0.4 * Math.hypot(64, 64)],
    ['eclipse', { glowIntensity: 0 }, 0.75 * 0.4 * Math.hypot(64, 64)],
    ['cc-jaws', { toothHeight: 0, direction: 90 }, 0.6 * 0.4 * Math.hypot(64, 64)],
    ['venetian-blinds', { width: 64, direction: 0 }, 0],
  ])('%s has the middle of its soft edge where the progress says', (id, params, edge) => {
    const square = picture(64, 64, () => WHITE)
    const drawn = drawEffect(id, square, { ...params, feather: 6, completion: 40 }, FLOAT)
    const way = id === 'venetian-blinds' ? [32, Math.round(32 - 0.6 * 32)] : [Math.round(32 + edge), 32]
    expect(alphaAt(drawn, way[0]!, way[1]!)).toBeCloseTo(0.5, 0.4)
  })

  it('Corruption removes whole blocks, the same at every resolution', () => {
    const settings = { completion: 50, blockWidth: 4, blockHeight: 4 }
    const full = drawEffect('corruption', white, settings, FLOAT)
    const small = picture(20, 12, () => WHITE)
    const half = drawEffect('corruption', small, settings, { ...FLOAT, resolution: 0.5 })
    for (let y = 0; y < 12; y++) {
      for (let x = 0; x < 20; x++) {
        expect([0, 1]).toContain(alphaAt(half, x, y))
        expect(alphaAt(half, x, y)).toBe(alphaAt(full, 2 * x, 2 * y))
      }
    }
  })

  it('Luma Dissolve starts with the darkest, or with the brightest', () => {
    const drawn = drawEffect('cc-image-wipe', ramp, { completion: 50, softness: 1 }, FLOAT)
    expect([alphaAt(drawn, 10, 0), alphaAt(drawn, 18, 0)]).toEqual([0, 1])
    const inverted = drawEffect('cc-image-wipe', ramp, { completion: 50, softness: 1, invert: 1 }, FLOAT)
    expect([alphaAt(inverted, 10, 0), alphaAt(inverted, 18, 0)]).toEqual([1, 0])
  })

  it('Card Shuffle turns the columns one after another, the left one first', () => {
    const drawn = drawEffect('card-shuffle', white, { completion: 66, columns: 4, rows: 1, randomness: 0 }, FLOAT)
    const columns = [0, 10, 20, 30].map((left) => shownOf(picture(10, 1, (x) => pixelAt(drawn, left + x, 5) as never)))
    // Each has turned by 1.5 · 0.66 less an eighth for every column before it.
    const widths = [0, 1, 2, 3].map((k) => Math.cos((Math.PI / 2) * (0.99 - k / 8)))
    expect(columns).toEqual([0, ...widths.slice(1)].map((width) => expect.closeTo(width, 1.2) as number))
  })

  it('Stretch Wipe and Alpha Twist never darken the edge of what they move', () => {
    const disc = picture(40, 24, (x, y) => (Math.hypot(x - 20, y - 12) < 8 ? [4, 4, 4, 1] : [0, 0, 0, 0]))
    const reds = (image: Picture) =>
      Array.from({ length: 40 * 24 }, (_, i) => pixelAt(image, i % 40, Math.floor(i / 40)))
        .filter(([, , , alpha]) => alpha! > 0.01)
        .map(([red]) => red!)
    const stretched = reds(drawEffect('cc-scale-wipe', disc, { completion: 10, stretch: 2 }, FLOAT))
    const twisted = reds(drawEffect('alpha-twist', disc, { completion: 25, wave: 0 }, FLOAT))
    const shade = 4 * (0.4 + 0.6 * Math.SQRT1_2)
    const range = (values: number[]) => [Math.min(...values), Math.max(...values)]
    const near = (value: number) => [value, value].map((each) => expect.closeTo(each, 3) as number)
    expect([range(stretched), range(twisted)]).toEqual([near(4), near(shade)])
  })
})
