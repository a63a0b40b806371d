/*
 * Shows a gradient parameter as a ramp below its row and writes changed stops to the property at
 * the panel's time. The selected stop is state of this row, while the paint editor lives in the
 * editor store. Selecting a stop therefore also re-targets that editor, provided it is already
 * open for this same gradient.
 */
import { useState } from 'react'
import type { Gradient, PropertyValue } from '../../../document/records/value-types.ts'
import { editorStore } from '../../state/editor-store.ts'
import { setPropertyOnSelection } from '../../state/multi-edit/property-edits.ts'
import { GradientRampEditor } from '../../properties/color/gradient-ramp-editor.tsx'
import { panelTime } from '../../properties/rows/panel-time.ts'
import styles from './parameter-controls.module.css'
import { ParameterRow, paramPath, type ParameterProps } from './parameter-row.tsx'

const BLACK_TO_WHITE: Gradient = [
  { pos: 0, color: { r: 0, g: 0, b: 0, a: 1 } },
  { pos: 1, color: { r: 1, g: 1, b: 1, a: 1 } },
]

/** A gradient with its stops on a ramp; the paint editor, while it is open, shows the selected one. */
export function GradientStopsRow(props: ParameterProps) {
  const { layerId, param, disabled } = props
  const [selected, setSelected] = useState(0)
  const path = paramPath(props)

  function editStop(index: number) {
    // The label counts from one and the index from zero, so index 0 opens as "Stop 1".
    editorStore.getState().openEffectColorEditor(layerId, path, `${param.name} Stop ${index + 1}`, index)
  }
  function select(index: number) {
    setSelected(index)
    const { colorEditor } = editorStore.getState()
    // Selecting must not open the editor by itself, and an editor that is open for another
    // property stays where it is. Double-clicking the ramp is what opens it.
    if (colorEditor && 'effectPath' in colorEditor && colorEditor.effectPath === path) editStop(index)
  }
  const ramp = (value: PropertyValue) => (
    <div
      className={styles.gradient}
      aria-disabled={disabled || undefined}
      inert={disabled}
      onDoubleClick={() => editStop(selected)}
    >
      <GradientRampEditor
        stops={Array.isArray(value) ? (value as Gradient) : BLACK_TO_WHITE}
        selectedIndex={selected}
        onSelect={select}
        onChange={(stops, index) => {
          // The stops are written before the selection moves, so an index that exists only in the
          // new stops is not handed to the paint editor ahead of them.
          setPropertyOnSelection(layerId, path, stops, panelTime())
          if (index !== undefined) select(index)
        }}
      />
    </div>
  )
  return <ParameterRow {...props} more={{ renderControl: () => null, below: ramp }} />
}
