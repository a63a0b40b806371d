import type { PropertyRowRef } from '../editor-store-types.ts'
import type { HandleChannel } from '../properties/handle-anchors.ts'

/** A plotted property and the name shown for it. */
export interface GraphTarget {
  target: PropertyRowRef
  label: string
}

/** A curve on the screen. */
export interface VisibleChannel {
  target: PropertyRowRef
  channel: HandleChannel
  color: string
}
