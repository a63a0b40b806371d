import { expect, it } from 'vitest'
import type { Rect } from '../../document/records/value-types.ts'
import { drawInBands } from './banded-drawing.ts'
import { gpuWork } from './gpu-work.ts'

it('draws heavy regions in bands that meet without overlapping, and in smaller ones when the GPU falls behind', () => {
  const gl = { flush: () => {} } as WebGL2RenderingContext
  const bandsOf = (reads: number) => {
    const bands: Rect[] = []
    for (const _ of drawInBands(gl, { x: 3, y: 5, w: 1024, h: 999 }, reads, (band) => void bands.push(band))) {
      if (bands.length === 2) gpuWork(gl).pixelLimit /= 2
    }
    return bands
  }
  expect(bandsOf(100)).toEqual([{ x: 3, y: 5, w: 1024, h: 999 }])
  const bands = bandsOf(400)
  expect(bands.slice(0, 4).map(({ h }) => h)).toEqual([80, 80, 40, 40])
  let next = 5
  for (const { x, y, w, h } of bands) {
    expect([x, y, w]).toEqual([3, next, 1024])
    next += h
  }
  expect(next).toBe(1004)
})
