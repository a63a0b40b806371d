import { useEffect, useLayoutEffect, useState, type PointerEvent } from 'react'
import { startDragAutoScroll, type DragAutoScroller } from '../kit/drag-auto-scroll.ts'
import { useHistoryGesture, type HistoryGesture } from '../kit/history-gesture.ts'
import { clientXToTime } from '../kit/time-mapping.ts'
import { timelineTracks } from './element-markers.ts'
import { FrameBatcher } from '../kit/frame-batcher.ts'
import { capturePointer } from '../kit/capture-pointer.ts'

/** How time lies on the screen; rows get it from the panel. */
export interface TimeArea {
  pxPerSec: number
  trackPad: number
  labelWidth: number
}

export interface TimeDragCallbacks {
  /** Told at most once a frame how far the pointer is from where it grabbed, in seconds. */
  apply: (delta: number, how: { isSnapping: boolean; pxPerSec: number }) => void
  /** The pointer has moved far enough. */
  onStart?: () => void
  /**
   * Told once, still within the undo step. A drag is cancelled when the system takes the pointer away, the window loses
   * the focus or the element goes.
   */
  onEnd?: (how: { hasMoved: boolean; isCancelled: boolean }) => void
  /** In pixels, sideways. */
  threshold?: number
}

interface RunningDrag extends TimeDragCallbacks {
  startX: number
  /** What lay under the pointer at the press; it stays there while the tracks scroll or zoom. */
  grabbedTime: number
  x: number
  isSnapping: boolean
  hasStarted: boolean
  scroller: DragAutoScroller | null
}

/**
 * One drag of something that lies in time, as one undo step. The tracks scroll while the pointer is near their edges,
 * and the drag goes on under a resting pointer.
 */
class TimeDrag {
  readonly #gesture: HistoryGesture
  readonly #batcher = new FrameBatcher<null>({ merge: () => null, apply: () => this.#apply() })
  readonly #follow = () => this.#batcher.push(null)
  #area: TimeArea = { pxPerSec: 1, trackPad: 0, labelWidth: 0 }
  #running: RunningDrag | null = null

  constructor(gesture: HistoryGesture) {
    this.#gesture = gesture
  }

  setArea(area: TimeArea) {
    this.#area = area
  }

  readonly begin = (event: PointerEvent, callbacks: TimeDragCallbacks) => {
    this.end()
    capturePointer(event.currentTarget, event.pointerId)
    // Before the gesture listens, which closes the undo step then.
    window.addEventListener('blur', this.cancel)
    this.#running = {
      ...callbacks,
      startX: event.clientX,
      grabbedTime: this.#timeAt(event.clientX),
      x: event.clientX,
      isSnapping: event.shiftKey,
      hasStarted: false,
      scroller: null,
    }
  }

  readonly move = ({ clientX, clientY, shiftKey, buttons }: PointerEvent) => {
    const drag = this.#running
    if (!drag) return
    // The release happened where nobody told of it.
    if ((buttons & 1) === 0) return this.end()
    drag.x = clientX
    drag.isSnapping = shiftKey
    if (!drag.hasStarted && Math.abs(clientX - drag.startX) < (drag.threshold ?? 1)) return
    if (!drag.hasStarted) this.#start(drag)
    drag.scroller?.update(clientX, clientY)
    this.#batcher.push(null)
  }

  /** On release, and when the pointer is lost. */
  readonly end = () => this.#finish(false)

  readonly cancel = () => this.#finish(true)

  #finish(isCancelled: boolean) {
    if (this.#batcher.pending) this.#batcher.flush()
    const drag = this.#running
    if (!drag) return
    this.#running = null
    window.removeEventListener('blur', this.cancel)
    drag.scroller?.stop()
    timelineTracks()?.removeEventListener('scroll', this.#follow)
    this.#batcher.cancel()
    drag.onEnd?.({ hasMoved: drag.hasStarted, isCancelled })
    this.#gesture.close()
  }

  #start(drag: RunningDrag) {
    const tracks = timelineTracks()
    drag.hasStarted = true
    this.#gesture.open()
    if (tracks) {
      drag.scroller = startDragAutoScroll(tracks, this.#follow, { axes: 'x', insetLeft: this.#area.labelWidth })
      tracks.addEventListener('scroll', this.#follow)
    }
    drag.onStart?.()
  }

  #apply() {
    const drag = this.#running
    if (!drag) return
    // It closes when the window loses the focus. What came now would be undone apart from the rest.
    if (!this.#gesture.isOpen()) return this.end()
    const { isSnapping } = drag
    drag.apply(this.#timeAt(drag.x) - drag.grabbedTime, { isSnapping, pxPerSec: this.#area.pxPerSec })
  }

  #timeAt(clientX: number): number {
    const tracks = timelineTracks()
    const { pxPerSec, trackPad, labelWidth } = this.#area
    const left = tracks?.getBoundingClientRect().left ?? 0
    return clientXToTime(clientX, left, labelWidth, tracks?.scrollLeft ?? 0, pxPerSec, trackPad)
  }
}

export interface TimeDragHandle {
  /** To be called on the press, by the element that carries `handlers`. */
  begin: (event: PointerEvent, callbacks: TimeDragCallbacks) => void
  end: () => void
  /** Opened with the drag; to be opened before it when the press itself changes something. */
  gesture: HistoryGesture
  handlers: {
    onPointerMove: (event: PointerEvent) => void
    onPointerUp: () => void
    onPointerCancel: () => void
    onLostPointerCapture: () => void
  }
}

export function useTimeDrag({ pxPerSec, trackPad, labelWidth }: TimeArea): TimeDragHandle {
  const gesture = useHistoryGesture(true)
  const [drag] = useState(() => new TimeDrag(gesture))
  const [handle] = useState<TimeDragHandle>(() => ({
    begin: drag.begin,
    end: drag.end,
    gesture,
    handlers: {
      onPointerMove: drag.move,
      onPointerUp: drag.end,
      onPointerCancel: drag.cancel,
      onLostPointerCapture: drag.end,
    },
  }))
  useLayoutEffect(() => drag.setArea({ pxPerSec, trackPad, labelWidth }), [drag, pxPerSec, trackPad, labelWidth])
  useEffect(() => drag.cancel, [drag])
  return handle
}
