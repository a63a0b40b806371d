/*
 * Renders the settings of a text variable: its name, its mode, and the rows that belong to that
 * mode. `VariableSettings` looks the rows up in `ROWS_OF_MODE` and gives each part the same props.
 * Names, choices, digit counts and the check box write through `updateHere`, which addresses a
 * single layer, whereas the numeric fields go through the shared `SettingRow`. The name is edited
 * as free text and is cleaned and stored only when its field loses focus.
 */
import type { KeyboardEvent } from 'react'
import type { TextVariableModifier } from '../../../document/records/property-types.ts'
import type { ModifierPatch } from '../../state/actions/modifiers.ts'
import { HeldTextField } from '../../kit/held-text-field.tsx'
import { editorStore } from '../../state/editor-store.ts'
import { CheckmarkBox } from '../rows/checkmark-box.tsx'
import { RowLine } from '../rows/row-line.tsx'
import styles from './modifier-card.module.css'
import { ChoiceRow, SettingRow, WholeNumberRow, type ModifierProps } from './modifier-rows.tsx'

type Props = ModifierProps<TextVariableModifier>

/** Variables belong to the text of one layer. */
function updateHere({ layerId, path, modifier }: Props, patch: ModifierPatch) {
  // The store is read at the moment of the edit, so this needs no subscription and works from
  // plain event handlers.
  editorStore.getState().updateModifier(layerId, path, modifier.id, patch)
}

function NameRow(props: Props) {
  const { varName } = props.modifier
  // Enter and Escape both end in a blur, and the blur runs `commit`. Escape puts the stored name
  // back first, so `commit` then finds nothing to change.
  function leaveByKey(event: KeyboardEvent<HTMLInputElement>) {
    // While an input method is composing, Enter and Escape belong to it and must not leave the
    // field.
    if (event.nativeEvent.isComposing || (event.key !== 'Enter' && event.key !== 'Escape')) return
    event.preventDefault()
    // Keeps handlers further up from acting on the same key press.
    event.stopPropagation()
    if (event.key === 'Escape') event.currentTarget.value = varName
    event.currentTarget.blur()
  }
  function commit(input: HTMLInputElement) {
    // Lower case must come before the filter: "Score 2" becomes "score", but filtering first would
    // drop the capital and leave "core".
    const name = input.value.toLowerCase().replaceAll(/[^a-z]/g, '')
    // A name that is taken is refused; what holds is shown again.
    input.value = varName
    // Input without a Latin letter, such as "123", is empty by now and changes nothing. Leaving
    // the field with the name untouched writes nothing either.
    if (name && name !== varName) updateHere(props, { varName: name })
  }
  return (
    <RowLine
      label="Variable Name"
      title="Name the placeholder used to insert this variable into the layer's source text. Use lowercase letters only."
    >
      <HeldTextField
        className={styles.text}
        text={varName}
        aria-label="Variable name (lowercase letters only)"
        title={`Type <${varName}> in the Source Text to place this variable`}
        onKeyDown={leaveByKey}
        onBlur={({ target }) => commit(target)}
      />
    </RowLine>
  )
}

const MODES = [
  { value: 'time', label: 'Time Display' },
  { value: 'counter', label: 'Counter' },
  { value: 'frames', label: 'Frame Counter' },
] as const

const TIME_FORMATS = [
  { value: 'mm:ss', label: 'MM:SS' },
  { value: 'hh:mm:ss', label: 'HH:MM:SS' },
  { value: 'ss', label: 'Seconds' },
  { value: 'ss.d', label: 'Seconds.d' },
] as const

/**
 * A variable without a format is shown as `mm:ss`, but that default is stored only if it is picked
 * from the menu.
 */
function TimeRows(props: Props) {
  return (
    <>
      <ChoiceRow<string>
        label="Format"
        ariaLabel="Time format"
        title="Choose how the variable formats its time display."
        value={props.modifier.timeFormat ?? 'mm:ss'}
        options={TIME_FORMATS}
        onChange={(timeFormat) => updateHere(props, { timeFormat })}
      />
      <SettingRow {...props} field="timeOffset" label="Time Offset" perPixel={0.02} unit="s" />
    </>
  )
}

const SEPARATOR_HELP = 'Group counter digits with thousands separators for easier reading.'

/**
 * The value has a `SettingRow`, while decimals and separator are plain settings patched directly
 * on this layer's modifier.
 */
function CounterRows(props: Props) {
  const { decimals, separator } = props.modifier
  return (
    <>
      <SettingRow {...props} field="counterValue" label="Value" perPixel={0.5} />
      <WholeNumberRow
        label="Decimals"
        ariaLabel="Decimal places"
        title="Set how many digits appear after the decimal point in the counter."
        value={decimals}
        max={6}
        onChange={(next) => updateHere(props, { decimals: next })}
      />
      <RowLine label="Separator" title={SEPARATOR_HELP}>
        <CheckmarkBox
          checked={separator}
          label="Thousands separator"
          onChange={(next) => updateHere(props, { separator: next })}
        />
      </RowLine>
    </>
  )
}

function FrameRows(props: Props) {
  return (
    <>
      <SettingRow {...props} field="frameOffset" label="Frame Offset" perPixel={0.25} />
      <WholeNumberRow
        label="Zero Padding"
        ariaLabel="Zero padding digits"
        title="Set the minimum digit count for the frame number, adding leading zeros when needed."
        value={props.modifier.padding}
        max={8}
        onChange={(padding) => updateHere(props, { padding })}
      />
    </>
  )
}

/**
 * The keys must match the values in `MODES`. A mode without an entry here would leave
 * `VariableSettings` with no component to render.
 */
const ROWS_OF_MODE = { time: TimeRows, counter: CounterRows, frames: FrameRows }

/** The settings of a variable that stands in the source text. */
export function VariableSettings(props: Props) {
  const { varName, mode } = props.modifier
  // The capital letter matters: JSX would take a lower-case name for an HTML element. A new mode
  // mounts different rows, and the patch that sets it names only `mode`.
  const Rows = ROWS_OF_MODE[mode]
  return (
    <>
      <NameRow {...props} />
      <p className={styles.hint}>Type &lt;{varName}&gt; in the text to place it</p>
      <ChoiceRow
        label="Mode"
        ariaLabel="Variable mode"
        title="Choose whether the variable displays time, an animated counter, or a frame number."
        value={mode}
        options={MODES}
        onChange={(next) => updateHere(props, { mode: next })}
      />
      <Rows {...props} />
    </>
  )
}
