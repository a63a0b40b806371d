import type { AnimatedProperty } from '../../../document/records/property-types.ts'

/** What an expanded layer hands to the row of each of its properties. */
export interface TimelinePropertyRowProps {
  layerId: string
  path: string
  label: string
  prop: AnimatedProperty
  pxPerSec: number
  trackPad: number
  labelWidth: number
  /** In pixels, from where labels usually begin. */
  indent?: number
  /** False for the settings of modifiers. */
  allowModifiers?: boolean
  /** The property has rows of its modifiers' settings. */
  expandable?: boolean
  modExpanded?: boolean
  /** Gets the path, so that one function serves all rows. */
  onToggleModExpanded?: (path: string) => void
  locked?: boolean
}
