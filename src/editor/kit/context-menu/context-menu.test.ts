import { expect, it } from 'vitest'
import { splitShortcut } from './shortcut-keycaps.tsx'
import { placeSubmenu } from './submenu-panel.tsx'

it.each([
  ['Ctrl+Shift+D', ['Ctrl', 'Shift', 'D']],
  ['Ctrl+⇧+Z', ['Ctrl', 'Shift', 'Z']],
  ['⌥⇧8', ['Alt', 'Shift', '8']],
  ['Ctrl+Click', ['Ctrl', 'Click']],
  ['Num *', ['Num *']],
  ['Shift', ['Shift']],
])('draws %s as keys', (label, caps) => expect(splitShortcut(label)).toEqual(caps))

const view = { width: 1000, height: 600 }
const panel = { width: 200, height: 300 }
it.each([
  ['right of its row', { left: 100, right: 300, top: 50 }, panel, { left: 305, top: 45 }],
  ['left near the right edge', { left: 700, right: 900, top: 50 }, panel, { left: 495, top: 45 }],
  ['right when the left has no room either', { left: 150, right: 900, top: 50 }, panel, { left: 905, top: 45 }],
  ['higher near the bottom', { left: 100, right: 300, top: 500 }, panel, { left: 305, top: 292 }],
  ['not above the window', { left: 100, right: 300, top: 500 }, { width: 9, height: 900 }, { left: 305, top: 8 }],
])('opens submenus %s', (_, row, size, place) => expect(placeSubmenu(row, size, view)).toEqual(place))
