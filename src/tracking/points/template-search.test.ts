import { expect, it } from 'vitest'
import { squareOf, type GrayPatch } from './gray-patch.ts'
import { normalizeSquare, squareLengths, TemplateSearch } from './template-search.ts'

it.each([
  { heading: 72, found: 70 },
  { heading: 55, found: 20 },
])('prefers a look-alike at $found only where the feature was heading, at $heading', ({ heading, found }) => {
  const spot = (x: number, y: number, length: number) => 100 * Math.exp(-((x / length) ** 2 + y ** 2) / 100)
  const data = new Float64Array(110 * 30).map((_, at) => {
    const [x, y] = [at % 110, Math.floor(at / 110) - 15]
    return spot(x - 32, y, 1) + spot(x - 82, y, 1.2)
  })
  const patch: GrayPatch = { x: 0, y: 0, width: 110, height: 30, data }
  const template = normalizeSquare(squareOf(patch, 20, 3, 24))
  const search = new TemplateSearch(template, 24, patch, squareLengths(patch, 24))
  expect(Math.abs(search.best(1, { x: heading, y: 3 }).x - found)).toBeLessThan(2)
})
