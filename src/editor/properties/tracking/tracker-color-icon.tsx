import { Crosshair } from 'lucide-react'
import type { Tracker } from '../../../document/records/tracking-types.ts'
import { trackerLabelColor } from '../../state/label-colors.ts'

/** Stands before a tracker's name wherever one is listed. */
export function TrackerColorIcon({ tracker }: { tracker: Pick<Tracker, 'id' | 'color'> }) {
  return <Crosshair color={trackerLabelColor(tracker)} aria-hidden />
}
