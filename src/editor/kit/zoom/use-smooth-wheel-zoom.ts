import { useEffect, useEffectEvent, useRef, useState, type RefObject } from 'react'
import { flushSync } from 'react-dom'
import { ReducedMotionStore } from '../reduced-motion.ts'
import { useStore } from '../use-store.ts'
import { SmoothZoomAnimator, wheelZoomScale } from './smooth-zoom-animator.ts'
import { SmoothZoomStore } from './smooth-zoom-preference.ts'

/** What a viewer hands to a zoom gesture: its scale at the start, and how it takes a new one. */
export interface ZoomTarget {
  scale: number
  update: (scale: number) => void
}

interface WheelZoomOptions {
  containerRef: RefObject<HTMLElement | null>
  /** Null where the wheel has nothing to zoom. */
  begin: (event: WheelEvent) => ZoomTarget | null
  /** While the viewer is dragged, for example, the wheel does nothing. */
  isInteracting: () => boolean
  /** A change of either stops a zoom that is still moving. */
  resetKey: unknown
  source?: unknown
}

/** Zooms the container's content with the wheel, smoothly if the user wants that. Answers how to stop the movement. */
export function useSmoothWheelZoom(options: WheelZoomOptions): () => void {
  const { containerRef, begin, isInteracting, resetKey, source } = options
  const isEnabled = useStore(SmoothZoomStore, (state) => state.enabled)
  const isReduced = useStore(ReducedMotionStore, (state) => state.reduced)
  const [animator] = useState(() => new SmoothZoomAnimator())
  const heldPointers = useRef(new Set<number>())

  const isBusy = useEffectEvent(() => isInteracting())
  const zoom = useEffectEvent((event: WheelEvent, container: HTMLElement) => {
    event.preventDefault()
    if (heldPointers.current.size > 0 || event.buttons !== 0 || isBusy()) return animator.cancel()
    if (!event.deltaY || !Number.isFinite(event.deltaY)) return
    const target = begin(event)
    if (!target || !Number.isFinite(target.scale) || target.scale <= 0) return
    // Drawn in the same frame as the wheel turned or the animation moved.
    const update = (scale: number) => flushSync(() => target.update(scale))
    if (!isEnabled || isReduced) {
      const scale = wheelZoomScale(target.scale, event.deltaY, 0)
      if (scale !== target.scale) update(scale)
      return
    }
    // Quick steps add up from where the zoom is heading.
    const heading = animator.targetScale(target.scale)
    const scale = wheelZoomScale(heading, event.deltaY, event.deltaMode, container.clientHeight)
    animator.setOutput((next) => (isBusy() ? animator.cancel() : update(next)))
    if (scale !== target.scale || heading !== target.scale) animator.zoomTo(target.scale, scale)
  })
  useEffect(() => {
    const container = containerRef.current
    if (!container) return
    const held = heldPointers.current
    const controller = new AbortController()
    const { signal } = controller
    const forget = () => {
      held.clear()
      animator.cancel()
    }
    const release = ({ pointerId }: PointerEvent) => void held.delete(pointerId)
    container.addEventListener('wheel', (event) => zoom(event, container), { signal, passive: false })
    const press = ({ pointerId }: PointerEvent) => {
      held.add(pointerId)
      animator.cancel()
    }
    container.addEventListener('pointerdown', press, { signal, capture: true })
    window.addEventListener('pointerup', release, { signal, capture: true })
    window.addEventListener('pointercancel', release, { signal, capture: true })
    window.addEventListener('blur', forget, { signal })
    document.addEventListener('visibilitychange', () => document.hidden && forget(), { signal })
    return () => {
      controller.abort()
      forget()
    }
  }, [containerRef, animator])

  useEffect(() => () => animator.cancel(), [animator, resetKey, source, isEnabled, isReduced])
  return () => animator.cancel()
}
