import { startDragAutoScroll } from '../../../kit/drag-auto-scroll.ts'
import type { Drag, DragPointer, DragPress, DragRunner } from '../../../kit/drag-runner.ts'
import { TIMELINE_HEADER_SIZE } from '../../../kit/time-mapping.ts'
import { timelineTracks } from '../../element-markers.ts'
import { NO_MARKS } from '../view/graph-marks.ts'
import type { GraphView } from '../view/graph-view.ts'

/** Where the pointer is in a drag. Ways are counted from the press, on the curves: they go on while these scroll. */
export interface GraphMove {
  /** Seconds and units of the value axis. */
  dt: number
  dv: number
  /** The same in pixels. */
  dx: number
  dy: number
  /** In pixels of the plot area. */
  x: number
  y: number
  shiftKey: boolean
  altKey: boolean
}

export interface GraphDrag {
  /** Whether the pointer has gone far enough; 3 pixels when unset. */
  hasBegun?: (dx: number, dy: number) => boolean
  /** Near the edges. */
  scrolls?: 'x' | 'both'
  start?: () => void
  apply: (move: GraphMove) => void
  /** Not called when Escape takes all back. Cancelled is what lost its pointer or the window. */
  end: (how: { hasMoved: boolean; isCancelled: boolean }) => void
}

const THRESHOLD = 3
/** With the margin of automatic scrolling, values scroll as soon as the pointer leaves the plot. */
const SCROLL_MARGIN = 32

/** Begins a drag in the terms of the curves. */
export function beginGraphDrag(
  runner: DragRunner,
  view: GraphView,
  drag: GraphDrag,
  press: DragPress,
  surface: HTMLElement,
): void {
  function placeOf({ clientX, clientY }: DragPointer) {
    const { scale } = view.content()
    const { left, top } = surface.getBoundingClientRect()
    const [x, y] = [clientX - left, clientY - top]
    return { scale, x, y, time: scale.timeAt(x), value: scale.valueAt(y) }
  }

  const grabbed = placeOf(press)
  const onCurves: Drag = {
    hasBegun: (dx, dy) => drag.hasBegun?.(dx, dy) ?? Math.hypot(dx, dy) >= THRESHOLD,
    start: () => drag.start?.(),
    autoScroll(follow) {
      const tracks = timelineTracks()
      if (!drag.scrolls || !tracks) return null
      const insetLeft = view.store.get().inputs.labelWidth + TIMELINE_HEADER_SIZE
      return startDragAutoScroll(tracks, follow, {
        axes: drag.scrolls,
        insetLeft,
        vertical: valueScroller(view, surface),
      })
    },
    apply(pointer) {
      const { scale, x, y, time, value } = placeOf(pointer)
      const [dt, dv] = [time - grabbed.time, value - grabbed.value]
      const way = { dt, dv, dx: dt * scale.pxPerSec, dy: -dv * scale.pxPerValue }
      drag.apply({ ...way, x, y, shiftKey: pointer.shiftKey, altKey: pointer.altKey })
    },
    end(outcome, hasMoved) {
      if (outcome !== 'taken back') drag.end({ hasMoved, isCancelled: outcome === 'cancelled' })
      view.marks.set(NO_MARKS)
      view.setEditing(false)
    },
  }
  runner.begin(onCurves, press, surface)
  runner.openUndoStep()
  view.setEditing(true)
}

/** Goes half a view beyond the curves at most. */
function valueScroller(view: GraphView, surface: HTMLElement) {
  const fitted = view.fittedRange()
  return {
    bounds() {
      const { top, bottom } = surface.getBoundingClientRect()
      return { top: top - SCROLL_MARGIN, bottom: bottom + SCROLL_MARGIN }
    },
    scrollBy(pixels: number) {
      const { min, max } = view.store.get().range
      const span = max - min
      const lowest = Math.min(min, fitted.min - span / 2)
      const highest = Math.max(min, fitted.max - span / 2)
      const wanted = min - pixels / view.content().scale.pxPerValue
      const next = Math.min(highest, Math.max(lowest, wanted))
      if (Math.abs(next - min) < 1e-12) return false
      view.setRange({ min: next, max: next + span })
      return true
    },
  }
}
