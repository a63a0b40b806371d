import { describe, expect, it } from 'vitest'
import { staticProperty } from '../../../document/layers/layer-factory.ts'
import type { EvaluatedParams } from '../../../document/records/evaluated-types.ts'
import type { EffectInstance } from '../../../document/records/layer-types.ts'
import { createEngineContext } from '../../compositor/engine/create-engine-context.ts'
import { COLOR_CASES } from '../../testing/color-cases.ts'
import { defaultValues, drawEffect, effectDefinition } from '../../testing/effect-bench.ts'
import { passBench, picture, type Picture, type Pixel, pixelAt } from '../../testing/pass-bench.ts'
import { box, drawFrame, scene } from '../../testing/scene-bench.ts'
import { TELLING_EFFECTS, tellingValue } from '../../testing/telling-settings.ts'
import { BUILTIN_EFFECTS } from '../catalogue/builtin-effects.ts'
import { curvePath, sampleCurve } from '../catalogue/curve-values.ts'
import { limitRampStops } from './color-ramp-shader.ts'

const BEYOND: Pixel = [3, -0.25, 0.4, 1]

function drawPixel(id: string, params: EvaluatedParams, given: Pixel, format: 'rgba8' | 'rgba32f', runsAll = false) {
  const input = picture(1, 1, () => given)
  return pixelAt(drawEffect(id, input, params, { format, runsAll }), 0, 0)
}

const near = (pixel: Pixel, tolerance: number) =>
  pixel.map((value) => expect.closeTo(value, -Math.log10(2 * tolerance * Math.max(1, Math.abs(value)))) as number)

/** Where passes are likely to be neutral. */
const SETTINGS: readonly EvaluatedParams[] = [{}, { blend: 100 }, { amount: 0 }]

