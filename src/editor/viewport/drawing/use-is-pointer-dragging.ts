import { useEffect, useState } from 'react'

/** Whether anything is dragged, in whichever panel: values, bars and the playhead change the picture too. */
export function useIsPointerDragging(isWatching: boolean): boolean {
  const [isDragging, setIsDragging] = useState(false)
  useEffect(() => {
    if (!isWatching) return
    const watchers = new AbortController()
    const options = { signal: watchers.signal, capture: true }
    window.addEventListener('pointermove', ({ buttons }) => setIsDragging((buttons & 1) !== 0), options)
    for (const end of ['pointerup', 'pointercancel']) window.addEventListener(end, () => setIsDragging(false), options)
    return () => {
      watchers.abort()
      setIsDragging(false)
    }
  }, [isWatching])
  return isDragging
}
