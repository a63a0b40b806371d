import { describe, expect, it } from 'vitest'
import { evaluateArithmetic } from './arithmetic.ts'
import { formatSignedInteger, joinRevolutions, splitRevolutions, spokenRevolutions } from './revolutions.ts'
import {
  decimalText,
  displayText,
  editText,
  normalizeScrubValue,
  parseScrubInput,
  scrubArrowValue,
  scrubDragValue,
} from './scrub-values.ts'

describe('typed calculations', () => {
  it.each([
    ['1,5', 1.5],
    ['2+3*4', 14],
    [' (2 + 3)\t* 4 ', 20],
    ['-2*3', -6],
    ['2*-3', -6],
    ['--5', 5],
    ['12/4/3', 1],
    ['10-4-3', 3],
    ['5.', 5],
    ['.5', 0.5],
    ['-0', -0],
  ])('reads %j as %d', (text, value) => expect(evaluateArithmetic(text)).toBe(value))

  it.each(['10/0', '0/0', '(2', '2)', 'abc', '.', '', '  ', '1 2', '1\n+2', '1e3', '2**3', '1.2.3', '('.repeat(1e5)])(
    'refuses %.20j',
    (text) => expect(evaluateArithmetic(text)).toBeNull(),
  )
})

it('takes a number with the unit that its field shows', () => {
  const typed = (text: string, unit?: string) => parseScrubInput(text, { unit })
  expect([typed('50%', '%'), typed('1920 / 2 PX ', 'px'), typed('2gb', ' GB'), typed('7', '°')]).toEqual([
    50, 960, 2, 7,
  ])
  expect([typed('50%', 'px'), typed('50%'), typed('%', '%')]).toEqual([null, null, null])
})

it('takes seconds where it shows a timecode', () => {
  const typed = (text: string, timecodeFps: number) => parseScrubInput(text, { timecodeFps })
  expect([typed('20s', 25), typed(' 2.5 S', 24), typed('12', 24), typed('20m', 24)]).toEqual([20, 2.5, 0.5, null])
  expect(typed('20s', 29.97)).toBe(typed('20:00', 29.97))
})

it('clamps, then rounds as the kind of field asks', () => {
  expect(normalizeScrubValue(-3, { integer: true, min: 0 })).toBe(0)
  expect(normalizeScrubValue(2.5, { integer: true })).toBe(3)
  expect(normalizeScrubValue(1.234, {})).toBe(1.23)
  expect(normalizeScrubValue(1.005, {})).toBe(1.01)
  expect(normalizeScrubValue(1.23456, { maxDecimals: 4 })).toBe(1.2346)
  expect(normalizeScrubValue(400.12345, { rotation: true, max: 400 })).toBe(400)
  expect(normalizeScrubValue(1.23456, { timecodeFps: 24 })).toBe(1.23456)
})

it('writes numbers without noise', () => {
  expect(displayText(12, {})).toBe('12.0')
  expect(displayText(-0.04, {})).toBe('0.0')
  expect(displayText(41.7, { precision: 0 })).toBe('42')
  expect(displayText(1.5, { maxDecimals: 2 })).toBe('1.5')
  expect(displayText(3.5, { timecodeFps: 24 })).toBe('0:00:03:12')
  expect(editText(1.234, {})).toBe('1.23')
  expect([decimalText(1e-7), decimalText(1e21)]).toEqual(['0.0000001', '1000000000000000000000'])
})

const plain = { isFine: false, isSnapping: false }
const snapping = { isFine: false, isSnapping: true }

it('counts the whole way of a drag, ten times finer with Ctrl and in steps with Shift', () => {
  expect(scrubDragValue(10, 3, {}, plain)).toBe(13)
  expect(scrubDragValue(10, 30, { perPixel: 0.5 }, { ...plain, isFine: true })).toBe(11.5)
  expect(scrubDragValue(0, -3, { snapDrag: 10 }, snapping)).toBe(0)
  expect(scrubDragValue(12, 5, { snapDrag: 10 }, snapping)).toBe(20)
})

it.each([
  [12, 1, 20],
  [20, 1, 30],
  [18, 1, 20],
  [12, -1, 10],
  [18, -1, 10],
  [20, -1, 10],
] as const)('steps from %d in direction %d to the multiple %d', (from, direction, to) => {
  expect(scrubArrowValue(from, direction, { snapDrag: 10 }, snapping)).toBe(to)
})

it('splits angles into turns and degrees that join again', () => {
  const cases = [
    [725, 2, 5, '2x5'],
    [-725, -2, 5, '-2x5'],
    [-10, -0, 10, '-0x10'],
    [360 - 1e-12, 1, 0, '1x0'],
    [359.7, 0, 359.7, '1x0'],
  ] as const
  for (const [angle, revs, degrees, spoken] of cases) {
    expect(splitRevolutions(angle)).toEqual({ revs, degrees })
    expect(joinRevolutions({ revs, degrees })).toBeCloseTo(angle, 9)
    expect(spokenRevolutions(angle)).toBe(spoken)
  }
  expect([formatSignedInteger(-0), formatSignedInteger(0), formatSignedInteger(-2)]).toEqual(['-0', '0', '-2'])
})
