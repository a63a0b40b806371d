import type { KeyboardEvent } from 'react'

/** For a dialog's `onKeyDown`: Tab goes round within it. */
export function keepFocusInside(event: KeyboardEvent<HTMLElement>): void {
  if (event.key !== 'Tab') return
  const dialog = event.currentTarget
  const controls = [...dialog.querySelectorAll<HTMLElement>(':is(button:enabled, [tabindex="0"]):not([inert] *)')]
  const [first, last] = [controls[0], controls.at(-1)]
  const [edge, other] = event.shiftKey ? [first, last] : [last, first]
  if (document.activeElement !== edge && document.activeElement !== dialog) return
  event.preventDefault()
  other?.focus()
}
