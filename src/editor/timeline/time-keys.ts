import type { KeyboardEvent } from 'react'
import { useKeyHistoryGesture } from '../kit/history-gesture.ts'
import { usePressFocusGuard } from '../kit/press-focus-guard.ts'

/**
 * The left and right arrow keys for something that lies in time: by a frame, with Shift by ten. They are its own when it
 * was reached by keyboard. Each run of a held key is one undo step.
 */
export function useTimeKeys(step: (frames: number) => void) {
  const guard = usePressFocusGuard()
  const gesture = useKeyHistoryGesture()

  function pressKey(event: KeyboardEvent) {
    const direction = { ArrowLeft: -1, ArrowRight: 1 }[event.key]
    // A marker lies on the ruler, which would step too.
    if (!direction || event.target !== event.currentTarget || !guard.ownsArrowKeys()) return
    if (event.ctrlKey || event.metaKey || event.altKey) return
    event.preventDefault()
    gesture.open()
    step(direction * (event.shiftKey ? 10 : 1))
  }

  return {
    isFromKeyboard: guard.ownsArrowKeys,
    handlers: { onPointerDownCapture: guard.markPointerPress, onBlur: guard.markBlur, onKeyDown: pressKey },
  }
}
