import { expect, it } from 'vitest'
import { multiplyFormula } from './multiply-formula.ts'

it.each([
  ['value + 10', '(value + 10) * 0.5'],
  ['(value + 10) * 0.5', '(value + 10) * 0.25'],
  ['(value + 10) * 2', 'value + 10'],
  ['(value + 1) * (time) * 2', '((value + 1) * (time) * 2) * 0.5'],
  ['s = 100 + 5 * Math.sin(time);\n[s, s];\n', 's = 100 + 5 * Math.sin(time);\n([s, s]) * 0.5'],
  ['let s = value[0]\nvalue\n  + [s, s]', 'let s = value[0]\n(value\n  + [s, s]) * 0.5'],
  ['if (time > 1) value; else value * 2', null],
  ['value +', null],
  ['value // as it was', null],
])('makes half of %j', (source, half) => {
  expect(multiplyFormula(source, 0.5)).toBe(half)
})
