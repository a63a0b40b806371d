import { useRef, useState, type PointerEvent as ReactPointerEvent, type RefObject } from 'react'
import { SpacePanState } from '../kit/space-pan-state.ts'

const PAN_THRESHOLD = 3

interface Pan {
  pointerId: number
  x: number
  y: number
  left: number
  top: number
  hasMoved: boolean
}

interface ViewPanOptions {
  containerRef: RefObject<HTMLElement | null>
  /** Holds the pan in progress. */
  panRef: RefObject<unknown>
  /** Whether the primary button pans. */
  isPanMode: boolean
  onStart: () => void
}

/** Drags the view: with the middle button always, in pan mode with the primary one too. */
export function useViewPan({ containerRef, panRef, isPanMode, onStart }: ViewPanOptions) {
  const pan = useRef<Pan | null>(null)
  const [isPanning, setIsPanning] = useState(false)

  function end({ pointerId }: ReactPointerEvent) {
    if (pan.current?.pointerId !== pointerId) return
    pan.current = panRef.current = null
    setIsPanning(false)
  }

  return {
    isPanning,
    /** Answers whether the press begins a pan. */
    start(event: ReactPointerEvent): boolean {
      const container = containerRef.current
      if (!container || pan.current) return false
      if (event.button !== 1 && !(event.button === 0 && isPanMode)) return false
      event.preventDefault()
      onStart()
      const { pointerId, clientX: x, clientY: y } = event
      pan.current = { pointerId, x, y, left: container.scrollLeft, top: container.scrollTop, hasMoved: false }
      panRef.current = pan.current
      setIsPanning(true)
      try {
        container.setPointerCapture(pointerId)
      } catch {
        // The pointer is gone already.
      }
      return true
    },
    handlers: {
      onPointerMove({ pointerId, clientX, clientY }: ReactPointerEvent) {
        const container = containerRef.current
        const drag = pan.current
        if (!container || drag?.pointerId !== pointerId) return
        const x = clientX - drag.x
        const y = clientY - drag.y
        container.scrollLeft = drag.left - x
        container.scrollTop = drag.top - y
        if (drag.hasMoved || Math.hypot(x, y) <= PAN_THRESHOLD) return
        drag.hasMoved = true
        SpacePanState.markPanned()
      },
      onPointerUp: end,
      onPointerCancel: end,
      onLostPointerCapture: end,
    },
  }
}
