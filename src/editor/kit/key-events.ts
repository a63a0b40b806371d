import { isModalOpen } from '../state/modal-gate.ts'
import { isTextEntryElement } from '../state/text-entry.ts'

type KeyPress = Pick<KeyboardEvent, 'isComposing' | 'keyCode'>

/** Keys that an input method takes to compose a character mean nothing else. */
export function isComposingKey(event: KeyPress): boolean {
  return event.isComposing || event.keyCode === 229
}

const MODIFIER_KEYS: ReadonlySet<string> = new Set(['Alt', 'Control', 'Meta', 'Shift'])

/** Held for another key, or on the way to another program, as with Alt+Tab. */
export const isModifierKey = ({ key }: KeyboardEvent): boolean => MODIFIER_KEYS.has(key)

/** Ctrl or Cmd makes drags and arrow steps ten times finer. */
export function isFineModifier(event: { readonly ctrlKey: boolean; readonly metaKey: boolean }): boolean {
  return event.ctrlKey || event.metaKey
}

/** Lists and menus, and small windows beside a control that say so. They don't hold the focus when the mouse opens them. */
const OPEN_POPUP = '[role="menu"], [role="combobox"][aria-expanded="true"], [data-takes-keys]'

/** Whether a key belongs to a field that is typed into, an open list or menu, or a modal window. */
export function isKeyForOthers({ target }: Event): boolean {
  return isTextEntryElement(target) || isModalOpen() || document.querySelector(OPEN_POPUP) !== null
}
