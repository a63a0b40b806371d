import { afterAll, beforeAll, expect, it } from 'vitest'
import { createLayer, staticProperty } from '../../../document/layers/layer-factory.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import { createGpuContext } from '../../gpu/gpu-context.ts'
import { effect } from '../../testing/layer-effects.ts'
import { managedColors } from '../../testing/managed-colors.ts'
import { bytesAt, passBench, type Picture } from '../../testing/pass-bench.ts'
import { box, centered, nested, paintedImage, renderScene, scene } from '../../testing/scene-bench.ts'
import { RenderEngine, type RenderJob } from './render-engine.ts'

const size = { width: 8, height: 8 }
const orange = { r: 0.8, g: 0.4, b: 0.2, a: 1 }
const bench = passBench()
const engine = new RenderEngine(bench.gl)

beforeAll(async () => {
  engine.colorManagement = await managedColors()
})
afterAll(() => engine.destroy())

async function draw(comp: Composition, job: Partial<RenderJob> = {}): Promise<Picture> {
  const surface = bench.target(comp.width, comp.height)
  await engine.render({ comp, time: 0, assets: [], target: { fbo: surface.fbo, ...size }, ...job })
  const image = bench.read(surface)
  surface.delete()
  return image
}

it('shows typed colours as they were typed, whatever space the frame is drawn in', async () => {
  const gradient = createLayer('solid', scene(8, 8, []))
  const stops = [0, 1].map((pos) => ({ pos, color: orange }))
  const paint = { type: 'linear', start: { x: -4, y: 0 }, end: { x: 4, y: 0 }, stops } as const
  gradient.props = { type: 'solid', solid: { color: staticProperty(orange), colorPaint: paint } }
  const painted = { ...gradient, inPoint: 0, outPoint: 10 }
  for (const layer of [box(size, { size: { x: 8, y: 4 }, color: orange }), painted]) {
    const image = await draw(scene(8, 8, [layer], { bgColor: { r: 0, g: 0, b: 1, a: 1 } }))
    const close = [204, 102, 51, 255].map((value) => expect.closeTo(value, -0.5))
    expect(bytesAt(image, 3, 1)).toEqual(close)
  }
})

it('shows typed colours on a canvas as they were typed, also in the numbers of another display', async () => {
  const surface = new OffscreenCanvas(8, 8)
  const shown = new RenderEngine(createGpuContext(surface, { preserveDrawingBuffer: true })!)
  shown.colorManagement = { ...engine.colorManagement!, display: 'Display P3 - Display' }
  await shown.render({
    ...{ comp: scene(8, 8, [], { bgColor: orange }), time: 0, assets: [] },
    target: { fbo: null, ...size },
  })
  const context = new OffscreenCanvas(8, 8).getContext('2d')!
  context.drawImage(surface, 0, 0)
  shown.destroy()
  const close = [204, 102, 51, 255].map((value) => expect.closeTo(value, -0.5))
  expect([...context.getImageData(1, 1, 1, 1).data]).toEqual(close)
})

it('keeps no picture of a composition when the space of its image or of typed colours changes', async ({
  onTestFinished,
}) => {
  const settings = engine.colorManagement!
  onTestFinished(() => void (engine.colorManagement = settings))
  const image = await paintedImage('grey', size, (context) => {
    context.fillStyle = '#808080'
    context.fillRect(0, 0, 8, 8)
  })
  const gray = box(size, { size: { x: 8, y: 4 }, color: { r: 0.5, g: 0.5, b: 0.5, a: 1 } })
  const child = scene(8, 8, [gray, centered('image', size, { assetId: image.id })])
  const comp = scene(8, 8, [nested(size, child)])
  const { signal } = new AbortController()
  async function typedAndImage(colorSpace?: string) {
    const job = { compositions: [child], assets: [{ ...image, colorSpace }], mode: 'export', signal } as const
    const [first] = [await draw(comp, job), await draw(comp, job), await draw(comp, job)]
    return [1, 6].map((y) => (bytesAt(first, 4, y)[1]! > 160 ? 'lighter' : 'as it was'))
  }
  const linear = 'Linear Rec.709 (sRGB)'
  expect(await typedAndImage()).toEqual(['as it was', 'as it was'])
  expect(await typedAndImage(linear)).toEqual(['as it was', 'lighter'])
  engine.colorManagement = { ...settings, authoringSpace: linear }
  expect(await typedAndImage(linear)).toEqual(['lighter', 'lighter'])
})

it('runs colour transforms as effects, without managed colours too', async () => {
  const params = { inputSpace: 'sRGB - Texture', outputSpace: 'Linear Rec.709 (sRGB)', mix: 100 }
  const gray = { r: 0.5, g: 0.5, b: 0.5, a: 1 }
  const shown = (mix: number) =>
    renderScene(
      scene(8, 8, [
        box(size, { size: { x: 8, y: 8 }, color: gray, effects: [effect('ocio-colorspace', { ...params, mix })] }),
      ]),
    )
  expect(bytesAt(await shown(100), 1, 1)).toEqual([55, 55, 55, 255])
  expect(bytesAt(await shown(0), 1, 1)).toEqual([128, 128, 128, 255])
})
