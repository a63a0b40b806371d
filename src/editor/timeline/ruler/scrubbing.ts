import { useEffect, useRef, type PointerEvent } from 'react'
import { startDragAutoScroll, type DragAutoScroller } from '../../kit/drag-auto-scroll.ts'
import { clientXToTime } from '../../kit/time-mapping.ts'
import { askForTyped } from '../../kit/typed-values.ts'
import { editorStore } from '../../state/editor-store.ts'
import { clampToCompDuration, roundToFrame } from '../../state/time-functions.ts'
import { timelineTracks } from '../element-markers.ts'
import { snapStep } from '../snap-times.ts'
import { capturePointer } from '../../kit/capture-pointer.ts'
import type { TimelineView } from '../timeline-view.ts'

function timeFromClientX(clientX: number, view: TimelineView, tracks: HTMLElement): number {
  const { labelWidth, trackPad, fps, duration } = view.geometry
  const { pxPerSec } = view.store.get()
  const { left } = tracks.getBoundingClientRect()
  const time = clientXToTime(clientX, left, labelWidth, tracks.scrollLeft, pxPerSec, trackPad)
  return roundToFrame(clampToCompDuration({ duration }, time), fps)
}

interface Scrub {
  clientX: number
  isSnapping: boolean
  scroller: DragAutoScroller
}

/** Pressing and dragging on the ruler moves the playhead, also while the pointer rests at an edge and the view scrolls. */
export function useScrubbing(view: TimelineView) {
  const scrub = useRef<Scrub | null>(null)
  useEffect(
    () =>
      // A drag scrolls by itself, and playback leaves the view alone.
      editorStore.subscribe((state, previous) => {
        const isSameComp = state.project.activeCompId === previous.project.activeCompId
        if (state.currentTime === previous.currentTime || state.isPlaying || scrub.current || !isSameComp) return
        view.revealPlayhead()
      }),
    [view],
  )

  function update() {
    const tracks = timelineTracks()
    if (!scrub.current || !tracks) return
    const time = timeFromClientX(scrub.current.clientX, view, tracks)
    const { pxPerSec } = view.store.get()
    editorStore.getState().setTime(time + (scrub.current.isSnapping ? snapStep([time], [], pxPerSec) : 0))
  }

  function follow(event: PointerEvent) {
    if (!scrub.current) return
    Object.assign(scrub.current, { clientX: event.clientX, isSnapping: event.shiftKey })
    scrub.current.scroller.update(event.clientX, event.clientY)
    update()
  }

  function end() {
    scrub.current?.scroller.stop()
    scrub.current = null
  }

  function begin(event: PointerEvent<HTMLElement>) {
    const tracks = timelineTracks()
    if (event.button === 1 || !tracks) return
    end()
    // The press takes the focus only afterwards, and a number that was typed belongs to the time from before.
    if (document.activeElement instanceof HTMLInputElement) askForTyped(document.activeElement)
    capturePointer(event.currentTarget, event.pointerId)
    const scroller = startDragAutoScroll(tracks, update, { axes: 'x', insetLeft: view.geometry.labelWidth })
    scrub.current = { clientX: event.clientX, isSnapping: event.shiftKey, scroller }
    update()
  }

  return {
    onPointerDown: begin,
    onPointerMove: follow,
    onPointerUp: end,
    onPointerCancel: end,
    onLostPointerCapture: end,
  }
}
