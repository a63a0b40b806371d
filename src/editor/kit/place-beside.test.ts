import { expect, it } from 'vitest'
import { placeBeside } from './place-beside.ts'

const view = { width: 1000, height: 600 }
const panel = { width: 200, height: 300 }
const row = (left: number, top: number) => ({ left, top, right: left + 100, bottom: top + 20 })

it.each([
  ['below a button', row(100, 50), ['below', 'above'], {}, { left: 100, top: 74 }],
  ['above it near the bottom', row(100, 500), ['below', 'above'], {}, { left: 100, top: 196 }],
  ['inside the window', row(950, 50), ['below', 'above'], {}, { left: 792, top: 74 }],
  ['over a button that leaves no room', row(100, 290), ['below', 'above'], {}, { left: 100, top: 292 }],
  ['in line with its right edge', row(400, 50), ['below'], { align: 'end' }, { left: 300, top: 74 }],
  [
    'centered under a point',
    { left: 400, top: 50, bottom: 50 },
    ['below'],
    { align: 'center' },
    { left: 300, top: 54 },
  ],
  ['right of a row', row(100, 50), ['right', 'left'], { shift: -5 }, { left: 204, top: 45 }],
  ['left of it near the right edge', row(800, 50), ['right', 'left'], { shift: -5 }, { left: 596, top: 45 }],
  ['beside it and higher near the bottom', row(100, 500), ['right', 'left'], {}, { left: 204, top: 292 }],
] as const)('popups open %s', (_, anchor, sides, alignment, place) =>
  expect(placeBeside(anchor, panel, sides, alignment, view)).toEqual(place),
)
