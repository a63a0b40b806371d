import type { Layer } from '../../../document/records/layer-types.ts'
import { showStatusMessage } from './status-message.ts'

const MESSAGE_MS = 8000

function hasTracking({ props }: Layer): boolean {
  const tracking = props.type === 'video' ? props.video.tracking : undefined
  return tracking !== undefined && (tracking.trackers.length > 0 || tracking.camera !== undefined)
}

/** For layers that show another film now: what was tracked stays, as it fits a new version of the same shot. */
export function tellOfKeptTracking(layers: readonly Layer[]): void {
  const [first, ...others] = layers.filter(hasTracking)
  if (!first) return
  const subject = others.length > 0 ? `“${first.name}” and ${others.length} more keep` : `“${first.name}” keeps`
  showStatusMessage(
    `${subject} the tracking of the film before. Track again if this is another shot.`,
    'info',
    MESSAGE_MS,
  )
}
