import { useLayoutEffect, useState, type RefObject } from 'react'
import { isFocusedByKey, returnFocus } from './focus-origin.ts'

/** A popup that was opened by key takes the focus, as it lies at the very end of the page. Comes after `useFocusReturn`. */
export function useFocusAfterKey(popupRef: RefObject<HTMLElement | null>, first = ':scope') {
  useLayoutEffect(() => {
    const popup = popupRef.current!
    const { activeElement, body } = document
    const isInUse = activeElement !== body && !activeElement?.matches('button:focus-visible')
    if (isInUse || popup.contains(activeElement)) return
    const target = popup.querySelector<HTMLElement>(first) ?? popup
    target.focus({ preventScroll: true })
    // After a press of the pointer the keys stay with the panels.
    if (!target.matches(':focus-visible')) target.blur()
  }, [popupRef, first])
}

/** When the popup goes while it holds the focus, the focus returns to where it was before. */
export function useFocusReturn(popupRef: RefObject<HTMLElement | null>) {
  // A control with `autoFocus` has the focus already when the effect runs.
  const [focusedAtOpening] = useState(() => document.activeElement)
  const [wasByKey] = useState(isFocusedByKey)
  useLayoutEffect(() => {
    const popup = popupRef.current!
    const focusedBefore = popup.contains(document.activeElement) ? focusedAtOpening : document.activeElement
    return () => {
      if (popup.contains(document.activeElement) && focusedBefore instanceof HTMLElement)
        returnFocus(focusedBefore, wasByKey)
    }
  }, [popupRef, focusedAtOpening, wasByKey])
}
