import type { Tracker, TrackerParentMode, TrackerRef } from '../../../document/records/tracking-types.ts'

/** What layers, and stabilised pictures, can follow of trackers. */
export const TRACKER_FOLLOW_OPTIONS: readonly { value: TrackerParentMode; label: string; description: string }[] = [
  { value: 'position', label: 'Position', description: 'Follows one tracker' },
  {
    value: 'position-rotation',
    label: 'Position & Rotation',
    description: 'Also turns with the line between two trackers',
  },
  {
    value: 'position-rotation-scale',
    label: 'Position, Rotation & Scale',
    description: 'Also grows and shrinks with the distance between them',
  },
]

/** Empty ids stand for no tracker. */
export interface TrackerChoice {
  mode: TrackerParentMode
  first: string
  second: string
}

function otherThan(trackers: readonly Tracker[], trackerId: string): string {
  return trackers.find(({ id }) => id !== trackerId)?.id ?? ''
}

export function initialTrackerChoice(trackers: readonly Tracker[], initial: TrackerRef | null): TrackerChoice {
  const has = (trackerId: string | null | undefined) => trackers.some(({ id }) => id === trackerId)
  const first = initial && has(initial.trackerId) ? initial.trackerId : (trackers[0]?.id ?? '')
  const second = initial?.secondaryTrackerId
  return {
    mode: initial?.mode ?? 'position',
    first,
    second: second && has(second) && second !== first ? second : otherThan(trackers, first),
  }
}

/** The two are never the same. */
export function chooseFirstTracker(trackers: readonly Tracker[], choice: TrackerChoice, first: string): TrackerChoice {
  return { ...choice, first, second: choice.second === first ? otherThan(trackers, first) : choice.second }
}

/** A mode that needs two trackers gets a second one. */
export function chooseFollowMode(trackers: readonly Tracker[], choice: TrackerChoice, mode: TrackerParentMode) {
  const lacksSecond = mode !== 'position' && !chosenTrackers({ ...choice, mode })
  return { ...choice, mode, second: lacksSecond ? otherThan(trackers, choice.first) : choice.second }
}

/** Null while something is still to be chosen. */
export function chosenTrackers({ mode, first, second }: TrackerChoice): TrackerRef | null {
  if (!first) return null
  if (mode === 'position') return { trackerId: first, mode, secondaryTrackerId: null }
  return second && second !== first ? { trackerId: first, mode, secondaryTrackerId: second } : null
}
