import type { PointerEvent } from 'react'
import { SpacePanState } from '../../kit/space-pan-state.ts'
import { capturePointer } from '../../kit/capture-pointer.ts'
import type { TimelineView } from '../timeline-view.ts'

/** Before that, a press is none of a pan's business. */
const PAN_THRESHOLD = 3

interface PanDrag {
  x: number
  y: number
  left: number
  top: number
  hasMoved: boolean
  /** Begun on the labels, which don't move sideways. */
  verticalOnly: boolean
}

/** Scrolls by dragging, with the middle button or while the play key is held. */
export function createPanning(view: TimelineView, show: (isPanning: boolean) => void) {
  let drag: PanDrag | null = null

  return {
    isRunning: () => drag !== null,
    /** Answers whether the press is a pan. */
    press(event: PointerEvent<HTMLElement>): boolean {
      const isPan = event.button === 1 || (event.button === 0 && SpacePanState.held)
      if (!isPan) return false
      const tracks = event.currentTarget
      const verticalOnly = event.clientX - tracks.getBoundingClientRect().left <= view.geometry.labelWidth
      const { scrollLeft: left, scrollTop: top } = tracks
      drag = { x: event.clientX, y: event.clientY, left, top, hasMoved: false, verticalOnly }
      capturePointer(tracks, event.pointerId)
      show(true)
      return true
    },
    move(event: PointerEvent<HTMLElement>) {
      if (!drag) return
      const [dx, dy] = [event.clientX - drag.x, event.clientY - drag.y]
      if (!drag.hasMoved && Math.hypot(dx, dy) > PAN_THRESHOLD) {
        drag.hasMoved = true
        SpacePanState.markPanned()
      }
      event.currentTarget.scrollTop = drag.top - dy
      if (!drag.verticalOnly) view.scrollTo(drag.left - dx)
    },
    end() {
      if (drag) show(false)
      drag = null
    },
  }
}
