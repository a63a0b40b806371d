/** For the Tab key: from the last control to the first and back, so that what lies beneath can't be reached. */
export function keepFocusWithin(dialog: HTMLElement, event: KeyboardEvent) {
  const controls = [...dialog.querySelectorAll<HTMLElement>('button:enabled, [tabindex="0"]')].filter(
    (control) => !control.closest('[inert]'),
  )
  const [end, start] = event.shiftKey ? [controls[0], controls.at(-1)] : [controls.at(-1), controls[0]]
  const { activeElement } = document
  if (activeElement !== end && activeElement !== dialog && dialog.contains(activeElement)) return
  event.preventDefault()
  start?.focus()
}
