import { describe, expect, it } from 'vitest'
import type { StyleRun } from '../records/layer-types.ts'
import {
  applyRunStyle,
  diffText,
  fontFamiliesAtBoundaries,
  fontFamiliesUsed,
  runHasStyle,
  shiftRunsForEdit,
  toggleRunStyle,
  uniformRunStyle,
} from './style-runs.ts'

const RED = { r: 1, g: 0, b: 0, a: 1 }
const bold = (start: number, end: number): StyleRun => ({ start, end, bold: true })

describe('styling a range', () => {
  it('splits and merges runs so that none overlap', () => {
    const runs = applyRunStyle(undefined, 2, 5, { bold: true })
    expect(runs).toEqual([bold(2, 5)])
    expect(applyRunStyle(runs, 3, 4, { bold: null })).toEqual([bold(2, 3), bold(4, 5)])
    expect(applyRunStyle([bold(2, 3), bold(4, 5)], 3, 4, { bold: true })).toEqual([bold(2, 5)])
    const filled = applyRunStyle([], 0, 3, { fill: RED })
    expect(applyRunStyle(filled, 2, 6, { fontSize: 40 })).toEqual([
      { start: 0, end: 2, fill: RED },
      { start: 2, end: 3, fill: RED, fontSize: 40 },
      { start: 3, end: 6, fontSize: 40 },
    ])
  })

  it('toggles a style on unless the whole range has it', () => {
    expect(toggleRunStyle([bold(0, 2)], 0, 4, 'bold')).toEqual([bold(0, 4)])
    expect(toggleRunStyle([bold(0, 4)], 1, 3, 'bold')).toEqual([bold(0, 1), bold(3, 4)])
    expect(runHasStyle([bold(0, 4)], 2, 2, 'bold')).toBe(false)
  })

  it('tells values that are shared from those that differ and those that are not set', () => {
    const runs = [
      { start: 0, end: 2, fontSize: 10, fill: RED },
      { start: 2, end: 4, fontSize: 20, fill: { ...RED } },
    ]
    expect(uniformRunStyle(runs, 0, 4, 'fontSize')).toBeUndefined()
    expect(uniformRunStyle(runs, 0, 4, 'fill')).toEqual(RED)
    expect(uniformRunStyle(runs, 0, 5, 'fill')).toBeUndefined()
    expect(uniformRunStyle(runs, 0, 4, 'tracking')).toBeNull()
  })

  it('lists the families in use', () => {
    const runs = [{ start: 4, end: 9, fontFamily: 'B' }, bold(0, 2), { start: 0, end: 4, fontFamily: 'C' }]
    expect(fontFamiliesUsed('A', runs)).toEqual(['A', 'B', 'C'])
    expect(fontFamiliesAtBoundaries('A', runs, 6)).toEqual(['C', 'B'])
    expect(fontFamiliesAtBoundaries('A', runs, 20)).toEqual(['C', 'B', 'A'])
  })
})

describe('editing a styled text', () => {
  it.each([
    ['typing at the end of a run goes on with its style', [bold(0, 5)], [5, 0, 1], [bold(0, 6)]],
    ['typing before a run stays plain', [bold(0, 5)], [0, 0, 1], [bold(1, 6)]],
    ['what replaces the middle of a run takes its style', [bold(0, 10)], [2, 2, 3], [bold(0, 11)]],
    // "hello world" with "world" in bold: "lo wo" becomes "X".
    ['what replaces the start of a run stays plain', [bold(6, 11)], [3, 5, 1], [bold(4, 7)]],
    ['runs that meet after a deletion merge', [bold(0, 4), bold(6, 8), bold(10, 14)], [2, 10, 0], [bold(0, 4)]],
  ] as const)('%s', (_, runs, [at, removed, inserted], expected) => {
    expect(shiftRunsForEdit([...runs], at, removed, inserted)).toEqual(expected)
  })

  it('is found by comparing the texts', () => {
    expect(diffText('abcabc', 'abc')).toEqual({ at: 3, removed: 3, inserted: 0 })
    expect(diffText('aXb', 'aYb')).toEqual({ at: 1, removed: 1, inserted: 1 })
    expect(diffText('aa', 'aaa')).toEqual({ at: 2, removed: 0, inserted: 1 })
    // All of these begin with the same code unit, and the last two end with the same one.
    expect(diffText('😀😁😃', '😀😃')).toEqual({ at: 2, removed: 2, inserted: 0 })
    expect(diffText('😀', '🈀')).toEqual({ at: 0, removed: 2, inserted: 2 })
  })
})
