import { describe, expect, it, vi } from 'vitest'
import { reportGpuMemoryPressure, ALL_BYTES } from '../../gpu/gpu-work.ts'
import { PASS_HEAD_GLSL } from '../../gpu/pass-glsl.ts'
import { evictRetainedTextures } from '../../gpu/texture-retention.ts'
import { bytesAt, passBench } from '../../testing/pass-bench.ts'
import { decodeImage, setExrLoader } from './image-decoding.ts'
import { ImageTextureCache } from './image-texture-cache.ts'
import type { ImageRaster, ImageRequest, Loadable } from './raster-types.ts'
import { rasterizeSvgImage } from './svg-rasterizer.ts'

const { gl, pass, read, target } = passBench()
const COPY = `${PASS_HEAD_GLSL}
void main() { outColor = texture(uTex0, gl_FragCoord.xy / vec2(4.0)); }
`

async function pngUrl(width: number, height: number, color = '#f00'): Promise<string> {
  const canvas = new OffscreenCanvas(width, height)
  const context = canvas.getContext('2d')!
  context.fillStyle = color
  context.fillRect(0, 0, width, height)
  return URL.createObjectURL(await canvas.convertToBlob())
}

const svg = (width: number, height: number) =>
  new Blob(
    [
      `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}"><rect width="100%" height="100%"/></svg>`,
    ],
    {
      type: 'image/svg+xml',
    },
  )

function ask(cache: ImageTextureCache, more: Partial<ImageRequest>) {
  const onReady = vi.fn<() => void>()
  const answer = cache.get({ assetId: 'a', url: undefined, isHighResolution: false, isExr: false, onReady, ...more })
  return { answer, onReady }
}

async function load(cache: ImageTextureCache, more: Partial<ImageRequest>): Promise<Loadable<ImageRaster>> {
  const { answer, onReady } = ask(cache, more)
  expect(answer).toBe('pending')
  await vi.waitFor(() => expect(onReady).toHaveBeenCalledOnce())
  return ask(cache, more).answer
}

describe('images', () => {
  it('are decoded once, and then there', async () => {
    const cache = new ImageTextureCache(gl)
    const url = await pngUrl(6, 3, 'rgba(255, 0, 0, 0.5)')
    const loading = load(cache, { url })
    const second = ask(cache, { url })
    const image = (await loading) as ImageRaster
    expect(second.onReady).not.toHaveBeenCalled()
    expect(image).toMatchObject({ width: 6, height: 3, isLinear: false })
    const output = target(4, 4)
    pass(output, COPY, COPY, new Float32Array(32), [image.texture])
    expect(bytesAt(read(output), 1, 1)).toEqual([128, 0, 0, 128])
    expect(cache.residentBytes()).toBe(96)
    cache.clear()
    expect([cache.residentBytes(), cache.assetIds()]).toEqual([0, []])
  })

  it('that cannot be read are missing, not pending, until they have a new address or some time has passed', async () => {
    const cache = new ImageTextureCache(gl)
    const report = vi.spyOn(console, 'error').mockImplementation(() => {})
    const url = URL.createObjectURL(new Blob(['no picture'], { type: 'image/png' }))
    expect(await load(cache, { url })).toBeNull()
    expect(report).toHaveBeenCalledOnce()
    const later = performance.now() + 6000
    const clock = vi.spyOn(performance, 'now').mockReturnValue(later)
    const again = ask(cache, { url })
    clock.mockRestore()
    expect(again.answer).toBe('pending')
    await vi.waitFor(() => expect(again.onReady).toHaveBeenCalledOnce())
    report.mockRestore()
    expect(ask(cache, { url: undefined }).answer).toBeNull()
    expect(await load(cache, { url: await pngUrl(2, 2) })).toMatchObject({ width: 2 })
    cache.clear()
  })

  it('that are evicted while they load are dropped', async () => {
    const cache = new ImageTextureCache(gl)
    const first = ask(cache, { url: await pngUrl(9, 9) })
    cache.evict('a')
    expect(await load(cache, { url: await pngUrl(5, 5) })).toMatchObject({ width: 5 })
    expect(first.onReady).not.toHaveBeenCalled()
    cache.clear()
  })

  it('keep linear light of EXR files, and have two pictures when they are vectors', async () => {
    const cache = new ImageTextureCache(gl)
    setExrLoader(() => Promise.resolve({ width: 1, height: 1, data: new Float32Array([4, 2, 1, 1]) }))
    expect(await load(cache, { assetId: 'e', url: 'blob:exr', isExr: true })).toMatchObject({ isLinear: true })
    const url = URL.createObjectURL(svg(10, 5))
    expect(await load(cache, { url })).toMatchObject({ width: 10, height: 5 })
    await load(cache, { url, isHighResolution: true })
    expect(cache.assetIds()).toEqual(['e', 'a'])
    cache.clear()
  })

  it('make room when memory is short, unless they were just shown', async () => {
    const cache = new ImageTextureCache(gl)
    await load(cache, { assetId: 'old', url: await pngUrl(2, 2) })
    const url = await pngUrl(2, 2)
    for (let frame = 0; frame < 3; frame++) evictRetainedTextures(gl)
    await load(cache, { assetId: 'new', url })
    reportGpuMemoryPressure(ALL_BYTES)
    expect(cache.assetIds()).toEqual(['new'])
    cache.clear()
  })

  it('leave when others need their room, the longest unseen first', async () => {
    const url = await pngUrl(6, 3)
    // Each takes 96 bytes.
    const cache = new ImageTextureCache(gl, 250)
    const rest = () => {
      for (let frame = 0; frame < 51; frame++) evictRetainedTextures(gl)
    }
    for (const assetId of ['first', 'second']) await load(cache, { assetId, url })
    rest()
    ask(cache, { assetId: 'first', url })
    await load(cache, { assetId: 'third', url })
    expect(cache.assetIds()).toEqual(['first', 'third'])
    // What is in use stays, however much it is.
    await load(cache, { assetId: 'fourth', url })
    expect(cache.assetIds()).toEqual(['first', 'third', 'fourth'])
    cache.clear()
  })
})

it('wide pictures keep all their pixels where the GPU has room for them', async () => {
  const url = await pngUrl(12_000, 60)
  for (const [maxSide, wanted] of [
    [16_384, 12_000],
    [8192, 8192],
  ] as const) {
    const image = await decodeImage(url, { isExr: false, isHighResolution: false, maxSide })
    expect([image.width, image.uploadedWidth]).toEqual([12_000, wanted])
    image.close()
  }
})

describe('vector images', () => {
  it.each([
    [100, 50, false, 400, 200],
    [100, 50, true, 1600, 800],
    [2000, 1000, true, 4096, 2048],
    [5000, 50, false, 5000, 50],
  ])('of %i × %i, enlarged: %s', async (width, height, isHighResolution, wantedWidth, wantedHeight) => {
    const raster = await rasterizeSvgImage(svg(width, height), isHighResolution)
    expect(raster).toMatchObject({ width, height, canvas: { width: wantedWidth, height: wantedHeight } })
  })
})
