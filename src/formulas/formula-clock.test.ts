/*
 * Checks how shiftFormulaClock rewrites the source of a formula when its clock is moved by two
 * seconds, and which formulas it hands back untouched.
 */
import { expect, it } from 'vitest'
import { shiftFormulaClock } from './formula-clock.ts'

// Offsets beside time are folded into one number: time - 0.5 becomes time + 1.5, and time - 2
// becomes plain time. A wiggle without a time gets its missing defaults written out first, since
// time is the fifth argument.
it.each([
  ['value + time * 90', 'value + (time + 2) * 90'],
  ['Math.sin(time) // time', 'Math.sin(time + 2) // time'],
  ['Math.sin((time - 0.5) * 3)', 'Math.sin((time + 1.5) * 3)'],
  ['noise(time - 2)', 'noise(time)'],
  ['const duration = 1; ease(time, 3, 3 + duration)', 'const duration = 1; ease(time + 2, 3, 3 + duration)'],
  ['time * 9 // key', '(time + 2) * 9 // key'],
  ['wiggle(2, 50)', 'wiggle(2, 50, 1, 0.5, time + 2)'],
  ['position.wiggle(length([3, 4]), 50, 2)', 'position.wiggle(length([3, 4]), 50, 2, 0.5, time + 2)'],
  ['wiggle(2, 50, 1, 0.5, time + index * 10)', 'wiggle(2, 50, 1, 0.5, (time + 2) + index * 10)'],
])('writes %j for a composition that begins two seconds later', (formula, expected) => {
  expect(shiftFormulaClock(formula, 2)).toBe(expected)
})

// The result must equal the source exactly, also for the last entry, which doesn't compile.
it.each([
  '(time - inPoint) * 90',
  'linear(time, 0, thisComp.duration, 0, 100)',
  "time - thisLayer['inPoint']",
  'valueAtTime(time - 1)',
  'const time = 3; time',
  'toComp([0, 0], time - 1)',
  'thisLayer.toWorld(anchorPoint, time - 1)',
  'time *',
])('leaves %j, which goes by what moves along or can not be read', (formula) => {
  expect(shiftFormulaClock(formula, 2)).toBe(formula)
})
