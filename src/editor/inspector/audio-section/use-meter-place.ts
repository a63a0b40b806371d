import { useLayoutEffect, useState, type RefObject } from 'react'

interface MeterPlace {
  isVertical: boolean
  hasScale: boolean
  /** Undefined where the knob takes the height that it needs. */
  knobHeight: number | undefined
}

const NARROW = 200

/** Beside the timeline, the meters begin level with the top of its ruler. */
function alignedKnobHeight(panel: DOMRect): number | undefined {
  const ruler = document.querySelector('[data-timeline-ruler]')?.getBoundingClientRect()
  const timeline = document.querySelector('[data-dock-group]:has([data-timeline-ruler])')?.getBoundingClientRect()
  if (!ruler || !timeline || Math.abs(timeline.top - panel.top) > 2) return undefined
  const height = ruler.top - panel.top
  return height >= 32 && panel.bottom - ruler.top > 80 ? height : undefined
}

/** How the meters lie in the space that their panel gives them. */
export function useMeterPlace(
  rootRef: RefObject<HTMLElement | null>,
  orientation: 'horizontal' | 'vertical' | 'auto',
): MeterPlace {
  const [place, setPlace] = useState<MeterPlace>({
    isVertical: orientation === 'vertical',
    hasScale: false,
    knobHeight: undefined,
  })
  useLayoutEffect(() => {
    const panel = rootRef.current?.parentElement
    if (!panel || orientation === 'horizontal') return
    function update() {
      const bounds = panel!.getBoundingClientRect()
      const { width, height } = bounds
      const isVertical = orientation === 'vertical' || (width < NARROW && height > width)
      const next = {
        isVertical,
        hasScale: width >= 80 && height >= 220,
        knobHeight: isVertical ? alignedKnobHeight(bounds) : undefined,
      }
      setPlace((last) => (JSON.stringify(last) === JSON.stringify(next) ? last : next))
    }
    update()
    const observer = new ResizeObserver(update)
    const ruler = document.querySelector('[data-timeline-ruler]')
    for (const element of [panel, ruler]) if (element) observer.observe(element)
    window.addEventListener('resize', update)
    return () => {
      observer.disconnect()
      window.removeEventListener('resize', update)
    }
  }, [rootRef, orientation])
  return place
}
