/** Until the signal ends it, Escape does this and nothing else. */
export function takeEscape(signal: AbortSignal, onEscape: () => void): void {
  function pressKey(event: KeyboardEvent) {
    if (event.key !== 'Escape') return
    event.preventDefault()
    event.stopImmediatePropagation()
    onEscape()
  }
  window.addEventListener('keydown', pressKey, { signal, capture: true })
  // Those who hear Escape earlier leave it alone while the page has such an element.
  const claim = Object.assign(document.createElement('div'), { hidden: true })
  claim.dataset['takesEscape'] = ''
  document.body.append(claim)
  signal.addEventListener('abort', () => claim.remove())
}
