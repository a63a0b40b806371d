import { describe, expect, it } from 'vitest'
import { parseExrHeader } from './exr-header.ts'
import { decodeExrInPool } from './exr-pool.ts'
import { discardStashedExrImage, stashDecodedExrImage, takeDecodedExrImage } from './exr-handoff.ts'
import { ExrFrameCache } from './exr-frame-cache.ts'
import type { ExrImage } from './exr-types.ts'

interface ExrRecipe {
  width: number
  height: number
  channels?: string[]
  chromaticities?: number[]
  version?: number
  /** Left, top, right and bottom of the frame; by default what is stored. */
  displayWindow?: number[]
}

/** An uncompressed EXR of 32-bit floats; a pixel's value is its column + 10 × its row, and −1 in other channels than R. */
function createExr(recipe: ExrRecipe, value = 0) {
  const { width, height, channels = ['B', 'G', 'R'], chromaticities, version = 2 } = recipe
  const stored = [0, 0, width - 1, height - 1]
  const bytes: number[] = []
  const int = (...values: number[]) => bytes.push(...new Uint8Array(Int32Array.from(values).buffer))
  const float = (...values: number[]) => bytes.push(...new Uint8Array(Float32Array.from(values).buffer))
  const text = (name: string) => bytes.push(...new TextEncoder().encode(name), 0)
  const attribute = (name: string, type: string, size: number, write: () => void) => {
    text(name)
    text(type)
    int(size)
    write()
  }
  int(20000630, version)
  attribute(
    'channels',
    'chlist',
    channels.reduce((sum, name) => sum + name.length + 17, 1),
    () => {
      for (const name of channels) {
        text(name)
        int(2, 0, 1, 1)
      }
      bytes.push(0)
    },
  )
  attribute('compression', 'compression', 1, () => bytes.push(0))
  attribute('dataWindow', 'box2i', 16, () => int(...stored))
  attribute('displayWindow', 'box2i', 16, () => int(...(recipe.displayWindow ?? stored)))
  if (chromaticities) attribute('chromaticities', 'chromaticities', 32, () => float(...chromaticities))
  attribute('lineOrder', 'lineOrder', 1, () => bytes.push(0))
  attribute('pixelAspectRatio', 'float', 4, () => float(1))
  attribute('screenWindowCenter', 'v2f', 8, () => float(0, 0))
  attribute('screenWindowWidth', 'float', 4, () => float(1))
  bytes.push(0)
  if (width * height > 100) return Uint8Array.from(bytes)
  const rowBytes = width * channels.length * 4
  const start = bytes.length + height * 8
  for (let y = 0; y < height; y++) int(start + y * (rowBytes + 8), 0)
  for (let y = 0; y < height; y++) {
    int(y, rowBytes)
    for (const name of channels) for (let x = 0; x < width; x++) float(name === 'R' ? x + 10 * y + value : -1)
  }
  return Uint8Array.from(bytes)
}

describe('an EXR file', () => {
  it('is decoded with its top row first', async () => {
    const image = await decodeExrInPool(new Blob([createExr({ width: 2, height: 3 })]))
    const { data, ...header } = image
    expect(header).toEqual({ width: 2, height: 3, bitDepth: 32, primaries: 'rec709' })
    expect([...data].filter((_, at) => at % 4 === 0)).toEqual([0, 1, 10, 11, 20, 21])
    expect([...data.subarray(0, 4)]).toEqual([0, -1, -1, 1])
  })

  it('fills the frame that it was rendered for, whatever part of it was stored', async () => {
    const reds = async (displayWindow: number[]) => {
      const { data, width, height } = await decodeExrInPool(
        new Blob([createExr({ width: 2, height: 2, displayWindow }, 1)]),
      )
      return [width, height, [...data].filter((_, at) => at % 4 === 0)]
    }
    expect(await reds([-1, 0, 1, 2])).toEqual([3, 3, [0, 1, 2, 0, 11, 12, 0, 0, 0]])
    expect(await reds([1, 1, 2, 1])).toEqual([2, 1, [12, 0]])
    expect(await reds([5, 5, 5, 5])).toEqual([1, 1, [0]])
  })

  it('is refused with a sentence when it can’t be used', async () => {
    const ap1 = [0.713, 0.293, 0.165, 0.83, 0.128, 0.044, 0.32168, 0.3377]
    expect(parseExrHeader(createExr({ width: 1, height: 1, chromaticities: ap1 })).primaries).toBe('ap1')
    expect(parseExrHeader(createExr({ width: 4096, height: 4096 })).width).toBe(4096)
    const refusals: [ExrRecipe, string][] = [
      [{ width: 4097, height: 4096 }, '16-megapixel'],
      [{ width: 1, height: 1, version: 2 + 4096 }, 'Deep and multipart'],
      [{ width: 1, height: 1, channels: ['beauty.R', 'beauty.G', 'beauty.B'] }, 'not layered AOVs'],
      [{ width: 1, height: 1, chromaticities: Array<number>(8).fill(0.3) }, 'primaries other than'],
    ]
    for (const [recipe, message] of refusals) expect(() => parseExrHeader(createExr(recipe))).toThrow(message)
    expect(() => parseExrHeader(createExr({ width: 1, height: 1 }).subarray(0, 60))).toThrow('Truncated EXR header.')
    await expect(decodeExrInPool(new Blob([createExr({ width: 1, height: 1 }, NaN)]))).rejects.toThrow('non-finite')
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
  const cache = new ExrFrameCache(40, 2)
  const [a, b, c] = [image(4), image(4), image(4)]
  cache.set('film', 0, a)
  cache.set('film', 1, b)
  cache.get('film', 0)
  cache.set('other', 0, c)
  expect([cache.get('film', 0), cache.get('film', 1), cache.get('other', 0)]).toEqual([a, undefined, c])
  cache.deleteSource('film')
  expect(cache.has('film', 0)).toBe(false)

  stashDecodedExrImage('blob:1', a)
  stashDecodedExrImage('blob:1', b)
  expect([takeDecodedExrImage('blob:1'), takeDecodedExrImage('blob:1')]).toEqual([b, undefined])
  discardStashedExrImage('blob:1')
})
