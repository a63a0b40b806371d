/*
 * Checks the way from a file's bytes to a decoded picture, and what keeps pictures afterwards.
 * Most cases build a tiny file with createExr and send it through the real pool; the compressed
 * ones come from stored footage. Refusals are mostly tested on the header alone, which needs no
 * worker.
 */
import { describe, expect, it, vi } from 'vitest'
import { parseExrHeader } from './exr-header.ts'
import { decodeExrInPool } from './exr-pool.ts'
import { discardStashedExrImage, stashDecodedExrImage, takeDecodedExrImage } from './exr-handoff.ts'
import { ExrFrameCache } from './exr-frame-cache.ts'
import type { ExrImage } from './exr-types.ts'
import { footageFile } from '../testing/footage-files.ts'
import { createExr, type ExrRecipe } from '../testing/test-exr.ts'

describe('an EXR file', () => {
  it('is decoded with its top row first', async () => {
    const image = await decodeExrInPool(new Blob([createExr({ width: 2, height: 3 })]))
    const { data, ...header } = image
    expect(header).toEqual({ width: 2, height: 3, bitDepth: 32, primaries: 'rec709' })
    // Every fourth value is a red, here ten times the row plus the column, so a picture upside
    // down would begin with 20.
    expect([...data].filter((_, at) => at % 4 === 0)).toEqual([0, 1, 10, 11, 20, 21])
    expect([...data.subarray(0, 4)]).toEqual([0, -1, -1, 1])
  })

  it.each([
    ...['rle', 'zip', 'piz', 'pxr24', 'b44a', 'dwaa'].map((kind) => `passes-${kind}.exr`),
    ...['piz', 'pxr24', 'dwab'].map((kind) => `tiled-float-${kind}.exr`),
  ])('has its colors whatever else it holds: %s', async (name) => {
    const { data } = await decodeExrInPool(await footageFile(name))
    const errors = data.map((value, at) => {
      // The pictures are 37 × 35 gradients: red runs from 0 to 2 across, green from 0 to 1 and
      // alpha from 0.5 to 1 down, and blue stays at 0.25.
      const [across, down] = [((at >> 2) % 37) / 36, Math.floor(at / 4 / 37) / 34]
      return Math.abs(value - [2 * across, down, 0.25, 0.5 + down / 2][at & 3]!)
    })
    // The second argument is a number of digits: 1 allows errors below 0.05 for the lossy codings,
    // 2.5 below about 0.0016.
    expect([data.length, Math.max(...errors)]).toEqual([37 * 35 * 4, expect.closeTo(0, /dwa|b44/.test(name) ? 1 : 2.5)])
  })

  it('that takes too long is given up, and the next one is decoded', async () => {
    const file = new Blob([createExr({ width: 1, height: 1 })])
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    // The call runs up to the posting of the job before it returns, so its time limit is already
    // set on the fake clock. Nothing is awaited until the clock has advanced, so the worker's
    // answer can't get in first.
    const slow = decodeExrInPool(file)
    vi.advanceTimersByTime(60_000).useRealTimers()
    await expect(slow).rejects.toThrow('took too long')
    expect((await decodeExrInPool(file)).width).toBe(1)
  })

  it('fills the frame that it was rendered for, whatever part of it was stored', async () => {
    const reds = async (displayWindow: number[]) => {
      const { data, width, height } = await decodeExrInPool(
        new Blob([createExr({ width: 2, height: 2, displayWindow }, 1)]),
      )
      return [width, height, [...data].filter((_, at) => at % 4 === 0)]
    }
    // The frame begins one column before the stored pixels and ends one row after them, so their
    // reds 1, 2, 11 and 12 have zeros to the left and below.
    expect(await reds([-1, 0, 1, 2])).toEqual([3, 3, [0, 1, 2, 0, 11, 12, 0, 0, 0]])
    // Only the last stored pixel lies in this frame; the one beside it was never stored.
    expect(await reds([1, 1, 2, 1])).toEqual([2, 1, [12, 0]])
    expect(await reds([5, 5, 5, 5])).toEqual([1, 1, [0]])
  })

  it('has a usable value where a renderer left none', async () => {
    const redOf = async (value: number) =>
      (await decodeExrInPool(new Blob([createExr({ width: 1, height: 1 }, value)]))).data[0]
    // Infinities become the largest half float, while a finite 1e9 stays, although it is larger.
    expect(await Promise.all([NaN, Infinity, -Infinity, 1e9].map(redOf))).toEqual([0, 65504, -65504, 1e9])
  })

  it('is refused with a sentence when it can’t be used', async () => {
    const ap1 = [0.713, 0.293, 0.165, 0.83, 0.128, 0.044, 0.32168, 0.3377]
    expect(parseExrHeader(createExr({ width: 1, height: 1, chromaticities: ap1 })).primaries).toBe('ap1')
    // Exactly the limit of pixels; one more column is refused below.
    expect(parseExrHeader(createExr({ width: 4096, height: 4096 })).width).toBe(4096)
    const refusals: [ExrRecipe, string][] = [
      [{ width: 4097, height: 4096 }, '16-megapixel'],
      [{ width: 1, height: 1, version: 2 + 4096 }, 'Deep and multipart'],
      [{ width: 1, height: 1, channels: ['beauty.R', 'beauty.G', 'beauty.B'] }, 'not layered AOVs'],
      [{ width: 1, height: 1, chromaticities: Array<number>(8).fill(0.3) }, 'primaries other than'],
    ]
    for (const [recipe, message] of refusals) expect(() => parseExrHeader(createExr(recipe))).toThrow(message)
    expect(() => parseExrHeader(createExr({ width: 1, height: 1 }).subarray(0, 60))).toThrow('Truncated EXR header.')
    // The only zero is the very last byte, far beyond the longest name allowed. The first eight
    // bytes are made valid next, so that reading gets as far as the name.
    const endlessName = new Uint8Array(400_000).fill(65, 0, -1)
    endlessName.set(createExr({ width: 1, height: 1 }).subarray(0, 8))
    expect(() => parseExrHeader(endlessName)).toThrow('Truncated EXR header.')
    // One line of 16,384 pixels in 8203 channels takes 537,591,808 bytes at four a sample, just
    // over the 512 MiB allowed for a chunk.
    const channels = ['B', 'G', 'R', ...Array.from({ length: 8200 }, (_, index) => `Z${index}`)]
    const vast = createExr({ width: 16_384, height: 1, channels })
    await expect(decodeExrInPool(new Blob([vast]))).rejects.toThrow('too many channels')
  })
})

const image = (values: number): ExrImage => ({
  width: 1,
  height: 1,
  bitDepth: 32,
  primaries: 'rec709',
  data: new Float32Array(values),
})

it('keeps decoded frames within bounds', () => {
  // Each frame counts as at least 40 / 2 = 20 bytes, though its four floats take 16, so a third
  // one doesn't fit.
  const cache = new ExrFrameCache(40, 2)
  const [a, b, c] = [image(4), image(4), image(4)]
  cache.set('film', 0, a)
  cache.set('film', 1, b)
  // Reading the first frame makes the second the longest unused, so that one leaves.
  cache.get('film', 0)
  cache.set('other', 0, c)
  expect([cache.get('film', 0), cache.get('film', 1), cache.get('other', 0)]).toEqual([a, undefined, c])
  cache.deleteSource('film')
  expect(cache.has('film', 0)).toBe(false)

  stashDecodedExrImage('blob:1', a)
  stashDecodedExrImage('blob:1', b)
  // The later picture replaces the earlier one, and taking it removes it.
  expect([takeDecodedExrImage('blob:1'), takeDecodedExrImage('blob:1')]).toEqual([b, undefined])
  discardStashedExrImage('blob:1')
})
