import { trackerPositionAtFrame } from '../../../document/evaluation/tracker-samples.ts'
import type { Tracker } from '../../../document/records/tracking-types.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import { shownTrackersOf, type TrackingState } from '../session/tracking-state.ts'

export interface TrackerHit {
  tracker: Tracker
  center: Vec2
  /** The handle of either box, the tracker itself, or only the inside of its search box. */
  part: 'track' | 'search' | 'point' | 'inside'
}

/** In layout pixels. */
const TOLERANCE = 7

/** What lies under a point of the source. Selected trackers come first, and of those the ones drawn on top. */
export function hitTracker(state: TrackingState, point: Vec2, scale: number): TrackerHit | null {
  const isSelected = ({ id }: Tracker) => state.selectedTrackerIds.includes(id)
  const fromTop = shownTrackersOf(state).toReversed()
  const hits = [...fromTop.filter(isSelected), ...fromTop.filter((one) => !isSelected(one))].flatMap((tracker) => {
    const center = trackerPositionAtFrame(tracker, state.frame)
    const part = partAt(tracker, point.x - center.x, point.y - center.y, TOLERANCE / scale, isSelected(tracker))
    return part ? [{ tracker, center, part }] : []
  })
  return hits.find(({ part }) => part !== 'inside') ?? hits[0] ?? null
}

function partAt({ trackSize, searchSize }: Tracker, x: number, y: number, tolerance: number, isSelected: boolean) {
  const isAtCorner = (width: number, height: number) =>
    isSelected && Math.abs(x - width / 2) < tolerance && Math.abs(y - height / 2) < tolerance
  const isWithin = (width: number, height: number) => Math.abs(x) <= width / 2 && Math.abs(y) <= height / 2
  // In a small view the handles reach the middle, which must still move the tracker.
  if (Math.hypot(x, y) < trackSize / 4) return 'point' as const
  if (isAtCorner(trackSize, trackSize)) return 'track' as const
  if (isAtCorner(searchSize.x, searchSize.y)) return 'search' as const
  if (Math.hypot(x, y) < 1.6 * tolerance || isWithin(trackSize, trackSize)) return 'point' as const
  return isSelected && isWithin(searchSize.x, searchSize.y) ? ('inside' as const) : null
}
