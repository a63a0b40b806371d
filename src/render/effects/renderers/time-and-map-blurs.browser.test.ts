import { describe, expect, it } from 'vitest'
import type { Steps } from '../../../base/cooperative-tasks.ts'
import type { EvaluatedParams } from '../../../document/records/evaluated-types.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import { effect } from '../../testing/layer-effects.ts'
import { picture, type Pixel, pixelAt } from '../../testing/pass-bench.ts'
import { rendererBench } from '../../testing/renderer-bench.ts'
import { box, renderScene, scene } from '../../testing/scene-bench.ts'
import { installEffectCatalogue } from '../catalogue/builtin-effects.ts'
import { BLUR_MAP_PASS } from '../shaders/blur-map-shader.ts'
import { BlurMapRenderer } from './blur-map-renderer.ts'
import { TemporalBlurRenderer } from './temporal-blur-renderer.ts'

const CLEAR: Pixel = [0, 0, 0, 0]

describe('Temporal Blur', () => {
  const { tools, upload, draw } = rendererBench()
  const renderer = new TemporalBlurRenderer(tools)
  /** A patterned square, whose left side is at x. */
  const squareAt = (left: number) =>
    upload(
      picture(160, 90, (x, y) => {
        const inside = x >= left && x < left + 40 && y >= 25 && y < 65
        return inside ? [0.6 + 0.4 * Math.sin((x - left) * 0.7) * Math.cos(y * 0.5), 0.8, 0.4, 1] : CLEAR
      }),
    )
  const blur = (from: number, to: number, params: EvaluatedParams = {}) => {
    const job = { current: squareAt((from + to) / 2), left: squareAt(from), right: squareAt(to) }
    return draw(renderer.render({ ...job, params, fraction: 0.5, windowFrames: 1, frameSide: job.current.width }))!
  }
  const alphas = (image: ReturnType<typeof blur>) => Array.from({ length: 160 }, (_, x) => pixelAt(image, x, 45)[3]!)

  it('smears a layer along its way, also over what is transparent, and leaves one that rests alone', () => {
    const still = alphas(blur(60, 60))
    expect(still).toEqual(Array.from({ length: 160 }, (_, x) => Number(x >= 60 && x < 100)))
    const moving = alphas(blur(54, 66, { shutterAngle: 360 }))
    const partly = moving.filter((alpha) => alpha > 0.05 && alpha < 0.95).length
    expect(partly).toBeGreaterThan(16)
    expect(moving[80]).toBe(1)
    expect(moving.reduce((sum, alpha) => sum + alpha, 0)).toBeCloseTo(40, -0.7)
  })

  it('keeps the shape when the edge repeats', () => {
    const kept = alphas(blur(54, 66, { shutterAngle: 360, repeatEdge: 1 }))
    expect(kept).toEqual(Array.from({ length: 160 }, (_, x) => Number(x >= 60 && x < 100)))
    renderer.clear()
  })
})

it('Temporal Blur and Blur Map find the pictures that they need in a composition', async () => {
  installEffectCatalogue()
  const white = { r: 1, g: 1, b: 1, a: 1 }
  const size = { width: 160, height: 90 }
  const draw = async (changes: Partial<Layer>, below: Layer[] = []) => {
    const layer = box(size, { at: { x: 60, y: 25 }, size: { x: 40, y: 40 }, color: white })
    const image = await renderScene(scene(160, 90, [{ ...layer, ...changes }, ...below]), { time: 1 })
    return Array.from({ length: 160 }, (_, x) => pixelAt(image, x, 45)[3]!).filter((a) => a > 0.05 && a < 0.95).length
  }
  const { transform } = box(size, { size: { x: 40, y: 40 }, color: white })
  const keyframes = [0, 2].map((time) => ({
    id: `${time}`,
    time,
    value: { x: 80 + (time - 1) * 300, y: 45 },
    easing: 'linear' as const,
  }))
  const moving = { ...transform, position: { value: { x: 80, y: 45 }, keyframes } }
  expect(await draw({ transform: moving, effects: [effect('temporal-blur', { shutterAngle: 360 })] })).toBeGreaterThan(
    16,
  )
  const map = { ...box(size, { size: { x: 160, y: 90 }, color: white }), id: 'map', visible: false }
  const blurMap = effect('blur-map', { mapLayer: 'map', channel: 4, maxRadius: 12 })
  expect(await draw({ effects: [blurMap] }, [map])).toBeGreaterThan(20)
  expect(await draw({ effects: [blurMap] })).toBe(0)
})

describe('Blur Map', () => {
  const { tools, upload, draw } = rendererBench()
  const input = upload(picture(6, 1, () => [0, 0, 0, 1]))

  /** In place of a blur, red tells the radius; 1 stands for 100. */
  function* radiusAsRed(radius: number): Steps<ReturnType<typeof tools.targets.acquire>> {
    yield
    const target = tools.targets.acquire(6, 1)
    const { gl } = tools
    gl.bindFramebuffer(gl.FRAMEBUFFER, target.fbo)
    gl.clearColor(radius / 100, 0, 0, 1)
    gl.clear(gl.COLOR_BUFFER_BIT)
    return target
  }

  function radii(map: readonly Pixel[], params: EvaluatedParams): number[] {
    const values = { maxRadius: 100, channel: 4, quality: 2, ...params }
    const mapTarget = upload(picture(map.length, 1, (x) => map[x]!))
    const uniforms = BLUR_MAP_PASS.uniforms(values, 6, 1, 0)
    const job = { input, params: values, resScale: 1, map: mapTarget, uniforms, blur: radiusAsRed }
    const drawn = draw(new BlurMapRenderer(tools).render(job))!
    return map.map((_, x) => {
      const [red, , , alpha] = pixelAt(drawn, x, 0)
      expect(alpha).toBe(1)
      return red! * 100
    })
  }

  const near = (values: readonly number[]) => values.map((value) => expect.closeTo(value, 0) as number)

  it('blurs as far as the map is light', () => {
    const grays = [0, 0.2, 0.4, 0.6, 0.8, 1].map((v): Pixel => [v, v, v, 1])
    expect(radii(grays, {})).toEqual(near([0, 20, 40, 60, 80, 100]))
    expect(radii(grays, { invert: 1, quality: 0 })).toEqual(near([100, 80, 60, 40, 20, 0]))
  })

  it('takes one channel as it is, however little the map covers', () => {
    const map: Pixel[] = [CLEAR, [1, 1, 1, 0.2], [1, 0, 0, 1], [0, 1, 0, 1], [0, 0, 1, 1], [1, 1, 1, 0.6]]
    expect(radii(map, { channel: 0 })).toEqual(near([0, 100, 100, 0, 0, 100]))
    expect(radii(map, { channel: 3 })).toEqual(near([0, 20, 100, 100, 100, 60]))
    expect(radii(map, { channel: 4 })).toEqual(near([0, 100, 29.9, 58.7, 11.4, 100]))
  })
})
