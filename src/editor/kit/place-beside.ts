import { useEffect, useEffectEvent, useLayoutEffect, type RefObject } from 'react'

/** Between a popup and the window's edges. */
const MARGIN = 8

type Side = 'below' | 'above' | 'right' | 'left'
type Size = { width: number; height: number }
/** Without `right`, a point or an upright line. */
type Anchor = Pick<DOMRect, 'left' | 'top' | 'bottom'> & { right?: number }

interface Alignment {
  /** To the anchor. */
  gap?: number
  /** Which edges are in line, above and below the anchor. */
  align?: 'start' | 'center' | 'end'
  /** Moves the popup along the anchor. */
  shift?: number
}

const SHARES = { start: 0, center: 0.5, end: 1 }

/** Where a popup stands: on the first side that has room for it, else on the first one, moved into the window. */
export function placeBeside(
  { left, top, bottom, right = left }: Anchor,
  { width, height }: Size,
  sides: readonly [Side, ...Side[]],
  { gap = 4, align = 'start', shift = 0 }: Alignment,
  view: Size,
): { left: number; top: number } {
  const inLine = left + (right - left - width) * SHARES[align] + shift
  const places = {
    below: { left: inLine, top: bottom + gap },
    above: { left: inLine, top: top - gap - height },
    right: { left: right + gap, top: top + shift },
    left: { left: left - gap - width, top: top + shift },
  }
  const moved = (side: Side) => ({
    left: Math.max(MARGIN, Math.min(places[side].left, view.width - width - MARGIN)),
    top: Math.max(MARGIN, Math.min(places[side].top, view.height - height - MARGIN)),
  })
  const hasRoom = (side: Side) => {
    const edge = side === 'below' || side === 'above' ? 'top' : 'left'
    return moved(side)[edge] === places[side][edge]
  }
  return moved(sides.find(hasRoom) ?? sides[0])
}

/** Keeps a popup with `position: fixed` beside its anchor, whenever it is drawn anew or what it belongs to is scrolled. */
export function usePlaceBeside(
  popupRef: RefObject<HTMLElement | null>,
  anchorOf: () => Anchor,
  sides: readonly [Side, ...Side[]],
  alignment: Alignment = {},
): void {
  const place = useEffectEvent(() => {
    const popup = popupRef.current!
    // Near the window's right edge it would be measured narrower than it can be.
    popup.style.left = '0'
    const size = { width: popup.offsetWidth, height: popup.offsetHeight }
    const view = { width: innerWidth, height: innerHeight }
    const { left, top } = placeBeside(anchorOf(), size, sides, alignment, view)
    popup.style.left = `${left}px`
    popup.style.top = `${top}px`
  })
  useLayoutEffect(() => place())
  useEffect(() => {
    const follow = ({ target }: Event) => {
      if (target instanceof Node && !popupRef.current?.contains(target)) place()
    }
    window.addEventListener('scroll', follow, true)
    return () => window.removeEventListener('scroll', follow, true)
  }, [popupRef])
}
