import { useEffectEvent, useLayoutEffect, useState, type RefObject } from 'react'
import { flushSync } from 'react-dom'

/** The visible area and where the composition begins in it, in screen pixels from the area's upper left corner. */
export interface ViewGeometry {
  width: number
  height: number
  compLeft: number
  compTop: number
}

export function readViewGeometry(container: HTMLElement | null): ViewGeometry | null {
  const frame = container?.querySelector('.checkerboard')?.getBoundingClientRect()
  if (!container || !frame) return null
  const { left, top } = container.getBoundingClientRect()
  const { clientWidth: width, clientHeight: height } = container
  return { width, height, compLeft: frame.left - left, compTop: frame.top - top }
}

const isSame = (a: ViewGeometry | null, b: ViewGeometry | null) =>
  a === b || (a !== null && b !== null && Object.entries(a).every(([key, value]) => value === b[key as keyof typeof b]))

/** Follows scrolling and resizing within the same frame. `view` is what else moves the composition. */
export function useViewGeometry(containerRef: RefObject<HTMLElement | null>, view: string): ViewGeometry | null {
  const [geometry, setGeometry] = useState<ViewGeometry | null>(null)
  const read = useEffectEvent(() => {
    const next = readViewGeometry(containerRef.current)
    if (!isSame(geometry, next)) setGeometry(next)
  })
  useLayoutEffect(() => read(), [view])
  useLayoutEffect(() => {
    const container = containerRef.current
    if (!container) return
    let request = 0
    const update = () => {
      cancelAnimationFrame(request)
      request = requestAnimationFrame(() => flushSync(read))
    }
    const observer = new ResizeObserver(update)
    observer.observe(container)
    container.addEventListener('scroll', update)
    return () => {
      cancelAnimationFrame(request)
      observer.disconnect()
      container.removeEventListener('scroll', update)
    }
  }, [containerRef])
  return geometry
}
