const TAB_STOPS = ':is(button, input, textarea, [tabindex]):not(:disabled, [tabindex="-1"], [hidden], [inert] *)'

/** For a press of Tab: from the card's last control to its first and back, so that what lies beneath can't be reached. */
export function keepFocusWithin(card: HTMLElement, event: Pick<KeyboardEvent, 'shiftKey' | 'preventDefault'>) {
  const stops = [...card.querySelectorAll<HTMLElement>(TAB_STOPS)]
  const [end, start] = event.shiftKey ? [stops[0], stops.at(-1)] : [stops.at(-1), stops[0]]
  const { activeElement } = document
  if (activeElement !== end && activeElement !== card && card.contains(activeElement)) return
  event.preventDefault()
  start?.focus()
}
