/*
 * Picks the settings for one modifier by its `type` and renders them as a column of rows. The
 * exported component looks the kind up in `SETTINGS` and hands its props on unchanged; some
 * entries are components from neighbouring modules, the others are defined below. Numeric rows
 * receive the whole props plus the name of the `field` they edit, while the loop menus write their
 * patches through `updateAll`. The formula editor is fetched only when a formula is first shown.
 */
import { type ComponentType, lazy, Suspense } from 'react'
import type { FormulaModifier, LoopModifier, Modifier, ModifierKind } from '../../../document/records/property-types.ts'
import { AudioSettings } from './audio-settings.tsx'
import { LinkSettings } from './link-settings.tsx'
import styles from './modifier-card.module.css'
import { AxisRow, ChoiceRow, FactorRow, SettingRow, updateAll, type ModifierProps } from './modifier-rows.tsx'
import { VariableSettings } from './variable-settings.tsx'

/**
 * Picks out of the `Modifier` union what carries this `type`, so a component listed under `loop`
 * is checked against the loop's own fields.
 */
type OfKind<Kind extends ModifierKind> = Extract<Modifier, { type: Kind }>

/** What the card of each kind of modifier holds. */
const SETTINGS: { readonly [Kind in ModifierKind]: ComponentType<ModifierProps<OfKind<Kind>>> } = {
  wiggle: WiggleSettings,
  loop: LoopSettings,
  bounce: BounceSettings,
  overshoot: OvershootSettings,
  textvar: VariableSettings,
  audio: AudioSettings,
  time: TimeSettings,
  parent: LinkSettings,
  framedrop: FramedropSettings,
  formula: FormulaSettings,
}

export function ModifierSettings(props: ModifierProps) {
  // Indexing by a union of kinds gives a union of components with different props, which
  // TypeScript won't render with the general props. The cast holds because the key is read from
  // the same modifier that is passed on.
  const Settings = SETTINGS[props.modifier.type] as ComponentType<ModifierProps>
  return <Settings {...props} />
}

function WiggleSettings(props: ModifierProps) {
  return (
    <>
      {props.components > 1 && <AxisRow {...props} label="Wiggle axis" />}
      <SettingRow {...props} field="frequency" label="Frequency" min={0} perPixel={0.05} />
      <SettingRow {...props} field="amplitude" label="Amplitude" perPixel={0.5} />
      <SettingRow {...props} field="phase" label="Phase" perPixel={0.02} unit="s" />
    </>
  )
}

const LOOP_TYPES = [
  { value: 'cycle', label: 'Cycle' },
  { value: 'pingpong', label: 'Ping Pong' },
  { value: 'offset', label: 'Offset' },
  { value: 'continue', label: 'Continue' },
] as const

const LOOP_DIRECTIONS = [
  { value: 'in', label: 'In' },
  { value: 'out', label: 'Out' },
  { value: 'both', label: 'Both' },
] as const

function LoopSettings(props: ModifierProps<LoopModifier>) {
  // A loop without a direction reads as `both`, and choosing Both stores `undefined` again. The
  // two must change together, or the menu would show something other than what was picked.
  const { loopType, direction = 'both' } = props.modifier
  return (
    <>
      <ChoiceRow
        label="Loop Type"
        ariaLabel="Loop type"
        title="Choose whether the animation repeats, alternates direction, accumulates an offset, or continues its endpoint motion."
        value={loopType}
        options={LOOP_TYPES}
        onChange={(next) => updateAll(props, { loopType: next })}
      />
      <ChoiceRow
        label="Direction"
        ariaLabel="Loop direction"
        title="Apply the loop before the first keyframe, after the last keyframe, or on both sides."
        value={direction}
        options={LOOP_DIRECTIONS}
        onChange={(next) => updateAll(props, { direction: next === 'both' ? undefined : next })}
      />
    </>
  )
}

function BounceSettings(props: ModifierProps) {
  return (
    <>
      <SettingRow {...props} field="amplitude" label="Amplitude" min={0} perPixel={0.25} />
      <SettingRow {...props} field="decay" label="Decay" min={0} perPixel={0.05} />
      <SettingRow {...props} field="maxBounces" label="Max Bounces" min={0} max={20} integer perPixel={0.1} />
    </>
  )
}

function OvershootSettings(props: ModifierProps) {
  return (
    <>
      <SettingRow {...props} field="amplitude" label="Amplitude" min={0} perPixel={0.25} />
      <SettingRow {...props} field="frequency" label="Frequency" min={0} perPixel={0.05} />
      <SettingRow {...props} field="decay" label="Decay" min={0} perPixel={0.05} />
    </>
  )
}

function TimeSettings(props: ModifierProps) {
  // Any other axis value, or none, keeps the rate as a single factor.
  const isSplit = props.modifier.axis === 'unlinked'
  return (
    <>
      {props.components > 1 && <AxisRow {...props} label="Time drift axis" />}
      <FactorRow {...props} field="multiplier" label="Rate" perPixel={0.5} isSplit={isSplit} animatable={false} />
    </>
  )
}

function FramedropSettings(props: ModifierProps) {
  return <SettingRow {...props} field="frameRate" label="Frame Rate" min={0} perPixel={0.1} unit="fps" />
}

/**
 * `lazy` needs a module with a default export, so the named one is wrapped. The import starts at
 * the first render and its result is reused afterwards.
 */
const FormulaEditor = lazy(async () => ({ default: (await import('../formulas/formula-editor.tsx')).FormulaEditor }))

/**
 * The key joins layer, path and modifier id, so React mounts a new editor when one of them
 * changes, and state held for one formula can't carry over to another.
 */
function FormulaSettings({ layerId, path, modifier: { id } }: ModifierProps<FormulaModifier>) {
  return (
    <Suspense fallback={<div className={styles.formulaPlace} />}>
      <FormulaEditor key={`${layerId} ${path} ${id}`} layerId={layerId} path={path} modifierId={id} />
    </Suspense>
  )
}
