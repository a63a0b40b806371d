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

/** Nobody else hears of it, not even others who listen on the window. */
export function consumeEvent(event: Event): void {
  event.preventDefault()
  event.stopImmediatePropagation()
}
