import { expect, it } from 'vitest'
import { rulerMajorStep, rulerMarks } from './ruler-marks.ts'

it('has numbers far enough apart at any zoom', () => {
  expect([0.001, 0.1, 1, 4, 100].map(rulerMajorStep)).toEqual([10_000, 1000, 100, 20, 1])
})

it('marks what is in view, from the origin on', () => {
  const marks = rulerMarks({ length: 230, offset: 30, scale: 1, origin: 100 })
  expect(marks.filter(({ label }) => label !== null)).toEqual([
    { at: 30, label: '-100' },
    { at: 130, label: '0' },
    { at: 230, label: '100' },
  ])
  expect(marks.slice(0, 3).map(({ at }) => at)).toEqual([10, 30, 50])
})
