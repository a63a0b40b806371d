import { useLayoutEffect, useRef, useState, type HTMLAttributes, type ReactNode } from 'react'
import { OnScreenContext, useOnScreen } from '../../kit/on-screen.ts'

/** What is this near the edge counts as in view, so that scrolling finds it up to date. */
const MARGIN = '200px 0px'

interface OnScreenAreaProps extends HTMLAttributes<HTMLDivElement> {
  /** What is assumed until the browser has laid out the panel. */
  isLikelyInView?: boolean
}

/** Tells the rows that it holds whether they are in view. */
export function OnScreenArea({ children, isLikelyInView = true, ...attributes }: OnScreenAreaProps) {
  const ref = useRef<HTMLDivElement>(null)
  const [isOnScreen, setOnScreen] = useState(isLikelyInView)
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

/** Makes its content only once it comes into view; until then it takes about as much room. */
export function WhenFirstSeen({ children, height }: { children: ReactNode; height: number }) {
  const isOnScreen = useOnScreen()
  const [wasSeen, setWasSeen] = useState(isOnScreen)
  if (isOnScreen && !wasSeen) setWasSeen(true)
  return wasSeen ? children : <div style={{ height }} />
}
