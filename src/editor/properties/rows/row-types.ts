import type { ReactNode } from 'react'
import type { AxisName } from '../../../document/records/property-types.ts'
import type { PropertyValue } from '../../../document/records/value-types.ts'
import type { ScrubChangeSource } from '../../kit/scrub-field/number-field.tsx'
import type { PropertyReading } from './property-reading.ts'

/** What a property row is told. It reads everything else from the store, so that only a row that changes is redrawn. */
export interface PropertyRowProps {
  /** A layer of the active composition. */
  layerId: string
  path: string
  /** Also what the panel's search looks in. */
  label: string
  /** Without bounds, those of the path hold. */
  min?: number
  max?: number
  /** Change for each pixel of a drag. */
  perPixel?: number
  disabled?: boolean
  /** Makes a menu of these labels. */
  options?: readonly string[]
  /** What each option stores; its place in the list when unset. */
  optionValues?: readonly number[]
  /** A switch that stores 0 or 1. */
  checkbox?: boolean
  integer?: boolean
  /** Writes the value in place of the row. */
  onCommit?: (value: PropertyValue, time: number) => void
  /** The axes can be locked to their ratio, as those of a scale. */
  ratioLock?: boolean
  /** The path of a switch that makes both axes equal. */
  linkParamPath?: string
  allowModifiers?: boolean
  animatable?: boolean
  unit?: string
  timecodeFps?: number
  rotation?: boolean
  /** The tooltip of label and fields, in place of the property's help. */
  title?: string
  /** Adds a slider on this CSS background. */
  track?: string
  /** Of that slider. */
  step?: number
  /** That slider has the row's own name, and a double click resets it. */
  isSlider?: boolean
  /** How a menu looks: "text" is for the timeline's narrow rows. */
  menuAppearance?: 'field' | 'text'
  /** Of the property's curves in the graph editor, by axis; "v" for a number. */
  curveColors?: Readonly<Record<string, string>>
  /** Replaces the control; null leaves its place empty. */
  renderControl?: (displayedValue: PropertyValue) => ReactNode
  /** Stands before the control. */
  beside?: ReactNode
  /** A control that needs the whole width, under the line. */
  below?: (displayedValue: PropertyValue) => ReactNode
}

export type CommitValue = (value: PropertyValue, mode?: ScrubChangeSource, axis?: AxisName) => void

/** What a control within a row works with. */
export interface ValueEditorProps {
  row: PropertyRowProps
  reading: PropertyReading
  commit: CommitValue
}
