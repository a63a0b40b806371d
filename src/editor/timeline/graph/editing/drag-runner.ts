import { createHistoryGesture } from '../../../kit/history-gesture.ts'
import { type DragAutoScroller, startDragAutoScroll } from '../../../kit/drag-auto-scroll.ts'
import { TIMELINE_HEADER_SIZE } from '../../../kit/time-mapping.ts'
import type { KeyframeRef } from '../../../state/editor-store-types.ts'
import { editorStore } from '../../../state/editor-store.ts'
import { timelineTracks } from '../../element-markers.ts'
import { FrameBatcher } from '../../../kit/frame-batcher.ts'
import { capturePointer } from '../../../kit/capture-pointer.ts'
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

type Press = Pick<PointerEvent, 'pointerId' | 'clientX' | 'clientY' | 'shiftKey' | 'altKey'>

interface RunningDrag {
  drag: GraphDrag
  surface: HTMLElement
  press: Press
  last: Press
  /** What lay under the pointer at the press. */
  time: number
  value: number
  selection: readonly KeyframeRef[]
  hasMoved: boolean
  scroller: DragAutoScroller | null
}

const THRESHOLD = 3
/** With the margin of automatic scrolling, values scroll as soon as the pointer leaves the plot. */
const SCROLL_MARGIN = 32

/** Runs one drag at a time, as one undo step. Escape takes it back. */
export class GraphDragRunner {
  readonly #view: GraphView
  readonly #history = createHistoryGesture({})
  readonly #batcher = new FrameBatcher<null>({ merge: () => null, apply: () => this.#apply() })
  readonly #follow = () => this.#batcher.push(null)
  #running: RunningDrag | null = null

  constructor(view: GraphView) {
    this.#view = view
  }

  get isRunning(): boolean {
    return this.#running !== null
  }

  begin(drag: GraphDrag, press: Press, surface: HTMLElement): void {
    this.cancel()
    capturePointer(surface, press.pointerId)
    const { scale } = this.#view.content()
    const { left, top } = surface.getBoundingClientRect()
    this.#running = {
      ...{ drag, surface, press, last: press },
      time: scale.timeAt(press.clientX - left),
      value: scale.valueAt(press.clientY - top),
      selection: editorStore.getState().selectedKeyframes,
      hasMoved: false,
      scroller: null,
    }
    this.#history.open()
    this.#view.setEditing(true)
    window.addEventListener('keydown', this.#pressKey, { capture: true })
    window.addEventListener('keyup', this.#followKeys, { capture: true })
    window.addEventListener('blur', this.cancel)
  }

  readonly move = (event: PointerEvent) => {
    const running = this.#running
    if (running?.press.pointerId !== event.pointerId) return
    // The release happened where nobody told of it.
    if ((event.buttons & 1) === 0) return this.#finish('released')
    const { pointerId, clientX, clientY, shiftKey, altKey } = event
    running.last = { pointerId, clientX, clientY, shiftKey, altKey }
    if (!running.hasMoved && !this.#start(running)) return
    running.scroller?.update(clientX, clientY)
    this.#batcher.push(null)
  }

  readonly release = ({ pointerId }: PointerEvent) => {
    if (this.#running?.press.pointerId === pointerId) this.#finish('released')
  }

  /** When the pointer or the window is lost, and when what is dragged goes away. */
  readonly cancel = () => this.#finish('cancelled')

  readonly #pressKey = (event: KeyboardEvent) => {
    if (event.key !== 'Escape') return this.#followKeys(event)
    event.preventDefault()
    event.stopImmediatePropagation()
    this.#finish('taken back')
  }

  /** Shift and Alt count at once, not only when the pointer moves again. */
  readonly #followKeys = ({ shiftKey, altKey }: KeyboardEvent) => {
    const running = this.#running
    if (!running || (running.last.shiftKey === shiftKey && running.last.altKey === altKey)) return
    running.last = { ...running.last, shiftKey, altKey }
    if (running.hasMoved) this.#batcher.push(null)
  }

  #start(running: RunningDrag): boolean {
    const { drag, press, last } = running
    const [dx, dy] = [last.clientX - press.clientX, last.clientY - press.clientY]
    const hasBegun = drag.hasBegun ? drag.hasBegun(dx, dy) : Math.hypot(dx, dy) >= THRESHOLD
    if (!hasBegun) return false
    running.hasMoved = true
    const tracks = timelineTracks()
    if (drag.scrolls && tracks) {
      const insetLeft = this.#view.store.get().inputs.labelWidth + TIMELINE_HEADER_SIZE
      const vertical = this.#valueScroller(running.surface)
      const axes = drag.scrolls
      running.scroller = startDragAutoScroll(tracks, this.#follow, { axes, insetLeft, vertical })
      tracks.addEventListener('scroll', this.#follow)
    }
    drag.start?.()
    return true
  }

  /** Goes half a view beyond the curves at most. */
  #valueScroller(surface: HTMLElement) {
    const fitted = this.#view.fittedRange()
    return {
      bounds() {
        const { top, bottom } = surface.getBoundingClientRect()
        return { top: top - SCROLL_MARGIN, bottom: bottom + SCROLL_MARGIN }
      },
      scrollBy: (pixels: number) => {
        const { min, max } = this.#view.store.get().range
        const span = max - min
        const lowest = Math.min(min, fitted.min - span / 2)
        const highest = Math.max(min, fitted.max - span / 2)
        const wanted = min - pixels / this.#view.content().scale.pxPerValue
        const next = Math.min(highest, Math.max(lowest, wanted))
        if (Math.abs(next - min) < 1e-12) return false
        this.#view.setRange({ min: next, max: next + span })
        return true
      },
    }
  }

  #apply() {
    const running = this.#running
    if (!running?.hasMoved) return
    const { last, surface, time, value } = running
    const { scale } = this.#view.content()
    const { left, top } = surface.getBoundingClientRect()
    const [x, y] = [last.clientX - left, last.clientY - top]
    const [dt, dv] = [scale.timeAt(x) - time, scale.valueAt(y) - value]
    const way = { dt, dv, dx: dt * scale.pxPerSec, dy: -dv * scale.pxPerValue }
    running.drag.apply({ ...way, x, y, shiftKey: last.shiftKey, altKey: last.altKey })
  }

  #finish(how: 'released' | 'cancelled' | 'taken back') {
    const running = this.#running
    if (!running) return
    if (this.#batcher.pending && how === 'released') this.#batcher.flush()
    this.#batcher.cancel()
    this.#running = null
    window.removeEventListener('keydown', this.#pressKey, { capture: true })
    window.removeEventListener('keyup', this.#followKeys, { capture: true })
    window.removeEventListener('blur', this.cancel)
    timelineTracks()?.removeEventListener('scroll', this.#follow)
    running.scroller?.stop()
    if (how === 'taken back') takeBack(running.selection)
    else running.drag.end({ hasMoved: running.hasMoved, isCancelled: how === 'cancelled' })
    this.#history.close()
    this.#view.marks.set(NO_MARKS)
    this.#view.setEditing(false)
    const { surface, press } = running
    if (surface.hasPointerCapture(press.pointerId)) surface.releasePointerCapture(press.pointerId)
  }
}

function takeBack(selection: readonly KeyframeRef[]) {
  const { revertBatch, selectKeyframes } = editorStore.getState()
  revertBatch()
  if (editorStore.getState().selectedKeyframes !== selection) selectKeyframes(selection)
}
