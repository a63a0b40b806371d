import { expect, it } from 'vitest'
import { baseLabelWidth, labelColumnLayout, minLabelWidth } from './label-column.ts'

const [parent, matte] = [baseLabelWidth('parent'), baseLabelWidth('matte')]

it.each([
  { what: 'fits as it is', base: parent, panel: 800, chosen: null, widths: [556, 138, 92, 12], hidden: [] },
  {
    what: 'leaves 160 to the time',
    base: parent,
    panel: 600,
    chosen: null,
    widths: [440, 77, 76, 0],
    hidden: ['icon'],
  },
  {
    what: 'stops at its least width',
    base: parent,
    panel: 500,
    chosen: null,
    widths: [361, 64, 76, 0],
    hidden: ['icon', 'sampling', 'solo', 'lock'],
  },
  {
    what: 'is as narrow as chosen',
    base: parent,
    panel: 1600,
    chosen: 400,
    widths: [400, 81, 76, 0],
    hidden: ['icon', 'sampling', 'solo'],
  },
  { what: 'is as wide as chosen', base: parent, panel: 1200, chosen: 700, widths: [700, 282, 92, 12], hidden: [] },
  { what: 'gives links their room', base: matte, panel: 1200, chosen: 590, widths: [590, 138, 92, 2], hidden: [] },
])('$what', ({ base, panel, chosen, widths, hidden }) => {
  const layout = labelColumnLayout(base, panel, chosen)
  const { labelWidth, nameWidth, linkWidth, leadGap } = layout
  expect([labelWidth, nameWidth, linkWidth, leadGap]).toEqual(widths)
  expect(layout.hidden).toEqual(hidden)
})

it('is never narrower than its fixed cells', () => {
  expect([minLabelWidth(parent), minLabelWidth(matte)]).toEqual([361, 405])
})