describe('colour effects', () => {
  it.each(COLOR_CASES)('$effect: $name', ({ effect, params, given, standard, float }) => {
    expect(drawPixel(effect, params, given, 'rgba8')).toEqual(near(standard, 0.0045))
    expect(drawPixel(effect, params, given, 'rgba32f')).toEqual(near(float, 3e-5))
  })

  it('bring out detail without a rim at the border of a shape', () => {
    const dot = picture(16, 16, (x, y) =>
      x >= 12 ? [0, 0, 0, 0] : x === 5 && y === 5 ? [1, 1, 1, 1] : [0.4, 0.4, 0.4, 1],
    )
    const drawn = drawEffect('color-correction', dot, { texture: 100, clarity: 100 }, { format: 'rgba32f' })
    expect(pixelAt(drawn, 11, 14)).toEqual(near([0.4, 0.4, 0.4, 1], 1e-5))
    expect(pixelAt(drawn, 6, 5)[0]).toBeLessThan(0.36)
    expect(pixelAt(drawn, 5, 5)[0]).toBeGreaterThan(1.5)
  })

  it.each(TELLING_EFFECTS.filter(({ passes }) => passes.some(({ keepsAlpha }) => keepsAlpha)))(
    'leave the alpha alone when they say so: $id',
    (definition) => {
      const input = picture(4, 4, (x, y) => [x / 3, y / 3, 0.4, 1 - y / 5])
      const params = Object.fromEntries(definition.params.map((param) => [param.id, tellingValue(definition, param)]))
      const alphas = ({ data }: Picture) => data.filter((_value, i) => i % 4 === 3)
      for (const format of ['rgba8', 'rgba32f'] as const) {
        expect(alphas(drawEffect(definition.id, input, params, { format, runsAll: true }))).toEqual(alphas(input))
      }
    },
  )

  it.each(BUILTIN_EFFECTS.filter(({ category, passes }) => category === 'Color' && passes.length > 0))(
    'leave passes out only where these copy their input: $id',
    ({ id, passes }) => {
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
    (id) => expect(drawPixel(id, {}, BEYOND, 'rgba32f', true)).toEqual(near(BEYOND, 1e-6)),
  )

  it('render a tone curve as its editor draws it', () => {
    const points = [
      [0.1, 0.2],
      [0.3, 0.9],
      [0.35, 0.4],
      [0.6, 0.5],
      [0.9, 0.95],
    ].map(([x, y]) => ({ x: x!, y: y! }))
    const levels = picture(52, 1, (x) => [x / 51, 0, 0, 1])
    const drawn = drawEffect('curves', levels, { redCurve: curvePath(...points) })
    for (let x = 0; x <= 51; x++) {
      expect(pixelAt(drawn, x, 0)[0]).toBeCloseTo(sampleCurve(points, x / 51), 2)
    }
  })

  it('give light beyond white the last colour of a ramp, and expose it without an overflow', () => {
    expect(drawPixel('color-ramp', {}, [3, 3, 3, 1], 'rgba32f')).toEqual(near([3, 3, 3, 1], 1e-5))
    const ramp = [
      { pos: 0, color: { r: 0.1, g: 0, b: 0.4, a: 1 } },
      { pos: 0.7, color: { r: 1, g: 0.9, b: 0.6, a: 1 } },
    ]
    for (const light of [1, 2]) {
      const mapped = drawPixel('color-ramp', { ramp }, [light, light, light, 1], 'rgba32f')
      expect(mapped).toEqual(near([light, 0.9 * light, 0.6 * light, 1], 1e-5))
      const repeated = drawPixel('color-ramp', { ramp, multiply: 70 }, [light, light, light, 1], 'rgba32f')
      expect(repeated).toEqual(mapped)
    }
    const light = 1e20 * 2 ** (20 / 2.2)
    expect(drawPixel('exposure', { exposure: 20 }, [1e20, 0, 0, 1], 'rgba32f')).toEqual(near([light, 0, 0, 1], 1e-4))
  })

  it('give transparent pixels their colours too, for effects that make them visible', () => {
    const size = { width: 8, height: 2 }
    const effect = (params: Record<string, number>): EffectInstance => {
      const properties = Object.entries(params).map(([id, value]) => [id, staticProperty(value)])
      return { id: 'invert', effectId: 'invert', enabled: true, params: Object.fromEntries(properties) }
    }
    const effects = [effect({}), effect({ channel: 7 })]
    const half = box(size, { size: { x: 4, y: 2 }, color: { r: 1, g: 0, b: 0, a: 1 }, effects })
    const drawn = drawFrame(createEngineContext(passBench().gl), scene(8, 2, [half]))
    expect([1, 6].map((x) => pixelAt(drawn, x, 1))).toEqual([
      [0, 1, 1, 0],
      [1, 1, 1, 1],
    ])
  })

  it('show each colour of a long ramp, and of still longer ones the first, the last and some between them', () => {
    const colors = [0, 1, 2, 3, 4, 5, 6, 7, 8].map((i) => ({ r: (i * 5) % 9, g: (i * 7) % 9, b: (i * 2) % 9, a: 8 }))
    const bands = colors.map(({ r, g, b, a }, i) => {
      return { pos: i / 9, color: { r: r / 8, g: g / 8, b: b / 8, a: a / 8 }, interpolation: 'constant' }
    })
    const levels = picture(9, 1, (x) => Array.from({ length: 4 }, (_, c) => (c === 3 ? 1 : (x + 0.5) / 9)) as never)
    const fill = { fillType: 1, stops: bands, start: { x: 0, y: 0 }, end: { x: 1, y: 0 } }
    for (const drawn of [drawEffect('color-ramp', levels, { ramp: bands }), drawEffect('fill', levels, fill)]) {
      const found = bands.map((_, x) => pixelAt(drawn, x, 0))
      expect(found).toEqual(bands.map(({ color: { r, g, b, a } }) => near([r, g, b, a], 0.005)))
    }
    const long = Array.from({ length: 11 }, (_, i) => ({ pos: i / 10, color: { r: i / 10, g: 0, b: 0, a: 1 } }))
    const { stops } = limitRampStops(long, 6)
    expect(stops.map(({ pos }) => pos)).toEqual([0, 0.2, 0.4, 0.6, 0.8, 1].map((pos) => expect.closeTo(pos) as number))
    expect(stops.map(({ color }) => color.r)).toEqual(stops.map(({ pos }) => expect.closeTo(pos) as number))
  })
})
