import { expect, it } from 'vitest'
import { runStepsSync } from '../../../base/cooperative-tasks.ts'
import type { Rect } from '../../../document/records/value-types.ts'
import { drawInBands } from './banded-drawing.ts'

it('draws heavy regions in bands that meet without overlapping', () => {
  const gl = { flush: () => {} } as WebGL2RenderingContext
  const bandsOf = (reads: number) => {
    const bands: Rect[] = []
    runStepsSync(drawInBands(gl, { x: 3, y: 5, w: 1024, h: 1000 }, reads, (band) => void bands.push(band)))
    return bands
  }
  expect(bandsOf(100)).toEqual([{ x: 3, y: 5, w: 1024, h: 1000 }])
  const bands = bandsOf(400)
  expect(bands.map(({ y }) => y)).toEqual([5, 255, 505, 755])
  expect(bands.reduce((sum, { h }) => sum + h, 0)).toBe(1000)
})
