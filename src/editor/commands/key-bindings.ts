import { printedOnKey } from '../kit/keyboard-layout.ts'
import { isMacPlatform } from '../kit/platform.ts'

/** "Mod+Alt+Shift+KeyZ": modifiers in this order, then a letter, a digit or the code of a physical key. */
export type KeyBinding = string

type KeyPress = Pick<KeyboardEvent, 'key' | 'code' | 'ctrlKey' | 'metaKey' | 'altKey' | 'shiftKey'>

const MODIFIER_CODE = /^(Control|Meta|Alt|Shift)(Left|Right)$/

/** Letters and digits by what the layout types, everything else by its place on the keyboard. */
export function keyToken({ key, code }: KeyPress): string {
  if (key.length === 1) {
    if (/[a-z]/i.test(key)) return `Key${key.toUpperCase()}`
    if (/\d/.test(key)) return `Digit${key}`
  }
  return code
}

/** Ctrl and Cmd are the same modifier, on every platform. */
export function bindingFromEvent(event: KeyPress): KeyBinding {
  const parts = [
    (event.ctrlKey || event.metaKey) && 'Mod',
    event.altKey && 'Alt',
    event.shiftKey && 'Shift',
    !MODIFIER_CODE.test(event.code) && keyToken(event),
  ]
  return parts.filter(Boolean).join('+')
}

const KEY_TEXTS: readonly (readonly [part: RegExp | string, text: string])[] = [
  [/^Key/, ''],
  [/^Digit/, ''],
  ['NumpadMultiply', 'Num *'],
  ['BracketLeft', '['],
  ['BracketRight', ']'],
  ['Semicolon', ';'],
  ['Quote', "'"],
  ['Equal', '='],
  ['Minus', '−'],
  ['Slash', '/'],
  ['ArrowLeft', '←'],
  ['ArrowRight', '→'],
  ['ArrowUp', '↑'],
  ['ArrowDown', '↓'],
  [/^Delete$/, 'Del'],
]

function keyText(token: string): string {
  const printed = /^(Key|Digit)/.test(token) ? undefined : printedOnKey(token)
  if (printed !== undefined) return printed === '-' ? '−' : printed
  return KEY_TEXTS.reduce((text, [found, by]) => text.replace(found, by), token)
}

/** For menus and lists: "⌘⇧Z" on macOS, "Ctrl+⇧+Z" elsewhere. */
export function formatBinding(binding: KeyBinding): string {
  const isMac = isMacPlatform()
  const modifiers = new Map([
    // With the space bar, Cmd is the system's own search.
    ['Mod', !isMac ? 'Ctrl' : binding.endsWith('Space') ? '⌃' : '⌘'],
    ['Alt', isMac ? '⌥' : 'Alt'],
    ['Shift', '⇧'],
  ])
  const texts = binding.split('+').map((part) => modifiers.get(part) ?? keyText(part))
  return texts.join(isMac ? '' : '+')
}
