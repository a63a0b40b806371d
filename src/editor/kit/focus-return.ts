import { useLayoutEffect, type RefObject } from 'react'

/** When the popup goes while it holds the focus, the focus returns to where it was before. */
export function useFocusReturn(popupRef: RefObject<HTMLElement | null>) {
  useLayoutEffect(() => {
    const popup = popupRef.current!
    const focusedBefore = document.activeElement
    return () => {
      if (popup.contains(document.activeElement) && focusedBefore instanceof HTMLElement)
        focusedBefore.focus({ preventScroll: true })
    }
  }, [popupRef])
}
