import { expect, it } from 'vitest'
import { splitShortcut } from './shortcut-keycaps.tsx'

it.each([
  ['Ctrl+Shift+D', ['Ctrl', 'Shift', 'D']],
  ['Ctrl+⇧+Z', ['Ctrl', 'Shift', 'Z']],
  ['⌥⇧8', ['Alt', 'Shift', '8']],
  ['Ctrl+Click', ['Ctrl', 'Click']],
  ['Num *', ['Num *']],
  ['Shift', ['Shift']],
])('draws %s as keys', (label, caps) => expect(splitShortcut(label)).toEqual(caps))
