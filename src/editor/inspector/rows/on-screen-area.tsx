import { useLayoutEffect, useRef, useState, type ReactNode } from 'react'
import { OnScreenContext } from '../../kit/on-screen.ts'

/** Rows this near the edge count as in view, so that scrolling finds them up to date. */
const MARGIN = '200px 0px'

/** Tells what it holds whether it is in view. */
export function OnScreenArea({ children, className }: { children: ReactNode; className?: string }) {
  const ref = useRef<HTMLDivElement>(null)
  const [isOnScreen, setOnScreen] = useState(true)
  useLayoutEffect(() => {
    const root = ref.current!.closest('.editor-scroll')
    const observer = new IntersectionObserver((entries) => setOnScreen(entries.at(-1)!.isIntersecting), {
      root,
      rootMargin: MARGIN,
    })
    observer.observe(ref.current!)
    return () => observer.disconnect()
  }, [])
  return (
    <div ref={ref} className={className}>
      <OnScreenContext value={isOnScreen}>{children}</OnScreenContext>
    </div>
  )
}
