/*
 * Draws a horizontal scrollbar for the timeline and turns presses, drags and keys into scroll
 * positions. The component holds no position of its own: each input calls `view.scrollTo`, which
 * measures the track area again, and the new values come back through the view's store. The bar
 * starts after the label column, so thumb and track are scaled to `trackWidth`.
 */
import { useRef, type KeyboardEvent, type PointerEvent } from 'react'
import { useStore } from '../kit/use-store.ts'
import { TIMELINE_TRACKS_ID } from './element-markers.ts'
import { capturePointer } from '../kit/capture-pointer.ts'
import type { TimelineView } from './timeline-view.ts'
import styles from './timeline-panel.module.css'

const MIN_THUMB = 24
/** How much of the view a press beside the thumb scrolls. */
const PAGE = 0.8

/** Where in time the view stands. The browser's own bar would run below the labels as well. */
export function TimelineScrollbar({ view, labelWidth }: { view: TimelineView; labelWidth: number }) {
  const { scrollLeft, scrollWidth, clientWidth } = useStore(view.store)
  const drag = useRef<{ x: number; scrollLeft: number } | null>(null)
  const trackWidth = Math.max(0, clientWidth - labelWidth)
  const furthest = scrollWidth - clientWidth
  // A remainder of up to one pixel counts as nothing to scroll. This also keeps the divisions by
  // `furthest` away from zero.
  const isActive = furthest > 1
  // With a view of 1500, labels of 500 and content of 10000, the track is 1000 and the thumb 150.
  // At `scrollLeft` 4250 of 8500, `left` is 425.
  const thumb = isActive
    ? Math.min(trackWidth, Math.max(MIN_THUMB, (clientWidth / scrollWidth) * trackWidth))
    : trackWidth
  const left = isActive ? (scrollLeft / furthest) * (trackWidth - thumb) : 0

  function press(event: PointerEvent<HTMLElement>) {
    if (event.button !== 0 || !isActive) return
    const x = event.clientX - event.currentTarget.getBoundingClientRect().left
    if (x < left || x > left + thumb) return view.scrollTo(scrollLeft + (x < left ? -PAGE : PAGE) * clientWidth)
    drag.current = { x: event.clientX, scrollLeft }
    capturePointer(event.currentTarget, event.pointerId)
  }

  function move(event: PointerEvent) {
    if (!drag.current) return
    // The thumb fills a track narrower than `MIN_THUMB`, hence the floor of 1 for the divisor.
    const perPixel = furthest / Math.max(1, trackWidth - thumb)
    view.scrollTo(drag.current.scrollLeft + (event.clientX - drag.current.x) * perPixel)
  }

  function step(event: KeyboardEvent) {
    const byKey = Math.max(40, 0.1 * trackWidth)
    // Other keys give undefined and go on to the handlers further up.
    const target = { ArrowLeft: scrollLeft - byKey, ArrowRight: scrollLeft + byKey, Home: 0, End: furthest }[event.key]
    if (target === undefined) return
    event.preventDefault()
    event.stopPropagation()
    view.scrollTo(target)
  }

  const release = () => {
    drag.current = null
  }
  return (
    <div className={styles.scrollbarStrip}>
      <div
        role="scrollbar"
        aria-label="Timeline horizontal scroll"
        aria-controls={TIMELINE_TRACKS_ID}
        aria-orientation="horizontal"
        aria-valuemin={0}
        aria-valuemax={100}
        aria-valuenow={isActive ? Math.round((scrollLeft / furthest) * 100) : 0}
        aria-disabled={!isActive}
        tabIndex={isActive ? 0 : -1}
        className={styles.scrollbar}
        style={{ marginLeft: labelWidth, width: trackWidth }}
        onPointerDown={press}
        onPointerMove={move}
        onPointerUp={release}
        onPointerCancel={release}
        onKeyDown={isActive ? step : undefined}
      >
        <i style={{ width: thumb, transform: `translateX(${left}px)` }} />
      </div>
    </div>
  )
}
