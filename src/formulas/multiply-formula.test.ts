import { expect, it } from 'vitest'
import { multiplyFormula } from './multiply-formula.ts'

it.each([
  ['value + 10', '0.5 * (value + 10)'],
  ['0.5 * (value + 10)', '0.25 * (value + 10)'],
  ['2 * (value + 10)', 'value + 10'],
  ['2 * (value + 1) * (time)', '0.5 * (2 * (value + 1) * (time))'],
  ['s = 100 + 5 * Math.sin(time);\n[s, s];\n', 's = 100 + 5 * Math.sin(time);\n0.5 * ([s, s]);\n'],
  ['let s = value[0]\nvalue\n  + [s, s]', 'let s = value[0]\n0.5 * (value\n  + [s, s])'],
  ['if (time > 1) value; else [30, 50]', 'if (time > 1) 0.5 * (value); else 0.5 * ([30, 50])'],
  ['value; if (time > 1) { 5 }', '0.5 * (value); if (time > 1) { 0.5 * (5) }'],
  [
    'const f = (x) => { return x };\nif (numKeys < 2) return value;\nreturn f(9) // steady',
    'const f = (x) => { return x };\nif (numKeys < 2) return 0.5 * (value);\nreturn 0.5 * (f(9)) // steady',
  ],
  ['value // as it was', '0.5 * (value) // as it was'],
  ['value +', null],
  ['let a = 1', null],
])('makes half of %j', (source, half) => {
  expect(multiplyFormula(source, 0.5)).toBe(half)
})
