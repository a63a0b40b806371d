import { expect, it } from 'vitest'
import { isBrowserKey } from './browser-keys.ts'

it.each([
  ['leaves ⌃⌘F to the window, for full screen', 'F', { ctrlKey: true, metaKey: true }, false],
  ['leaves ⌘Q to the system', 'Q', { metaKey: true }, false],
  ['keeps ⌘F from the browser', 'F', { metaKey: true }, true],
])('on macOS %s', (_does, key, held, isKept) => {
  const press = { ...held, key, keyCode: key.charCodeAt(0), getModifierState: () => false }
  expect(isBrowserKey(press as unknown as KeyboardEvent, { platform: 'darwin', allowsDevTools: false })).toBe(isKept)
})
