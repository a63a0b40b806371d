/*
 * Renders the fixed left part of a property row: modifier toggle, keyframe navigator, stopwatch,
 * graph switch, label and value. The width of the gutter alone decides which of these fit and how
 * large the side insets are. The parts hold no state of their own; they get the row's props and
 * pass clicks on to the shared row and selection functions, which work on the stores.
 */
import { ChevronDown, ChevronRight } from 'lucide-react'
import { memo, type MouseEvent } from 'react'
import type { AnimatedProperty } from '../../../document/records/property-types.ts'
import { Stopwatch } from '../../properties/rows/keyframe-toggle.tsx'
import { panelTime } from '../../properties/rows/panel-time.ts'
import { resetRow, revealEffectOfRow } from '../../properties/rows/row-edits.ts'
import { classNames } from '../../kit/class-names.ts'
import { keepPointerEvents } from '../../kit/popup-owner.ts'
import { toggleStopwatchOnSelection } from '../../state/multi-edit/property-edits.ts'
import { GraphToggleButton } from './graph-toggle-button.tsx'
import { KeyframeNavigator } from './keyframe-navigator.tsx'
import { PropertyValues } from './property-values.tsx'
import { clickRowLabel, openModifiersOf, openRowMenu } from './row-label-clicks.ts'
import styles from './keyframes.module.css'

/** What a running pick of a property makes of a row. */
export type PickFit = 'target' | 'unfit' | null

interface RowGutterProps {
  layerId: string
  path: string
  label: string
  prop: AnimatedProperty
  labelWidth: number
  indent: number
  allowModifiers: boolean
  expandable: boolean
  modExpanded: boolean
  /**
   * May be undefined, in which case a click on the toggle does nothing.
   */
  onToggleModExpanded: ((path: string) => void) | undefined
  isLocked: boolean
  isSelectable: boolean
  isSelected: boolean
  fit: PickFit
}

/** Up to these widths a gutter goes without the arrows of the navigator, the navigator, and the graph switch. */
const NARROW = { arrows: 292, navigator: 240, graphToggle: 196 }
/** Below this width numbers get less room. Known from the width alone: a timeline has too many rows to measure them. */
const COMPACT = 430

function sideInset(labelWidth: number): number {
  // The inset shrinks by 1 px for every 4 px of width below 480 and stays between 20 and 40: a
  // width of 480 gives 40, 440 gives 30, and 400 or less gives 20.
  return Math.round(Math.min(40, Math.max(20, 40 - (480 - labelWidth) / 4)))
}

/** Left of the keyframes, and in place while these scroll. */
export const RowGutter = memo(function RowGutter(props: RowGutterProps) {
  const { layerId, path, label, prop, labelWidth, isLocked, isSelected } = props
  const inset = sideInset(labelWidth)
  // At a width of 250, for example, the navigator is there with its arrows hidden and the graph
  // switch is shown; at 240 the navigator goes as a whole.
  const shared = { layerId, path, label, prop, disabled: isLocked }
  return (
    <div
      role="rowheader"
      className={classNames(styles.gutter, isSelected && styles.selected)}
      style={{ width: labelWidth, paddingLeft: inset + props.indent, paddingRight: inset }}
      data-row-gutter=""
      data-prop-selected={isSelected ? '' : undefined}
      data-compact={labelWidth < COMPACT ? '' : undefined}
      onPointerDown={() => !isLocked && revealEffectOfRow(layerId, path)}
    >
      {props.expandable && <ModifierToggle {...props} />}
      {labelWidth > NARROW.navigator && (
        <KeyframeNavigator {...shared} arrowClassName={labelWidth > NARROW.arrows ? undefined : styles.hidden} />
      )}
      <RowStopwatch {...props} />
      {labelWidth > NARROW.graphToggle && <GraphToggleButton {...shared} />}
      <RowLabel {...props} />
      <PropertyValues layerId={layerId} path={path} label={label} isLocked={isLocked} />
    </div>
  )
})

function ModifierToggle({ path, label, modExpanded, onToggleModExpanded }: RowGutterProps) {
  const Chevron = modExpanded ? ChevronDown : ChevronRight
  return (
    <button
      {...keepPointerEvents}
      type="button"
      className={styles.modifierToggle}
      aria-label={`${modExpanded ? 'Collapse' : 'Expand'} ${label} modifiers`}
      aria-expanded={modExpanded}
      onClick={(event) => {
        // Keeps the click from reaching handlers of the elements around the button.
        event.stopPropagation()
        onToggleModExpanded?.(path)
      }}
    >
      <Chevron aria-hidden />
    </button>
  )
}

function RowStopwatch(props: RowGutterProps) {
  const { layerId, path, label, prop, allowModifiers } = props
  function click(event: MouseEvent) {
    // Where modifiers aren't allowed, Alt makes no difference and the click toggles the stopwatch
    // like any other.
    if (event.altKey && allowModifiers) openModifiersOf(event, { layerId, path })
    else toggleStopwatchOnSelection(layerId, path, panelTime())
  }
  return (
    <Stopwatch
      isKeyed={prop.keyframes.length > 0}
      hasModifiers={!!prop.modifiers?.length}
      label={label}
      hint={allowModifiers ? '. Alt+click: Animation Modifiers' : ''}
      onClick={click}
      onContextMenu={allowModifiers ? (event) => openRowMenu(event, props) : undefined}
    />
  )
}

function labelTitle({ prop }: RowGutterProps): string {
  // Follows what the label does: with keyframes a double click resets nothing, so the reset is
  // only mentioned without them.
  if (prop.keyframes.length > 0) return 'Click to select all keyframes'
  const reset = 'Double-click to reset to default'
  return prop.modifiers?.length ? `Click to select this property. ${reset}` : reset
}

function RowLabel(props: RowGutterProps) {
  // The label stops the primary button's pointer-down, so pressing it doesn't run the gutter's own
  // handler, which reveals the effect. Browsers send both clicks before a double click, so
  // `clickRowLabel` has already run twice when the row is reset.
  const { layerId, path, label, prop, allowModifiers, fit } = props
  return (
    <button
      type="button"
      className={styles.label}
      title={labelTitle(props)}
      data-property-label=""
      data-property-select=""
      data-select-scope="keyframes"
      data-pick-target={fit === 'target' ? '' : undefined}
      onPointerDown={(event) => event.button === 0 && event.stopPropagation()}
      onClick={(event) => clickRowLabel(event, props)}
      onDoubleClick={() => prop.keyframes.length === 0 && resetRow({ layerId, path, label })}
      onContextMenu={allowModifiers ? (event) => openRowMenu(event, props) : undefined}
    >
      {label}
    </button>
  )
}
