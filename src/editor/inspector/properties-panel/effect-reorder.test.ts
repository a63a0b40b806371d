import { expect, it } from 'vitest'
import { effectDropIndex } from './effect-reorder.ts'

// One path effect, three ordinary ones and one for sound, each 20 px high.
const effects = [0, 2, 2, 2, 3].map((category, index) => ({ id: 'abcde'[index]!, category }))
const middles = [10, 30, 50, 70, 90]

it.each([
  ['above the first of its kind', 'd', 'd', 0, 1],
  ['between two others', 'd', 'd', 45, 2],
  ['not among those for sound', 'b', 'b', 200, 4],
  ['before the run of dragged ones, not into it', 'bc', 'b', 45, 1],
  ['nowhere else when it is the only one of its kind', 'e', 'e', 0, 4],
])('an effect drops %s', (_, dragged, id, y, expected) => {
  expect(effectDropIndex(effects, middles, new Set(dragged), id, y)).toBe(expected)
})
