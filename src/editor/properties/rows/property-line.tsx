/*
 * Builds the editing line of one property from a single reading, which supplies the stopwatch,
 * label, value editor and track with the same values. Edits from the value editor and the track go
 * through one `commit` function bound to the row. A pick that runs in the store changes the line's
 * role: its pointer handlers then capture presses and clicks before any control inside sees them.
 * Without a pick, a press first reveals the effect that the row belongs to.
 */
import type { MouseEvent, PointerEvent, ReactNode } from 'react'
import { allowedModifierKinds } from '../../../document/effects/parameter-rules.ts'
import { applyPropertyPick, canPickProperty } from '../formulas/property-picks.ts'
import { classNames } from '../../kit/class-names.ts'
import { useStoreWhenOnScreen } from '../../kit/on-screen.ts'
import { openModifierMenu } from '../modifiers/modifier-menu.tsx'
import { findActiveLayer, getActiveComp } from '../../state/document-lookups.ts'
import { editorStore, type EditorState } from '../../state/editor-store.ts'
import { toggleStopwatchOnSelection } from '../../state/multi-edit/property-edits.ts'
import { getPropertyAtPath } from '../../state/properties/property-access.ts'
import { Stopwatch, StopwatchPlace } from './keyframe-toggle.tsx'
import { panelTime } from './panel-time.ts'
import styles from './property-row.module.css'
import { usePropertyReading, type PropertyReading } from './property-reading.ts'
import { initRowCompaction } from './row-compaction.ts'
import { commitRowValue, resetRow, revealEffectOfRow, rowDefaultValue, selectRowKeyframes } from './row-edits.ts'
import type { CommitValue, PropertyRowProps } from './row-types.ts'
import { TrackSlider } from './track-slider.tsx'
import { ValueEditor } from './value-editors.tsx'

/** What a running pick of a property makes of a row. */
type PickRole = 'formulaTarget' | 'linkTarget' | 'refused' | null

/**
 * Null means that no pick runs, while 'refused' means that one runs which can't use this property.
 * The difference matters: a refused row still blocks its controls, but isn't marked as a target.
 * Without an active composition the check gets an empty list of layers.
 */
function pickRoleOf({ propPickTarget: pick, project }: EditorState, layerId: string, path: string): PickRole {
  if (!pick) return null
  if (!canPickProperty(getActiveComp(project)?.layers ?? [], pick, { layerId, path })) return 'refused'
  return pick.kind === 'formula' ? 'formulaTarget' : 'linkTarget'
}

/**
 * The editing line of one property: stopwatch, label and control. Modifier cards build their settings from it; panels
 * use `PropertyRow`, which follows the search and shows the modifiers.
 */
export function PropertyLine({ modifierList, ...row }: PropertyRowProps & { modifierList?: ReactNode }) {
  const { layerId, path, disabled = false } = row
  const reading = usePropertyReading(layerId, path, row.animatable)
  const pickRole = useStoreWhenOnScreen((state) => pickRoleOf(state, layerId, path))
  // The early return has to stay below the hooks, because React needs the same hooks in the same
  // order on each render.
  if (!reading) return null
  // A title given by the row wins over the help text of the property.
  const help = row.title ?? reading.help
  const commit: CommitValue = (value, mode, axis) => commitRowValue(row, value, mode, axis)
  const isTarget = pickRole === 'formulaTarget' || pickRole === 'linkTarget'
  return (
    <div data-property-source-path={path} data-property-source-layer={layerId}>
      <div
        ref={initRowCompaction}
        className={styles.line}
        data-property-tooltip={help}
        data-pick-target={isTarget ? '' : undefined}
        data-picking={pickRole ? '' : undefined}
        data-disabled={disabled || undefined}
        aria-disabled={disabled || undefined}
        {...(pickRole ? pickHandlers(layerId, path) : { onPointerDownCapture: () => reveal(row) })}
      >
        {reading.isAnimatable ? <RowStopwatch row={row} reading={reading} /> : <StopwatchPlace />}
        <RowLabel row={row} reading={reading} pickRole={pickRole} help={help} />
        <span className={styles.values}>
          {row.beside}
          <ValueEditor row={row} reading={reading} commit={commit} />
        </span>
      </div>
      <RowTrack row={row} reading={reading} commit={commit} />
      {row.below?.(reading.displayedValue)}
      {reading.hasModifiers && modifierList}
    </div>
  )
}

/**
 * Runs in the capture phase, so it comes before the pressed control handles the event itself.
 */
function reveal({ disabled, layerId, path }: PropertyRowProps) {
  if (!disabled) revealEffectOfRow(layerId, path)
}

/**
 * Called while the event is still on its way down, so stopping it there keeps it from the controls
 * inside the row.
 */
function consume(event: MouseEvent | PointerEvent) {
  event.preventDefault()
  event.stopPropagation()
}

