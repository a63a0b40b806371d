import { useCallback, useSyncExternalStore } from 'react'
import { createStore } from '../../base/observable-store.ts'
import type { Keyframe } from '../../document/records/property-types.ts'
import { useOnScreen } from '../kit/on-screen.ts'
import { pixelToTime } from '../kit/time-mapping.ts'

/** A stretch of the time area in pixels, counted like `timeToPixel`. */
export interface TrackSpan {
  start: number
  end: number
}

/** Drawn elements may reach this far beyond their time. */
const MARGIN = 256
/** The span moves in steps, so that scrolling seldom redraws anything. */
const STEP = 512

const store = createStore<TrackSpan>({ start: -Infinity, end: Infinity })

/** For the panel: what it shows now. Null when it goes away; then everything counts as visible. */
export function setVisibleTrack(visible: { left: number; width: number } | null): void {
  if (!visible) return store.set({ start: -Infinity, end: Infinity })
  const { left, width } = visible
  store.set({
    start: Math.floor((left - MARGIN) / STEP) * STEP,
    end: Math.ceil((left + width + MARGIN) / STEP) * STEP,
  })
}

/** The part of the time area that is worth drawing: what is in view, and some more on both sides. */
export function useTrackSpan(): TrackSpan {
  const isOnScreen = useOnScreen()
  const subscribe = useCallback(
    (listener: () => void) => (isOnScreen ? store.subscribe(listener) : () => {}),
    [isOnScreen],
  )
  return useSyncExternalStore(subscribe, store.get)
}

/** The keyframes that lie in the span. They are ordered by time, so that long lists cost no more than short ones. */
export function keyframesInSpan<Key extends Pick<Keyframe, 'time'>>(
  keyframes: readonly Key[],
  { start, end }: TrackSpan,
  pxPerSec: number,
  trackPad: number,
): readonly Key[] {
  const first = firstKeyframeFrom(keyframes, pixelToTime(start, pxPerSec, trackPad))
  const last = firstKeyframeFrom(keyframes, pixelToTime(end, pxPerSec, trackPad))
  return first === 0 && last === keyframes.length ? keyframes : keyframes.slice(first, last)
}

/** The index of the first keyframe at the time or later; the length of the list when there is none. */
export function firstKeyframeFrom(keyframes: readonly Pick<Keyframe, 'time'>[], time: number): number {
  let [low, high] = [0, keyframes.length]
  while (low < high) {
    const middle = (low + high) >> 1
    if (keyframes[middle]!.time < time) low = middle + 1
    else high = middle
  }
  return low
}
