import { useLayoutEffect, useRef, useState, type RefObject } from 'react'
import { isSameValue } from '../../../base/same-value.ts'
import { FULL_TOOLBAR_FIT, nextToolbarFit, toolbarFitSavings, type ToolbarFit } from './toolbar-fit.ts'

const SLIDER_GAP = 4

/** Fits the bar, whose children are its groups, into its width whenever either changes. */
export function useToolbarFit(barRef: RefObject<HTMLElement | null>): ToolbarFit {
  const [fit, setFit] = useState(FULL_TOOLBAR_FIT)
  const fitRef = useRef(fit)
  const measured = useRef({ zoomButtons: 80, frameCounter: 64 })

  useLayoutEffect(() => {
    const bar = barRef.current!
    const measure = () => {
      if (bar.clientWidth === 0) return
      measureParts(bar, fitRef.current, measured.current)
      const saved = toolbarFitSavings(fitRef.current, measured.current)
      const overflow = Math.ceil(neededWidth(bar) + saved - bar.clientWidth)
      const next = nextToolbarFit(fitRef.current, overflow, measured.current)
      if (isSameValue(next, fitRef.current)) return
      fitRef.current = next
      setFit(next)
    }
    measure()
    const observer = new ResizeObserver(measure)
    for (const element of [bar, ...bar.children]) observer.observe(element)
    return () => observer.disconnect()
  }, [barRef])
  return fit
}

function measureParts(
  bar: HTMLElement,
  { sliderWidth }: ToolbarFit,
  measured: { zoomButtons: number; frameCounter: number },
) {
  const zoom = bar.querySelector<HTMLElement>('[data-zoom-group]')
  const slider = sliderWidth === null ? 0 : sliderWidth + SLIDER_GAP
  if (zoom) measured.zoomButtons = zoom.offsetWidth - slider + SLIDER_GAP
  const counter = bar.querySelector<HTMLElement>('[data-frame-counter]')
  if (counter) measured.frameCounter = counter.offsetWidth + parseFloat(getComputedStyle(counter).marginLeft)
}

function neededWidth(bar: HTMLElement): number {
  const { columnGap, paddingLeft, paddingRight } = getComputedStyle(bar)
  const groups = [...bar.children].reduce((sum, group) => sum + group.getBoundingClientRect().width, 0)
  return (
    groups +
    (bar.children.length - 1) * (parseFloat(columnGap) || 0) +
    parseFloat(paddingLeft) +
    parseFloat(paddingRight)
  )
}
