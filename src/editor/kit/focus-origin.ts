let isByKey = true

/**
 * Whether the focus came to its control by key, so that the keys of the control are meant. Once a key is pressed there,
 * ":focus-visible" no longer tells.
 */
export const isFocusedByKey = () => isByKey

/** To be installed once a page, with a signal that ends it. */
export function followFocusOrigin(signal: AbortSignal): void {
  const follow = ({ target }: FocusEvent) => {
    isByKey = target instanceof Element && target.matches(':focus-visible')
  }
  window.addEventListener('focusin', follow, { signal, capture: true })
  signal.addEventListener('abort', () => (isByKey = true))
}

/** Gives the focus back to a control that had it, as it came there. */
export function returnFocus(control: HTMLElement, wasByKey: boolean): void {
  control.focus({ preventScroll: true })
  isByKey = wasByKey
}
