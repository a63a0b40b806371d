import { useEffect, useRef, type MouseEvent, type PointerEvent } from 'react'

/** A press that lasts longer opens the button's menu. */
export const HOLD_MENU_DELAY_MS = 250

/**
 * For buttons that do one thing on a click and open a menu when held. The release after a hold is no click: the menu
 * stays, or the entry under the pointer is chosen. To be spread on the button.
 */
export function usePressAndHold(onClick: (event: MouseEvent) => void, onHold: () => void) {
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  const isHeld = useRef(false)
  const cancel = () => clearTimeout(timer.current)
  useEffect(() => cancel, [])
  return {
    onPointerDown({ button }: PointerEvent) {
      if (button !== 0) return
      cancel()
      isHeld.current = false
      timer.current = setTimeout(() => {
        isHeld.current = true
        onHold()
      }, HOLD_MENU_DELAY_MS)
    },
    onPointerUp: cancel,
    onPointerCancel: cancel,
    onPointerLeave: cancel,
    onClick(event: MouseEvent) {
      cancel()
      // A click without a press comes from the keyboard.
      if (!isHeld.current || event.detail === 0) return onClick(event)
      isHeld.current = false
      event.preventDefault()
    },
  }
}
