import { roundToFrame } from '../../state/time-functions.ts'

export type MarkerDragMode = 'move' | 'start' | 'end'

interface MarkerSpan {
  time: number
  /** None for a marker at one moment. */
  duration: number | undefined
}

export interface MarkerDragInput {
  /** At the press. */
  start: number
  end: number
  /** Where the pointer has the marker, or the end of it that is dragged. */
  time: number
  mode: MarkerDragMode
  fps: number
  minTime?: number | undefined
  maxTime?: number | undefined
  /** Ends that come this near, in seconds, make one moment of the range. */
  joinDistance: number
}

export function resolveMarkerDrag(drag: MarkerDragInput): MarkerSpan {
  const { start, end, time, mode, fps, minTime = -Infinity, maxTime = Infinity, joinDistance } = drag
  const within = (wanted: number, highest: number) => Math.max(minTime, Math.min(highest, roundToFrame(wanted, fps)))
  if (mode === 'move') {
    const length = Math.max(0, end - start)
    return { time: within(time, maxTime - length), duration: length || undefined }
  }
  const fixed = mode === 'start' ? end : start
  const dragged = within(time, maxTime)
  const length = mode === 'start' ? fixed - dragged : dragged - fixed
  if (length <= Math.max(joinDistance, 0.5 / fps)) return { time: fixed, duration: undefined }
  return { time: mode === 'start' ? dragged : fixed, duration: length }
}

/** How long the range is that a moment is split into, in pixels. */
const SPLIT_WIDTH = 12

/** A moment pulled apart: the range, and which end of it the drag goes on with. */
export function splitMarker(
  time: number,
  { fps, pxPerSec, minTime = -Infinity, maxTime = Infinity }: SplitRoom,
): { start: number; end: number; mode: 'start' | 'end' } {
  const length = Math.max(1 / fps, roundToFrame(SPLIT_WIDTH / pxPerSec, fps))
  return time >= maxTime
    ? { start: Math.max(minTime, time - length), end: time, mode: 'start' }
    : { start: time, end: Math.min(maxTime, time + length), mode: 'end' }
}

interface SplitRoom {
  fps: number
  pxPerSec: number
  minTime?: number | undefined
  maxTime?: number | undefined
}