/** While a pick runs, no control of the row notices the pointer. */
function pickHandlers(layerId: string, path: string) {
  return {
    onPointerDownCapture: consume,
    // A click still follows a pointer press whose default was prevented, so the pick is applied
    // here. The target is read from the store at the click, since it may have ended after the row
    // was last drawn.
    onClickCapture(event: MouseEvent) {
      consume(event)
      const pick = editorStore.getState().propPickTarget
      if (pick) applyPropertyPick(pick, { layerId, path })
    },
  }
}

/**
 * The menu is filled from the store as it is at the click, not from the last drawing. A row whose
 * default is null gets no reset entry, because spreading `false` adds nothing; a disabled row with
 * a default keeps the entry but has it disabled.
 */
function openRowMenu(event: MouseEvent, row: PropertyRowProps) {
  const { layerId, path, disabled } = row
  const layer = findActiveLayer(editorStore.getState().project, layerId)
  if (!layer) return
  const modifiers = getPropertyAtPath(layer, path)?.modifiers ?? []
  const canReset = rowDefaultValue(row) !== null
  openModifierMenu(event, layerId, path, modifiers, allowedModifierKinds(layer, path), [], {
    ...(canReset && { onReset: () => resetRow(row) }),
    resetDisabled: disabled,
  })
}

interface RowPartProps {
  row: PropertyRowProps
  reading: PropertyReading
}

/**
 * The hint is joined from two optional parts. A property that only holds and may have modifiers
 * gets ' (Hold keyframes only). Alt+click: Animation Modifiers'; one with neither trait gets an
 * empty string.
 */
function RowStopwatch({ row, reading }: RowPartProps) {
  const { allowModifiers = true } = row
  const hint =
    (reading.isHoldOnly ? ' (Hold keyframes only)' : '') + (allowModifiers ? '. Alt+click: Animation Modifiers' : '')
  return (
    <Stopwatch
      isKeyed={reading.isKeyed}
      hasModifiers={reading.hasModifiers}
      label={row.label}
      hint={hint}
      disabled={row.disabled}
      onClick={(event) => {
        // Alt+click opens the same menu as a right click, but only where modifiers are allowed;
        // otherwise it toggles the stopwatch like a plain click.
        if (event.altKey && allowModifiers) openRowMenu(event, row)
        else toggleStopwatchOnSelection(row.layerId, row.path, panelTime())
      }}
      onContextMenu={allowModifiers ? (event) => openRowMenu(event, row) : undefined}
    />
  )
}

const PICK_HINTS = {
  formulaTarget: 'Click to insert into the Formula',
  linkTarget: 'Click to use as the Parent source',
}

/**
 * A disabled label leaves the tab order and is marked with `aria-disabled`, not with the native
 * attribute, so it still receives pointer events such as the right click that opens the menu. The
 * help text takes precedence over the hint, so the pick hints show only on properties without
 * help.
 */
function RowLabel({ row, reading, pickRole, help }: RowPartProps & { pickRole: PickRole; help?: string }) {
  const { label, disabled = false, allowModifiers = true } = row
  const hint = pickRole === null || pickRole === 'refused' ? 'Double-click to reset to default' : PICK_HINTS[pickRole]
  const hasMenu = allowModifiers && reading.isAnimatable
  return (
    <button
      type="button"
      className={styles.label}
      title={help ?? hint}
      tabIndex={disabled ? -1 : 0}
      aria-disabled={disabled || undefined}
      data-property-label=""
      data-pick-target={pickRole && pickRole !== 'refused' ? '' : undefined}
      onClick={(event) => {
        if (!disabled) selectRowKeyframes(row.layerId, row.path, event)
      }}
      onDoubleClick={() => resetRow(row)}
      onContextMenu={hasMenu ? (event) => openRowMenu(event, row) : undefined}
    >
      {label}
    </button>
  )
}

/**
 * A track needs a numeric value and both ends of a range, and gives way to a list of options or a
 * checkbox.
 */
function RowTrack({ row, reading, commit }: RowPartProps & { commit: CommitValue }) {
  const { track, options, checkbox, label, step, isSlider, disabled } = row
  const { displayedValue, range } = reading
  // The row's own limits win one by one, and a limit of 0 counts: a row with `min` 0 and no `max`,
  // over a range of -100 to 100, gets a track from 0 to 100.
  const [min, max] = [row.min ?? range.min, row.max ?? range.max]
  const isShown = track && min !== undefined && max !== undefined && !options && !checkbox
  if (!isShown || typeof displayedValue !== 'number') return null
  return (
    <div className={classNames(styles.track)}>
      <TrackSlider
        track={track}
        value={displayedValue}
        min={min}
        max={max}
        step={step}
        label={isSlider ? label : `${label} slider`}
        disabled={disabled}
        onCommit={commit}
        onReset={isSlider ? () => resetRow(row) : undefined}
      />
    </div>
  )
}
