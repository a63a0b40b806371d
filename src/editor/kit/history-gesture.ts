import { useEffect, useState } from 'react'
import { beginUndoBatch, endUndoBatch } from '../state/undo-history.ts'

/** Makes one undo step of everything that changes between `open` and `close`. Both may be called repeatedly. */
export interface HistoryGesture {
  readonly open: () => void
  readonly close: () => void
  readonly isOpen: () => boolean
}

function createHistoryGesture(): HistoryGesture {
  let isOpen = false
  return {
    open() {
      if (isOpen) return
      isOpen = true
      beginUndoBatch()
    },
    close() {
      if (!isOpen) return
      isOpen = false
      endUndoBatch()
    },
    isOpen: () => isOpen,
  }
}

/** For drags. The gesture also closes when its component is removed, and if wanted when the window loses focus. */
export function useHistoryGesture(closeOnBlur = false): HistoryGesture {
  const [gesture] = useState(createHistoryGesture)
  useEffect(() => gesture.close, [gesture])
  useEffect(() => {
    if (!closeOnBlur) return
    window.addEventListener('blur', gesture.close)
    return () => window.removeEventListener('blur', gesture.close)
  }, [gesture, closeOnBlur])
  return gesture
}

/** For steps by key: all repeats of a held key are one undo step, which ends when any key is released. */
export function useKeyHistoryGesture(): HistoryGesture {
  const gesture = useHistoryGesture(true)
  useEffect(() => {
    // Seen on the way down, as controls may keep key events to themselves.
    window.addEventListener('keyup', gesture.close, true)
    return () => window.removeEventListener('keyup', gesture.close, true)
  }, [gesture])
  return gesture
}
