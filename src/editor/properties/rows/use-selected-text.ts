import { useLayoutEffect, type RefObject } from 'react'

/** A field that appears to be typed in has the focus at once, with all its text selected. */
export function useSelectedText(inputRef: RefObject<HTMLInputElement | null>, isWanted = true): void {
  useLayoutEffect(() => {
    if (!isWanted) return
    const select = () => {
      if (document.activeElement !== inputRef.current) inputRef.current?.select()
    }
    select()
    // Once more, as the menu that asked for the field gives back the focus when it closes.
    const frame = requestAnimationFrame(select)
    return () => cancelAnimationFrame(frame)
  }, [inputRef, isWanted])
}
