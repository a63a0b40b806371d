import { describe, expect, it, vi } from 'vitest'
import type { EvaluatedParams } from '../../../document/records/evaluated-types.ts'
import { picture, type Picture, type Pixel, pixelAt } from '../../testing/pass-bench.ts'
import { rendererBench } from '../../testing/renderer-bench.ts'
import { glowLevels, GlowRenderer } from './glow-renderer.ts'
import type { RendererTools } from './renderer-types.ts'

const bytes = rendererBench()
const floats = rendererBench('rgba32f')

function glow(image: Picture, params: EvaluatedParams, { tools, upload, draw } = floats): Picture | null {
  return draw(new GlowRenderer(tools).render({ input: upload(image), params, resScale: 1 }))
}

const glowOf = (color: Pixel, params: EvaluatedParams) =>
  pixelAt(
    glow(
      picture(1, 1, () => color),
      { radius: 0, glowOnly: 1, ...params },
    )!,
    0,
    0,
  )

const toLinear = (value: number) => ((value + 0.055) / 1.055) ** 2.4
const toDisplay = (value: number) => 1.055 * value ** (1 / 2.4) - 0.055
const near = (pixel: readonly number[]) => pixel.map((value) => expect.closeTo(value, 3) as number)

describe('Glow', () => {
  it('is made of octaves that follow the radius and the falloff', () => {
    const weights = glowLevels(1920, 1080, 24, 0.5).map(({ weight }) => Number(weight.toFixed(3)))
    expect(weights).toEqual([0.028, 0.111, 0.444, 0.75, 0.375, 0.188, 0.055])
    expect(glowLevels(1920, 1080, 2000, 0.5)).toHaveLength(12)
    expect(glowLevels(9, 5, 0.5, 0.5)).toEqual([{ width: 9, height: 5, weight: 1 }])
  })

  it.each<[string, Pixel, EvaluatedParams, number]>([
    ['all light without a threshold', [0.3, 0.3, 0.3, 1], { threshold: 0 }, toLinear(0.3)],
    ['none below it', [0.2, 0.2, 0.2, 1], { threshold: 0.5 }, 0],
    ['little where it sets in', [toDisplay(0.75), 0, 0, 1], { threshold: 1 }, 0.25 ** 2 / 2],
    ['what is above it', [1, 1, 1, 1], { softKnee: 0 }, 1 - toLinear(0.5)],
    ['twice as much for each stop', [0.3, 0.3, 0.3, 1], { threshold: 0, exposure: 1 }, 2 * toLinear(0.3)],
    ['less where the layer is thin', [0.8, 0.8, 0.8, 0.5], { threshold: 0 }, toLinear(0.8) / 2],
  ])('takes %s', (_name, color, params, light) => {
    const [red, , , alpha] = glowOf(color, params)
    const shown = light > 0 ? toDisplay(light) : 0
    expect([red! * alpha!, alpha]).toEqual(near([shown, shown]))
  })

  it.each([0.1, 0.5, 0.9])('leaves white white where the layer covers %d of it', (alpha) => {
    const thin = picture(8, 8, () => [1, 1, 1, alpha])
    for (const bench of [bytes, floats]) {
      const [red, , , covered] = pixelAt(glow(thin, { radius: 2, threshold: 0, intensity: 0.2 }, bench)!, 4, 4)
      expect(red).toBeCloseTo(1, 2)
      expect(covered).toBeGreaterThan(alpha + 0.02)
    }
  })

  it('can lose its colour', () => {
    const [red, green, blue] = glowOf([1, 0, 0, 1], { threshold: 0, saturation: 0 })
    expect([green, blue]).toEqual([red, red])
  })

  it('fades evenly in all directions, in the colour of its light', () => {
    const dot = picture(129, 129, (x, y) => (Math.hypot(x - 64, y - 64) < 6 ? [1, 0.5, 0, 1] : [0, 0, 0, 0]))
    for (const bench of [bytes, floats]) {
      const drawn = glow(dot, { threshold: 0, radius: 20, intensity: 3 }, bench)!
      const alphas = [10, 16, 24, 32].map((d) => pixelAt(drawn, 64 + d, 64)[3]!)
      expect(alphas).toEqual(alphas.toSorted((a, b) => b - a))
      expect(alphas[3]).toBeGreaterThan(0.02)
      for (const [x, y] of [
        [-24, 0],
        [0, 24],
        [0, -24],
        [17, 17],
      ] as const) {
        expect(pixelAt(drawn, 64 + x, 64 + y)[3]).toBeCloseTo(alphas[2]!, 1.4)
      }
      const [red, green] = pixelAt(drawn, 64 + 16, 64)
      expect(red).toBeCloseTo(1, 1)
      expect(toLinear(green! * alphas[1]!) / toLinear(red! * alphas[1]!)).toBeCloseTo(toLinear(0.5), 1)
    }
  })

  it.each<EvaluatedParams>([{ radius: 6 }, { radius: 8.2, quality: 0 }, { radius: 7, exposure: 12, falloff: 1 }])(
    'is drawn only as far round a small layer as it shows: %j',
    (params) => {
      const { tools, upload, draw } = bytes
      const input = upload(picture(201, 41, (x) => (x >= 20 && x < 60 ? [1, 1, 1, 1] : [0, 0, 0, 0])))
      const render = (given: RendererTools) => draw(new GlowRenderer(given).render({ input, params, resScale: 1 }))!
      const whole = render(tools)
      Object.assign(input, { drawn: { x: 20, y: 0, w: 40, h: 41 } })
      const pass = vi.fn<RendererTools['pass']>(tools.pass)
      const part = render({ ...tools, pass })
      expect(part.data.filter((alpha, at) => at % 4 === 3 && alpha !== whole.data[at])).toHaveLength(0)
      expect(pass.mock.lastCall![5]!.region!.w).toBeLessThan(160)
    },
  )

  it('stays round everything else when one pixel is too bright to be held', () => {
    const lamps = (flash: number) =>
      picture(200, 20, (x, y) =>
        x > 180 ? [3, 3, 3, 1] : x === 9 && y === 9 ? [flash, flash, flash, 1] : [0, 0, 0, 1],
      )
    const [beside = 0, withFlash = 0] = [0, 1e4].map(
      (flash) => pixelAt(glow(lamps(flash), { radius: 24 })!, 176, 10)[0],
    )
    expect(beside).toBeGreaterThan(0.1)
    expect(withFlash).toBeGreaterThanOrEqual(beside)
  })

  it('keeps light that is brighter than white, and changes nothing without intensity', () => {
    const bright = picture(4, 4, () => [6, 0.5, -0.1, 1])
    const [red, green, blue] = pixelAt(glow(bright, { intensity: 1e-9 })!, 1, 1)
    expect([red, green, blue]).toEqual(near([6, 0.5, -0.1]))
    expect(pixelAt(glow(bright, { intensity: 1 })!, 1, 1)[0]).toBeGreaterThan(6)
    expect(glow(bright, { intensity: 0 })).toBeNull()
    expect(pixelAt(glow(bright, { intensity: 0, glowOnly: 1 })!, 1, 1)).toEqual([0, 0, 0, 0])
  })
})
