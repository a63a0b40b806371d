import { useEffect, useLayoutEffect, useRef, useState, type PointerEvent, type ReactNode } from 'react'
import { classNames } from '../../kit/class-names.ts'
import { useSpacePanHeld } from '../../kit/space-pan-state.ts'
import { useStore } from '../../kit/use-store.ts'
import { openBackgroundMenu } from '../background-menu.ts'
import type { createTimelineDrops } from '../drops/timeline-drops.ts'
import { TIMELINE_TRACKS_ID } from '../element-markers.ts'
import styles from '../timeline-panel.module.css'
import type { TimelineView } from '../timeline-view.ts'
import { TrackMarquee } from './marquee.ts'
import { createPanning } from './panning.ts'

interface TrackAreaProps {
  view: TimelineView
  /** Of all that scrolls, labels included. */
  contentWidth: number
  isLocked: boolean
  drops: ReturnType<typeof createTimelineDrops>
  children: ReactNode
}

/** Holds the ruler and the rows, scrolls them, and takes the presses that they leave. */
export function TrackArea({ view, contentWidth, isLocked, drops, children }: TrackAreaProps) {
  const tracksRef = useRef<HTMLDivElement>(null)
  const [marquee] = useState(() => new TrackMarquee(view))
  const [isPanning, setIsPanning] = useState(false)
  const [panning] = useState(() => createPanning(view, setIsPanning))
  const isPanKeyHeld = useSpacePanHeld()
  useWheel(tracksRef, view)
  useEffect(() => () => marquee.drop(), [marquee])
  useLayoutEffect(() => watchSize(tracksRef.current!, view), [view])

  function route(event: PointerEvent<HTMLDivElement>) {
    const zooms = event.button === 1 && (event.ctrlKey || event.metaKey)
    const x = event.clientX - event.currentTarget.getBoundingClientRect().left
    const isTaken =
      zooms && x > view.geometry.labelWidth
        ? view.beginTimeZoomDrag(event.nativeEvent, event.currentTarget)
        : panning.press(event)
    if (!isTaken) return
    event.preventDefault()
    event.stopPropagation()
  }

  function end() {
    if (panning.isRunning()) panning.end()
    else marquee.end()
  }

  return (
    <div
      ref={tracksRef}
      id={TIMELINE_TRACKS_ID}
      tabIndex={-1}
      className={classNames(styles.tracks, isPanKeyHeld && styles.pannable, isPanning && styles.panning)}
      onScroll={() => view.measure()}
      onPointerDownCapture={route}
      onPointerDown={(event) => {
        if (!isLocked && !panning.isRunning()) marquee.press(event)
      }}
      onPointerMove={(event) => {
        if (panning.isRunning()) panning.move(event)
        else marquee.move(event)
      }}
      onPointerUp={end}
      onPointerCancel={end}
      onClickCapture={(event) => {
        if (marquee.takeClick()) event.stopPropagation()
      }}
      onContextMenu={isLocked ? undefined : openBackgroundMenu}
      {...drops}
    >
      <div className={styles.content} style={{ width: contentWidth }}>
        {children}
        <MarqueeBox marquee={marquee} />
      </div>
    </div>
  )
}

function MarqueeBox({ marquee }: { marquee: TrackMarquee }) {
  const rect = useStore(marquee.box, (state) => state.rect)
  if (!rect || rect.w + rect.h === 0) return null
  return <div className={styles.marquee} style={{ left: rect.x, top: rect.y, width: rect.w, height: rect.h }} />
}

function watchSize(tracks: HTMLElement, view: TimelineView): () => void {
  view.attach(tracks)
  const observer = new ResizeObserver(() => view.measure())
  observer.observe(tracks)
  observer.observe(tracks.firstElementChild!)
  return () => {
    observer.disconnect()
    view.attach(null)
  }
}

const ZOOM_PER_PIXEL = 0.0022

function useWheel(tracksRef: React.RefObject<HTMLElement | null>, view: TimelineView) {
  useEffect(() => {
    const tracks = tracksRef.current!
    const onWheel = (event: WheelEvent) => {
      if (event.ctrlKey || event.metaKey) {
        event.preventDefault()
        return view.zoomAtPlayhead(view.store.get().pxPerSec * Math.exp(-ZOOM_PER_PIXEL * event.deltaY), event.clientX)
      }
      const sideways = event.deltaX || (event.shiftKey ? event.deltaY : 0)
      if (sideways === 0) return
      if (event.shiftKey) event.preventDefault()
      view.scrollTo(tracks.scrollLeft + sideways)
    }
    // React's own wheel events can't keep the browser from zooming the page.
    tracks.addEventListener('wheel', onWheel, { passive: false })
    return () => tracks.removeEventListener('wheel', onWheel)
  }, [tracksRef, view])
}
