import { describe, expect, it } from 'vitest'
import type { EvaluatedParams } from '../../../document/records/evaluated-types.ts'
import { defaultValues, effectDefinition } from '../../testing/effect-bench.ts'
import { picture, type Picture, pixelAt } from '../../testing/pass-bench.ts'
import { rendererBench } from '../../testing/renderer-bench.ts'
import { LENS_BLUR_PASS } from '../shaders/lens-blur-shaders.ts'
import { buildApertureKernel } from './aperture-kernel.ts'
import { LensBlurRenderer } from './lens-blur-renderer.ts'

const { tools, upload, draw } = rendererBench('rgba32f')
const renderer = new LensBlurRenderer(tools)
const denseRenderer = new LensBlurRenderer({
  ...tools,
  gl: new Proxy(tools.gl, {
    get: (gl, name) => {
      const value = Reflect.get(gl, name, gl) as unknown
      if (name === 'getExtension') return () => null
      return typeof value === 'function' ? (value.bind(gl) as unknown) : value
    },
  }),
})

function uniformsOf(params: EvaluatedParams, { width, height }: { width: number; height: number }) {
  const uniforms = LENS_BLUR_PASS.uniforms({ ...defaultValues(effectDefinition('lens-blur')), ...params }, 1, 1, 0)
  uniforms.set([1, 0, 0, 1, -width / 2, -height / 2])
  uniforms[11] = 1
  return uniforms
}

const blur = (image: Picture, params: EvaluatedParams, by = renderer) =>
  draw(by.render({ input: upload(image), uniforms: uniformsOf(params, image) }))!

/** In focus nowhere, so that each pixel works out the aperture for itself. */
const EVERYWHERE = { mode: 2, linearStart: { x: 0, y: -2e6 }, linearEnd: { x: 0, y: -1e6 } }

const point = picture(81, 81, (x, y) => (x === 40 && y === 40 ? [1, 1, 1, 1] : [0, 0, 0, 1]))
/** Colours all over, with holes. */
const patchwork = picture(90, 50, (x, y) => [(x % 7) / 6, (y % 5) / 4, (x * y) % 3, x % 11 < 3 ? 0 : (y % 4) / 3])

const largestDifference = (a: Picture, b: Picture) =>
  Math.max(...a.data.map((value, index) => Math.abs(value - b.data[index]!)))

describe('Camera Lens Blur', () => {
  it('turns a point into an even disc of the right size', () => {
    const disc = blur(point, { radius: 20, blades: 0, bloom: 1 })
    const at = (x: number, y: number) => pixelAt(disc, 40 + x, 40 + y)[0]! * Math.PI * 400
    for (const [x, y] of [
      [0, 0],
      [18, 0],
      [-13, 13],
      [0, -19],
    ] as const)
      expect(at(x, y)).toBeCloseTo(1, 3)
    for (const [x, y] of [
      [22, 0],
      [-15, 16],
      [0, -22],
    ] as const)
      expect(at(x, y)).toBe(0)
    const total = disc.data.reduce((sum, value, index) => sum + (index % 4 === 0 ? value : 0), 0)
    expect(total).toBeCloseTo(1, 4)
  })

  it.each<[string, EvaluatedParams]>([
    ['a hexagon', { radius: 12 }],
    ['a turned triangle', { radius: 30, blades: 3, rotation: 20, bloom: 1 }],
    ['a squashed disc', { radius: 14.3, blades: 0, ratioPercent: 20 }],
    ['a horizontal line', { radius: 10, ratioPercent: 0 }],
    ['a vertical line', { radius: 10, ratioPercent: 100, quality: 3 }],
    ['a small disc', { radius: 0.7, blades: 0 }],
  ])('gives the same for %s, however it is added up', (_name, params) => {
    const uniform = blur(patchwork, params)
    expect(largestDifference(uniform, blur(patchwork, { ...params, ...EVERYWHERE }))).toBeLessThan(5e-3)
    expect(largestDifference(uniform, blur(patchwork, params, denseRenderer))).toBeLessThan(5e-3)
  })

  it('fades at the edge of a layer without darkening it, or keeps its shape', () => {
    const half = picture(60, 60, (x) => (x < 30 ? [1, 0.5, 0, 1] : [0, 0, 0, 0]))
    const color = [1, 0.5, 0].map((value) => expect.closeTo(value, 4) as number)
    const soft = blur(half, { radius: 10, blades: 0 })
    expect(pixelAt(soft, 35, 30).slice(0, 3)).toEqual(color)
    expect(pixelAt(soft, 29, 30)[3]! + pixelAt(soft, 30, 30)[3]!).toBeCloseTo(1, 4)
    const kept = blur(half, { radius: 10, repeatEdge: 1 })
    expect([pixelAt(kept, 29, 30), pixelAt(kept, 30, 30)[3]]).toEqual([[...color, 1], 0])
  })

  it('leaves the dark beside a strong light dark, and the light as strong as it is', () => {
    const sun = picture(200, 60, (x) => (x >= 80 && x < 100 ? [200, 200, 200, 1] : [0.02, 0.02, 0.02, 1]))
    const drawn = blur(sun, { radius: 9, blades: 0, bloom: 3 })
    for (const x of [50, 65, 115, 125, 140]) expect(pixelAt(drawn, x, 30)[0]).toBeCloseTo(0.02, 3)
    expect(pixelAt(drawn, 90, 30)[0]).toBeCloseTo(200, 1)
  })

  it.each([{}, EVERYWHERE])('grows evenly from nothing, also within a pixel: %j', (place) => {
    const beside = (radius: number) => pixelAt(blur(point, { radius, blades: 0, bloom: 1, ...place }), 41, 40)[0]!
    const whole = beside(1)
    expect([0.25, 0.5, 0.75].map((radius) => beside(radius) / whole)).toEqual(
      [1 / 16, 1 / 4, 9 / 16].map((share) => expect.closeTo(share, 4) as number),
    )
  })

  it('stays sharp where the focus is', () => {
    const drawn = blur(patchwork, { radius: 12, mode: 1, size: { x: 30, y: 30 }, innerScale: 0.5 })
    for (const x of [38, 45, 52]) expect(pixelAt(drawn, x, 25)).toEqual(pixelAt(patchwork, x, 25))
    const everywhere = blur(patchwork, { radius: 12 })
    expect(pixelAt(drawn, 5, 25)).toEqual(pixelAt(everywhere, 5, 25).map((v) => expect.closeTo(v, 2) as number))
  })

  it('cuts apertures into weights that make up 1', () => {
    const apertures: EvaluatedParams[] = [
      { blades: 5 },
      { blades: 12, ratioPercent: 3 },
      { quality: 3 },
      { radius: 0.2 },
    ]
    for (const params of apertures) {
      const { spans, count } = buildApertureKernel(uniformsOf(params, point))
      let total = 0
      for (let span = 0; span < count; span++) total += (spans[span * 4 + 1]! - spans[span * 4]!) * spans[span * 4 + 3]!
      expect(total).toBeCloseTo(1, 5)
    }
    expect(buildApertureKernel(uniformsOf({ radius: 0 }, point)).count).toBe(0)
  })
})
