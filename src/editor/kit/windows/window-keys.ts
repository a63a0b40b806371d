import { useEffectEvent, useLayoutEffect } from 'react'
import { isComposingKey } from '../key-events.ts'

/** The windows that take keys, in the order in which they were shown. Only the last one gets them. */
const floatingWindowStack: symbol[] = []

/** A choice that is already made leaves Enter to its window. */
const TAKES_ENTER_ITSELF =
  'textarea, button:not([role="radio"][aria-checked="true"]), select, [data-numeric-edit="true"], [data-numeric-edit="true"] *, input[type="number"], input[inputmode="numeric"], input[inputmode="decimal"]'

/** Escape and Enter for the newest floating window, unless an element of the page has used the key already. */
export function useWindowKeys(isEnabled: boolean, actions: { Escape: () => void; Enter: () => void }) {
  const takeKey = useEffectEvent((event: KeyboardEvent) => {
    if (event.key !== 'Escape' && event.key !== 'Enter') return
    const { target } = event
    const isForOthers = target instanceof Element && target.matches(TAKES_ENTER_ITSELF)
    if (event.key === 'Enter' && (isForOthers || isComposingKey(event))) return
    event.preventDefault()
    actions[event.key]()
  })
  // As soon as the window is seen: a later effect would miss a key that is pressed at once.
  useLayoutEffect(() => {
    if (!isEnabled) return
    const place = Symbol('floating window')
    floatingWindowStack.push(place)
    const listener = (event: KeyboardEvent) => {
      if (!event.defaultPrevented && floatingWindowStack.at(-1) === place) takeKey(event)
    }
    window.addEventListener('keydown', listener)
    return () => {
      window.removeEventListener('keydown', listener)
      floatingWindowStack.splice(floatingWindowStack.indexOf(place), 1)
    }
  }, [isEnabled])
}
