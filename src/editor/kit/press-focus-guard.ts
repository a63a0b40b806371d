import { useState } from 'react'
import { isFocusedByKey } from './focus-origin.ts'

/**
 * Lets a control use the arrow keys only when it was reached by keyboard. After a press with the pointer they stay
 * with the panel, which steps frames or nudges layers.
 */
interface PressFocusGuard {
  readonly markPointerPress: () => void
  readonly markFocus: (isFromPress: boolean) => void
  readonly markBlur: () => void
  readonly ownsArrowKeys: () => boolean
  /** Gives up the focus that a drag brought. */
  readonly releaseAfterDrag: (element: HTMLElement) => void
}

function createPressFocusGuard(): PressFocusGuard {
  let isPressed = false
  return {
    markPointerPress() {
      isPressed = true
    },
    markFocus(isFromPress) {
      if (!isFromPress) isPressed = false
    },
    markBlur() {
      isPressed = false
    },
    ownsArrowKeys: () => !isPressed && isFocusedByKey(),
    releaseAfterDrag: (element) => element.blur(),
  }
}

export function usePressFocusGuard(): PressFocusGuard {
  const [guard] = useState(createPressFocusGuard)
  return guard
}
