import type { TextProps } from '../../../document/records/layer-types.ts'
import type { AnimatedProperty } from '../../../document/records/property-types.ts'
import { withTextStyleSnapshot } from '../../../document/text/style-snapshots.ts'
import { getActiveComp } from '../document-lookups.ts'
import { getState } from '../store-state.ts'
import { plainRecord } from '../working-copy.ts'
import { keyframeAt } from './property-access.ts'

/** How far a keyframe is shown beside its own time: rows show those between two frames on the nearest one. */
export const halfFrame = () => 0.5 / (getActiveComp(getState().project)?.fps ?? 30)

/**
 * To be called before an edit at a time. Another frame rate leaves keyframes between two frames, and their rows show
 * them on the nearest one: without another keyframe there, the one that is shown moves onto the time, and is edited.
 */
export function takeShownKeyframe(property: AnimatedProperty, time: number): void {
  if (property.keyframes.length === 0 || keyframeAt(property, time)) return
  const distances = plainRecord(property.keyframes).map((key) => Math.abs(key.time - time))
  const nearest = Math.min(...distances)
  if (nearest < halfFrame()) property.keyframes[distances.indexOf(nearest)]!.time = time
}

/** Lets `edit` change a text as it shows at the playhead, where a keyed text has a style of its own. */
export function editShownText(text: TextProps, edit: () => void): void {
  const { currentTime } = getState()
  takeShownKeyframe(text.content, currentTime)
  withTextStyleSnapshot(text, currentTime, edit)
}
