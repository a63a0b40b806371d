import { useLayoutEffect, useState, type RefObject } from 'react'

/** When the popup goes while it holds the focus, the focus returns to where it was before. */
export function useFocusReturn(popupRef: RefObject<HTMLElement | null>) {
  // A control with `autoFocus` has the focus already when the effect runs.
  const [focusedAtOpening] = useState(() => document.activeElement)
  useLayoutEffect(() => {
    const popup = popupRef.current!
    const focusedBefore = popup.contains(document.activeElement) ? focusedAtOpening : document.activeElement
    return () => {
      if (popup.contains(document.activeElement) && focusedBefore instanceof HTMLElement)
        focusedBefore.focus({ preventScroll: true })
    }
  }, [popupRef, focusedAtOpening])
}
