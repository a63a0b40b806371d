import type { Rect } from '../../../../document/records/value-types.ts'
import type { KeyframeSet } from '../../../state/properties/keyframe-set.ts'

interface GraphTip {
  /** Above its middle. */
  x: number
  y: number
  text: string
  isWarning: boolean
}

interface ReadoutLine {
  label: string
  color: string
  value: string
}

/** Names the value of a curve under the resting pointer. */
export interface GraphReadout {
  x: number
  y: number
  time: number
  frame: number
  lines: readonly ReadoutLine[]
}

/** What lies over the curves while something is dragged or asked for, in pixels of the plot area. */
export interface GraphMarks {
  marquee: Rect | null
  tip: GraphTip | null
  /** Keyframes that a drag is about to replace. */
  replaced: KeyframeSet | null
  /** What a click with Ctrl would do. */
  preview: { x: number; y: number; removes: boolean } | null
  readout: GraphReadout | null
}

export const NO_MARKS: GraphMarks = { marquee: null, tip: null, replaced: null, preview: null, readout: null }
