import { batchChanges, createStore, type ReadableStore } from '../../base/observable-store.ts'
import {
  fitPixelsPerSecond,
  pixelToTime,
  scrollLeftForAnchor,
  timelineContentWidth,
  timeToPixel,
  TIMELINE_HEADER_SIZE,
  timelineInset,
  zoomByDrag,
} from '../kit/time-mapping.ts'
import { editorStore } from '../state/editor-store.ts'
import { maxPixelsPerSecond } from '../state/time-functions.ts'
import { FrameBatcher } from '../kit/frame-batcher.ts'
import { setVisibleTrack } from './track-span.ts'
import { capturePointer } from '../kit/capture-pointer.ts'

/** Browsers draw and place nothing beyond this, so that very long compositions can't be seen frame by frame. */
const MAX_CONTENT_WIDTH = 30_000_000

/** What the panel shows and how wide its label column is. */
interface TimelineGeometry {
  duration: number
  fps: number
  trackPad: number
  labelWidth: number
}

interface TimelineViewState {
  pxPerSec: number
  /** Of the track area, as are the widths. */
  scrollLeft: number
  scrollWidth: number
  clientWidth: number
  minZoom: number
  maxZoom: number
  /** A drag changes the zoom. */
  isZoomDragging: boolean
}

/** Puts a time at a place on the screen, counted from the end of the label column. */
interface ZoomAnchor {
  time: number
  screenX: number
}

type TrackArea = Pick<HTMLElement, 'scrollLeft' | 'scrollWidth' | 'clientWidth' | 'getBoundingClientRect'>
type PressEvent = Pick<PointerEvent, 'pointerId' | 'clientX' | 'clientY'>

