import { expect, it } from 'vitest'
import { placeList } from './list-placement.ts'
import { filterOptions } from './select-options.ts'

const options = ['Normal', 'Darken', 'Multiply', 'Lighten', 'Screen'].map((label, index) => ({
  value: label,
  label,
  separatorBefore: index === 1 || index === 3,
}))
const view = { width: 800, height: 600 }
const button = (left: number, top: number, width = 100) => ({
  left,
  top,
  width,
  right: left + width,
  bottom: top + 20,
})
const style = { minWidth: 140, alignRight: false }

it('keeps lines only between groups when filtering', () => {
  const found = filterOptions(options, ' EN ')
  expect(found.map(({ label, separatorBefore }) => [label, separatorBefore])).toEqual([
    ['Darken', false],
    ['Lighten', true],
    ['Screen', false],
  ])
  expect(filterOptions(options, ' ')).toBe(options)
  expect(filterOptions(options, 'x')).toEqual([])
})

it.each([
  ['below its button', button(50, 100, 200), { left: 50, width: 200, top: 122, maxHeight: 240 }],
  ['aligned to the right when wider', button(300, 100), { left: 260, width: 140, top: 122, maxHeight: 240 }],
  ['above when there is no room below', button(300, 500), { left: 260, width: 140, bottom: 102, maxHeight: 240 }],
  ['inside the window', button(-40, 100, 900), { left: 8, width: 784, top: 122, maxHeight: 240 }],
])('opens %s', (_, rect, expected) => {
  expect(placeList(rect, options, style, view)).toEqual(expected)
})

it('never covers its button, even in a low window', () => {
  const placed = placeList(button(50, 60), options, style, { width: 800, height: 160 })
  expect(placed).toMatchObject({ top: 82, maxHeight: 70 })
})
