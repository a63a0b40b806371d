import { useEffect, useState } from 'react'
import { beginUndoBatch, endUndoBatch } from '../state/undo-history.ts'

/** Makes one undo step of everything that changes between `open` and `close`. Both may be called repeatedly. */
export interface HistoryGesture {
  readonly open: () => void
  readonly close: () => void
  readonly isOpen: () => boolean
}

/** What ends a gesture besides `close`. */
interface GestureEnds {
  onBlur?: boolean
  onKeyUp?: boolean
}

/** For what isn't a component. Whoever makes it closes it. */
export function createHistoryGesture({ onBlur, onKeyUp }: GestureEnds): HistoryGesture {
  let isOpen = false
  function close() {
    if (!isOpen) return
    isOpen = false
    window.removeEventListener('blur', close)
    window.removeEventListener('keyup', close, true)
    endUndoBatch()
  }
  return {
    open() {
      if (isOpen) return
      isOpen = true
      beginUndoBatch()
      if (onBlur) window.addEventListener('blur', close)
      // Seen on the way down, as controls may keep key events to themselves.
      if (onKeyUp) window.addEventListener('keyup', close, true)
    },
    close,
    isOpen: () => isOpen,
  }
}

function useGesture(ends: GestureEnds): HistoryGesture {
  const [gesture] = useState(() => createHistoryGesture(ends))
  useEffect(() => gesture.close, [gesture])
  return gesture
}

/** For drags. The gesture also closes when its component is removed, and if wanted when the window loses focus. */
export function useHistoryGesture(closeOnBlur = false): HistoryGesture {
  return useGesture({ onBlur: closeOnBlur })
}

/** For steps by key: all repeats of a held key are one undo step, which ends when any key is released. */
export function useKeyHistoryGesture(): HistoryGesture {
  return useGesture({ onBlur: true, onKeyUp: true })
}
