import type { TrackingRange } from '../../../tracking/frames/tracking-range.ts'
import { FrameRangeSlider, type FrameSegment } from '../../kit/tool-windows/frame-range-slider.tsx'
import { useSession, useTracking } from '../session/session-context.ts'
import { isReady, modeOf, rangeOf, selectedAmong, shownSolveOf, shownTrackersOf } from '../session/tracking-state.ts'

const SEGMENT_TITLES = {
  point: 'Green = tracked, red = low confidence',
  camera: 'Green = camera solved, red = interpolated',
  choose: undefined,
}

/** Runs of frames that went alike. A frame of which nothing is known ends a run. */
function segmentsOf({ start, end }: TrackingRange, wentWell: (frame: number) => boolean | undefined): FrameSegment[] {
  const segments: FrameSegment[] = []
  for (let frame = start; frame <= end; frame++) {
    const ok = wentWell(frame)
    const last = segments.at(-1)
    if (last && last.ok === ok && last.to === frame - 1) last.to = frame
    else if (ok !== undefined) segments.push({ from: frame, to: frame, ok })
  }
  return segments
}

export function FrameScrubber() {
  const session = useSession()
  const range = useTracking(rangeOf)
  const solve = useTracking(shownSolveOf)
  const samples = useTracking((state) => {
    const trackers = shownTrackersOf(state)
    return (selectedAmong(trackers, state.selectedTrackerIds)[0] ?? trackers[0])?.samples
  })
  const segments = segmentsOf(range, (frame) =>
    solve ? solve.frames[frame - solve.startFrame]?.solved : samples?.[frame]?.ok,
  )
  const frame = useTracking((state) => state.frame)
  const isDisabled = !useTracking(isReady)
  const mode = useTracking(modeOf)
  return (
    <FrameRangeSlider
      ariaLabel="Frame scrubber"
      {...range}
      frame={frame}
      segments={segments}
      segmentTitle={SEGMENT_TITLES[mode]}
      disabled={isDisabled}
      onScrub={(to) => session.goToFrame(to)}
    />
  )
}
