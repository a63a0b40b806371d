import { useLayoutEffect, useRef, useState, type HTMLAttributes } from 'react'
import { OnScreenContext } from '../../kit/on-screen.ts'

/** What is this near the edge counts as in view, so that scrolling finds it up to date. */
const MARGIN = '200px 0px'

/** Tells the rows that it holds whether they are in view. */
export function OnScreenArea({ children, ...attributes }: HTMLAttributes<HTMLDivElement>) {
  const ref = useRef<HTMLDivElement>(null)
  const [isOnScreen, setOnScreen] = useState(true)
  useLayoutEffect(() => {
    const element = ref.current!
    const options = { root: element.closest('.editor-scroll'), rootMargin: MARGIN }
    const observer = new IntersectionObserver((entries) => setOnScreen(entries.at(-1)!.isIntersecting), options)
    observer.observe(element)
    return () => observer.disconnect()
  }, [])
  return (
    <div ref={ref} {...attributes}>
      <OnScreenContext value={isOnScreen}>{children}</OnScreenContext>
    </div>
  )
}
