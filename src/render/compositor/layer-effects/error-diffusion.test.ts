import { expect, it } from 'vitest'
import { runStepsSync } from '../../../base/cooperative-tasks.ts'
import { diffuseDitherGrid } from './error-diffusion.ts'

function dithered(values: readonly number[][], settings: { type?: number; levels?: number; firstRow?: number } = {}) {
  const { type = 5, levels = 2, firstRow = 0 } = settings
  const [width, height] = [values[0]!.length, values.length]
  const bytes = Uint8Array.from(values.flat().flatMap((value) => [value, value, value, 255]))
  runStepsSync(diffuseDitherGrid({ bytes, width, height, firstRow }, { type, levels, isMonochrome: false }))
  return values.map((row, y) => row.map((_value, x) => bytes[(y * width + x) * 4]))
}

it('passes errors on to the cells that follow, forth and back', () => {
  // 100: black, 7/16 of it to the next: 143.75: white, and so on.
  expect(dithered([[100, 100, 100]])).toEqual([[0, 255, 0]])
  expect(dithered([[100, 60, 0]], { firstRow: 1 })).toEqual([[0, 0, 0]])
  expect(dithered([[0, 60, 100]], { firstRow: 1 })).toEqual([[0, 0, 0]])
  expect(dithered([[90, 90, 120]], { firstRow: 1 })).toEqual([[0, 255, 0]])
})

it.each([5, 6, 7, 8, 9, 10, 11, 12])('keeps the mean brightness with type %i', (type) => {
  const gray = Array.from({ length: 48 }, () => Array.from({ length: 48 }, () => 102))
  const result = dithered(gray, { type, levels: 2 }).flat() as number[]
  expect(new Set(result)).toEqual(new Set([0, 255]))
  // Atkinson's loses a quarter of the errors.
  const mean = result.reduce((sum, value) => sum + value, 0) / result.length
  expect(Math.abs(mean - 102)).toBeLessThan(type === 6 ? 30 : 4)
})

it('leaves colours alone that are levels, and invisible cells black', () => {
  expect(dithered([[0, 85, 170, 255]], { levels: 4 })).toEqual([[0, 85, 170, 255]])
  const bytes = Uint8Array.from([100, 100, 100, 0, 200, 100, 0, 255])
  const grid = { bytes, width: 2, height: 1, firstRow: 0 }
  runStepsSync(diffuseDitherGrid(grid, { type: 5, levels: 2, isMonochrome: true }))
  expect([...bytes]).toEqual([0, 0, 0, 0, 0, 0, 0, 255])
})
