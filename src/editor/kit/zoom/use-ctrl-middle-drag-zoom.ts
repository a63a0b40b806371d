import { useEffect, useRef, useState, type PointerEvent as ReactPointerEvent } from 'react'
import { capturePointer } from '../capture-pointer.ts'
import { isFineModifier } from '../key-events.ts'
import { zoomByDrag } from '../time-mapping.ts'
import { MAX_VIEWER_SCALE, MIN_VIEWER_SCALE } from './smooth-zoom-animator.ts'
import type { ZoomTarget } from './use-smooth-wheel-zoom.ts'

/** Ctrl or Cmd with the middle button zooms a viewer by dragging sideways. */
export function useCtrlMiddleDragZoom(getTarget: () => ZoomTarget | null) {
  const [zoomDragging, setZoomDragging] = useState(false)
  const stopDrag = useRef<(() => void) | null>(null)
  useEffect(() => () => stopDrag.current?.(), [])

  function onPointerDownCapture(event: ReactPointerEvent<HTMLElement>) {
    if (event.button !== 1 || !isFineModifier(event) || stopDrag.current) return
    const target = getTarget()
    if (!target) return
    event.preventDefault()
    event.stopPropagation()
    setZoomDragging(true)
    stopDrag.current = followDrag(event.currentTarget, event.nativeEvent, target, () => {
      stopDrag.current = null
      setZoomDragging(false)
    })
  }
  return { zoomDragging, onPointerDownCapture }
}

/** Answers how to end the drag early. */
function followDrag(element: HTMLElement, press: PointerEvent, { scale, update }: ZoomTarget, onEnd: () => void) {
  const controller = new AbortController()
  const { signal } = controller
  const { pointerId, clientX } = press

  function stop() {
    if (signal.aborted) return
    controller.abort()
    if (element.hasPointerCapture(pointerId)) element.releasePointerCapture(pointerId)
    onEnd()
  }
  const forThisPointer = (action: (event: PointerEvent) => void) => (event: PointerEvent) => {
    if (event.pointerId === pointerId) action(event)
  }
  const move = (event: PointerEvent) =>
    update(zoomByDrag(scale, event.clientX - clientX, MIN_VIEWER_SCALE, MAX_VIEWER_SCALE))

  window.addEventListener('pointermove', forThisPointer(move), { signal })
  window.addEventListener('pointerup', forThisPointer(stop), { signal })
  window.addEventListener('pointercancel', forThisPointer(stop), { signal })
  element.addEventListener('lostpointercapture', forThisPointer(stop), { signal })
  window.addEventListener('blur', stop, { signal })
  capturePointer(element, pointerId)
  return stop
}