/** The zoom and the scroll position of the timeline, for as long as its panel lives. */
export class TimelineView {
  readonly #store = createStore<TimelineViewState>({
    pxPerSec: 60,
    scrollLeft: 0,
    scrollWidth: 0,
    clientWidth: 0,
    minZoom: 10,
    maxZoom: 1200,
    isZoomDragging: false,
  })
  readonly store: ReadableStore<TimelineViewState> = this.#store
  #tracks: TrackArea | null = null
  #geometry: TimelineGeometry = { duration: 0, fps: 30, trackPad: 20, labelWidth: 0 }
  /** Waits for the layout of the new zoom. */
  #anchor: ZoomAnchor | null = null
  #endDrag: (() => void) | null = null

  /** The track area, or null when the panel goes away. */
  attach(tracks: TrackArea | null): void {
    this.#tracks = tracks
    if (tracks) return this.measure()
    this.#endDrag?.()
    setVisibleTrack(null)
  }

  get geometry(): TimelineGeometry {
    return this.#geometry
  }

  /** To be called when any of it changes, before the browser paints. */
  setGeometry(geometry: TimelineGeometry): void {
    this.#geometry = geometry
    this.measure()
  }

  /** Takes over what the track area says of itself: after every scroll and every change of a size. */
  measure(): void {
    if (!this.#tracks) return
    const { scrollLeft, scrollWidth, clientWidth } = this.#tracks
    const { pxPerSec: before, minZoom } = this.#store.get()
    // Whoever sees the whole composition goes on seeing it, also when the panel becomes narrower.
    const isWhole = before === minZoom
    batchChanges(() => {
      this.#store.set({ scrollLeft, scrollWidth, clientWidth })
      this.#store.set(this.#zoomRange())
      this.#store.set(({ pxPerSec }) => ({ pxPerSec: isWhole ? this.#store.get().minZoom : this.#clamp(pxPerSec) }))
      this.#showSpan(scrollLeft)
    })
  }

  /** Width of the visible part of the time area. */
  get trackWidth(): number {
    return Math.max(0, this.#store.get().clientWidth - this.#geometry.labelWidth)
  }

  /** From the whole composition to 40 pixels a frame. */
  #zoomRange() {
    const { duration, fps, trackPad } = this.#geometry
    const minZoom = Math.max(0.01, fitPixelsPerSecond(this.trackWidth, duration, trackPad))
    const drawable = duration > 0 ? MAX_CONTENT_WIDTH / duration : Infinity
    return { minZoom, maxZoom: Math.max(Math.min(maxPixelsPerSecond(fps), drawable), minZoom) }
  }

  /**
   * Zooms with the playhead standing still. While it is out of sight, the time under the pointer does, or without one
   * that in the middle of the view.
   */
  zoomAtPlayhead(value: number, clientX?: number): void {
    this.#zoomTo(value, () => {
      const playhead = this.#playheadAnchor()
      if (this.#isInView(playhead)) return playhead
      return this.#anchorAt(clientX === undefined ? this.trackWidth / 2 : this.#toScreenX(clientX))
    })
  }

  /** Zooms by a factor with the time under the pointer standing still. */
  zoomAtPointer(factor: number, clientX: number): void {
    this.#zoomTo(this.#store.get().pxPerSec * factor, () => this.#anchorAt(this.#toScreenX(clientX)))
  }

  /** Scrolls just as far as it takes to show the playhead. */
  revealPlayhead(): void {
    const playhead = this.#playheadAnchor()
    if (this.trackWidth === 0 || this.#isInView(playhead)) return
    const { trackPad } = this.#geometry
    const isBefore = playhead.screenX < this.trackWidth / 2
    this.#anchor = { time: playhead.time, screenX: isBefore ? trackPad : this.trackWidth - timelineInset(false) }
    this.applyAnchor()
  }

  /** Shows a stretch of time as large as it fits, right of the ruler of values. */
  fitTimeRange(start: number, end: number): void {
    const width = this.trackWidth - TIMELINE_HEADER_SIZE
    if (!this.#tracks || !Number.isFinite(start) || !Number.isFinite(end) || end < start || width <= 0) return
    const margin = Math.min(24, 0.1 * width)
    const zoom = this.#clamp((width - 2 * margin) / Math.max(end - start, 1 / this.#geometry.fps))
    this.#anchor = { time: (start + end) / 2, screenX: TIMELINE_HEADER_SIZE + width / 2 }
    if (zoom === this.#store.get().pxPerSec) this.applyAnchor()
    else this.#setZoom(zoom)
  }

  /**
   * A drag that zooms sideways about the middle of the view, until the pointer is released. Answers false when another
   * one runs. `onVertical` is told how far the pointer is above or below the press.
   */
  beginTimeZoomDrag(event: PressEvent, element: HTMLElement, onVertical?: (dy: number) => void): boolean {
    if (!this.#tracks || this.#endDrag) return false
    const start = this.#store.get().pxPerSec
    const anchor = this.#anchorAt(this.trackWidth / 2)
    const moves = new FrameBatcher<PressEvent>({
      merge: (_, move) => move,
      apply: ({ clientX, clientY }) => {
        this.#zoomTo(zoomByDrag(start, clientX - event.clientX, 0, Infinity), () => anchor)
        onVertical?.(clientY - event.clientY)
      },
    })
    const isOurs = (other: PointerEvent) => other.pointerId === event.pointerId
    const onMove = (move: PointerEvent) => {
      if (isOurs(move)) moves.push(move)
    }
    const onRelease = (release: PointerEvent) => {
      if (!isOurs(release)) return
      moves.flush()
      end()
    }
    const end = () => {
      moves.cancel()
      window.removeEventListener('pointermove', onMove)
      window.removeEventListener('pointerup', onRelease)
      window.removeEventListener('pointercancel', onRelease)
      window.removeEventListener('blur', end)
      this.#endDrag = null
      this.#store.set({ isZoomDragging: false })
    }
    capturePointer(element, event.pointerId)
    window.addEventListener('pointermove', onMove)
    window.addEventListener('pointerup', onRelease)
    window.addEventListener('pointercancel', onRelease)
    window.addEventListener('blur', end)
    this.#endDrag = end
    this.#store.set({ isZoomDragging: true })
    return true
  }

  /** Scrolls to where the last zoom wants to be. To be called when its layout stands, before the browser paints. */
  applyAnchor(): void {
    if (!this.#anchor || !this.#tracks) return
    this.#tracks.scrollLeft = this.#pendingScroll()
    this.#anchor = null
    this.measure()
  }

  scrollTo(left: number): void {
    if (!this.#tracks) return
    this.#tracks.scrollLeft = left
    this.measure()
  }

  #toScreenX(clientX: number): number {
    return clientX - (this.#tracks?.getBoundingClientRect().left ?? 0) - this.#geometry.labelWidth
  }

  /** Keeps what is at a place of the screen there. */
  #anchorAt(screenX: number): ZoomAnchor {
    const { pxPerSec } = this.#store.get()
    return { time: pixelToTime(screenX + this.#pendingScroll(), pxPerSec, this.#geometry.trackPad), screenX }
  }

  #playheadAnchor(): ZoomAnchor {
    const time = editorStore.getState().currentTime
    const x = timeToPixel(time, this.#store.get().pxPerSec, this.#geometry.trackPad)
    return { time, screenX: x - this.#pendingScroll() }
  }

  /** The ruler of values covers what lies before the usual inset. */
  #isInView({ screenX }: ZoomAnchor): boolean {
    return screenX >= this.#geometry.trackPad - timelineInset(false) && screenX <= this.trackWidth
  }

  /** The scroll position at the present zoom: the one asked for, when its layout is still to come. */
  #pendingScroll(): number {
    if (!this.#anchor) return this.#tracks?.scrollLeft ?? 0
    const { time, screenX } = this.#anchor
    const { trackPad } = this.#geometry
    return Math.max(0, scrollLeftForAnchor(time, screenX, this.#store.get().pxPerSec, trackPad))
  }

  #clamp(zoom: number): number {
    const { minZoom, maxZoom } = this.#store.get()
    return Math.min(maxZoom, Math.max(minZoom, zoom))
  }

  #zoomTo(value: number, anchorNow: () => ZoomAnchor) {
    const zoom = this.#clamp(value)
    if (zoom === this.#store.get().pxPerSec) return
    this.#anchor = anchorNow()
    this.#setZoom(zoom)
  }

  /** The rows learn of the zoom and of the times in view at once, so that they are drawn only once. */
  #setZoom(pxPerSec: number) {
    batchChanges(() => {
      this.#store.set({ pxPerSec })
      const { duration, trackPad } = this.#geometry
      const furthest = timelineContentWidth(duration, pxPerSec, trackPad) - this.trackWidth
      this.#showSpan(Math.min(this.#pendingScroll(), Math.max(0, furthest)))
    })
  }

  #showSpan(left: number) {
    setVisibleTrack({ left, width: this.trackWidth })
  }
}
