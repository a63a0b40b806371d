import { describe, expect, it } from 'vitest'
import { staticProperty } from '../layers/layer-factory.ts'
import type { TextVariableModifier } from '../records/property-types.ts'
import {
  displayRangeToRaw,
  displayToRawIndex,
  expandRawRangeToTokens,
  rawRangeToDisplay,
  snapDisplayCaret,
} from './text-variable-map.ts'
import { expandTextVariables, formatTextVariable } from './text-variables.ts'

function variable(mode: TextVariableModifier['mode'], settings: Partial<TextVariableModifier> = {}) {
  const numbers = { timeOffset: staticProperty(0), counterValue: staticProperty(0), frameOffset: staticProperty(0) }
  const plain = { timeFormat: 'mm:ss', decimals: 0, separator: false, padding: 0 }
  return { id: 'm', type: 'textvar' as const, varName: 'time', mode, ...numbers, ...plain, ...settings }
}

describe('the value of a variable', () => {
  const shown = (t: number, settings: Partial<TextVariableModifier>) =>
    formatTextVariable(variable('time', settings), t, 25)

  it('is the time', () => {
    expect(['hh:mm:ss', 'ss', 'mm:ss'].map((timeFormat) => shown(3725, { timeFormat }))).toEqual([
      '01:02:05',
      '3725',
      '62:05',
    ])
    expect(shown(2, { timeOffset: staticProperty(-5) })).toBe('00:00')
  })

  it('shows every frame in its own hundredth', () => {
    const frames = Array.from({ length: 1500 }, (_, frame) => shown(frame / 25, { timeFormat: 'ss.d' }))
    const expected = frames.map((_, frame) => `${Math.floor(frame / 25)}.${String((frame % 25) * 4).padStart(2, '0')}`)
    expect(frames).toEqual(expected)
  })

  it.each([
    [1234567.891, 2, true, '1,234,567.89'],
    [1234567.891, 2, false, '1234567.89'],
    [-1234.5, 2, true, '-1,234.50'],
    [-0.3, 0, false, '0'],
    [999, 0, true, '999'],
  ])('is the counter at %d', (value, decimals, separator, expected) => {
    const counter = variable('counter', { counterValue: staticProperty(value), decimals, separator })
    expect(formatTextVariable(counter, 0, 25)).toBe(expected)
  })

  it.each([24, 30, 50, 60])('counts down evenly at %i fps', (fps) => {
    const keyframes = [120, 0].map((value, index) => {
      return { id: `${index}`, time: 0.14 + index * 120, value, easing: 'linear' as const }
    })
    const counter = variable('counter', { counterValue: { value: 120, keyframes } })
    const lengths = new Map<string | null, number>()
    for (let frame = 0; frame < 120 * fps; frame++) {
      const number = formatTextVariable(counter, 0.14 + frame / fps, fps)
      lengths.set(number, (lengths.get(number) ?? 0) + 1)
    }
    const whole = [...lengths].slice(1, -1)
    expect(whole).toEqual(Array.from({ length: 119 }, (_, index) => [String(119 - index), fps]))
  })

  it('is the frame', () => {
    const frame = variable('frames', { frameOffset: staticProperty(0.5), padding: 5 })
    expect(formatTextVariable(frame, 2, 24)).toBe('00049')
  })
})

describe('a text with variables', () => {
  const expand = (text: string, start = 0, end = 4) =>
    expandTextVariables(text, [{ start, end, bold: true }], [variable('time')], 75.9, 25)

  it('shows values in the place of names, in the style of the name', () => {
    expect(expand('T <time>')).toMatchObject({ text: 'T 01:15', styleRuns: [{ start: 0, end: 7 }] })
    expect(expand('<time>!')).toMatchObject({ text: '01:15!', styleRuns: [{ start: 0, end: 5 }] })
    const plain = '<Time> <time2> <constructor> <time'
    const runs = [{ start: 0, end: 4 }]
    expect(expandTextVariables(plain, runs, [variable('time')], 1, 25)).toMatchObject({ text: plain, styleRuns: runs })
  })

  it('is indented by its tabs, up to the next of the stops that all lines share', () => {
    const { text, styleRuns, map } = expand('if a\n\tb\t// <time>\n\t\tc', 6, 7)
    expect(text).toBe('if a\n    b   // 01:15\n        c')
    expect(styleRuns).toMatchObject([{ start: 9, end: 10 }])
    expect([5, 9, 13].map((index) => displayToRawIndex(map, index))).toEqual([5, 6, 8])
  })

  it('is edited as if each value were one character', () => {
    const { map } = expand('T <time>')
    expect([-1, 1, 0].map((direction) => snapDisplayCaret(map, 4, direction))).toEqual([2, 7, 2])
    expect(displayRangeToRaw(map, { start: 4, end: 3 })).toEqual({ start: 2, end: 8 })
    expect(rawRangeToDisplay(map, { start: 1, end: 8 })).toEqual({ start: 1, end: 7 })
    expect([4, 7].map((index) => displayToRawIndex(map, index))).toEqual([2, 8])
    expect(expandRawRangeToTokens(map, 5, 1)).toEqual({ start: 1, end: 8 })
  })
})
