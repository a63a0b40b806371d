import { useLayoutEffect, useState, type RefObject } from 'react'
import { flushSync } from 'react-dom'

const UNMEASURED = { width: 0, height: 0 }

/** Follows a resize within the same frame, so that the picture never lags behind its panel. */
export function useAreaSize(containerRef: RefObject<HTMLElement | null>): { width: number; height: number } {
  const [size, setSize] = useState(UNMEASURED)
  useLayoutEffect(() => {
    const container = containerRef.current
    if (!container) return
    const measure = () => {
      const { clientWidth: width, clientHeight: height } = container
      // A panel behind another tab has no size; it keeps the one that it had.
      if (width > 0 && height > 0) {
        setSize((present) => (present.width === width && present.height === height ? present : { width, height }))
      }
    }
    measure()
    const observer = new ResizeObserver(() => flushSync(measure))
    observer.observe(container)
    return () => observer.disconnect()
  }, [containerRef])
  return size
}
