/*
 * Renders the controls of the graph editor and ties them to two stores: the one of the given view,
 * which holds its options, inputs and series, and GraphEditorStore, which holds snapping and the
 * toggled graphs. The option buttons are built from two tables, one for each group. A click calls
 * the view or GraphEditorStore, and the new state comes back through useStore, so the components
 * keep none of their own. A locked view disables every button here.
 */
import { AudioWaveform, FoldVertical, ListX, Magnet, Maximize, MoveVertical, Spline, SquareDashed } from 'lucide-react'
import type { ReactNode } from 'react'
import { useStore } from '../../kit/use-store.ts'
import { SwitchButton } from '../toolbar/switch-button.tsx'
import { GraphEditorStore } from '../../state/graph/graph-editor-store.ts'
import styles from './graph-editor.module.css'
import { type GraphOptions, type GraphView, hasPlottedSelection } from './view/graph-view.ts'

/**
 * `option` serves both as the key read from the view's state and as the argument of `view.toggle`,
 * so an entry in one of the tables below is enough to get a working button.
 */
interface OptionSwitch {
  option: keyof GraphOptions
  label: string
  icon: ReactNode
  /** What a click would do, or what is seen, when it is on and when it is off. */
  titles: readonly [on: string, off: string]
}

/**
 * One text for both states, used twice in `titles`, because it describes the mode and not what the
 * next click does.
 */
const AUTO_FIT_TITLE =
  'Auto-fit vertically, keep curves and selected keyframe handles in view; lock vertical zoom and pan'
const BOX_TITLE = 'Selection bounding box, drag inside to move, edges or corners to scale'

const CURVE_SWITCHES: readonly OptionSwitch[] = [
  {
    option: 'normalized',
    label: 'Normalize curves to 0–1',
    icon: <FoldVertical />,
    titles: ['Show original values and fit value axis', 'Normalize each curve to 0–1 (view only)'],
  },
  {
    option: 'autoFit',
    label: 'Auto-fit vertically',
    icon: <MoveVertical />,
    titles: [AUTO_FIT_TITLE, AUTO_FIT_TITLE],
  },
]

const DISPLAY_SWITCHES: readonly OptionSwitch[] = [
  { option: 'showBox', label: 'Show selection bounding box', icon: <SquareDashed />, titles: [BOX_TITLE, BOX_TITLE] },
  {
    option: 'showHandles',
    label: 'Show keyframe handles',
    icon: <Spline />,
    titles: ['Hide the tangent handles of selected keyframes', 'Show the tangent handles of selected keyframes'],
  },
  {
    option: 'showModifiers',
    label: 'Show modifier result',
    icon: <AudioWaveform />,
    titles: [
      'Showing Animation Modifier results, click to show base or keyframed values',
      'Show curves as they play, with Animation Modifiers applied (loops, wiggle, bounce…)',
    ],
  },
]

/**
 * Selects just its own option, so that a change of another option doesn't give this button a new
 * value.
 */
function OptionButton({ view, option, label, icon, titles }: OptionSwitch & { view: GraphView }) {
  const isOn = useStore(view.store, (state) => state[option])
  const isLocked = useStore(view.store, ({ inputs }) => inputs.locked)
  return (
    <SwitchButton
      pressed={isOn}
      label={label}
      title={titles[isOn ? 0 : 1]}
      disabled={isLocked}
      onClick={() => view.toggle(option)}
    >
      {icon}
    </SwitchButton>
  )
}

/**
 * Offers a single fit, unlike the auto-fit switch, which stays on. The label follows the
 * selection, while the click calls the same method either way.
 */
function FitButton({ view }: { view: GraphView }) {
  const hasSelection = useStore(view.store, hasPlottedSelection)
  // A series without keyframes still counts when it has `evaluate`, since it then has a curve to
  // fit. With no series at all `some` answers false and the button is disabled.
  const canFit = useStore(
    view.store,
    ({ series, inputs }) => !inputs.locked && series.some(({ kfs, evaluate }) => kfs.length > 0 || evaluate),
  )
  return (
    <SwitchButton
      label={hasSelection ? 'Fit selection to view' : 'Fit all keyframes to view'}
      title={`Fit ${hasSelection ? 'selected' : 'all visible'} keyframes horizontally and vertically (once)`}
      disabled={!canFit}
      onClick={() => view.fitKeyframes()}
    >
      <Maximize />
    </SwitchButton>
  )
}

export function GraphBottomBar({ view }: { view: GraphView }) {
  const isLocked = useStore(view.store, ({ inputs }) => inputs.locked)
  // Clearing depends on `graphs`, the toggled properties, and not on what is plotted: with a curve
  // shown merely because it is selected, the list can be empty and the button disabled.
  const { snapping, graphs } = useStore(GraphEditorStore)
  // The graph editor looks for `data-graph-bottom-bar` when it routes a press, and leaves presses
  // in here alone. Without the attribute, panning could swallow clicks on these buttons.
  return (
    <div className={styles.bar} role="group" aria-label="Graph editor controls" data-graph-bottom-bar="">
      <div role="group" aria-label="Curve view">
        {CURVE_SWITCHES.map((one) => (
          <OptionButton key={one.option} view={view} {...one} />
        ))}
        <FitButton view={view} />
      </div>
      <div role="group" aria-label="Bounding box, handles and modifiers">
        {DISPLAY_SWITCHES.map((one) => (
          <OptionButton key={one.option} view={view} {...one} />
        ))}
      </div>
      <div role="group" aria-label="Snapping and graph lock">
        <SwitchButton
          pressed={snapping}
          label="Snap keyframes while dragging"
          title="Snapping, drags snap to visible keyframes, the playhead and ruler ticks, like holding Shift in the timeline"
          disabled={isLocked}
          onClick={GraphEditorStore.toggleSnapping}
        >
          <Magnet />
        </SwitchButton>
        <SwitchButton
          label="Clear graph toggles"
          title="Clear all graph toggles, currently selected animated properties stay visible"
          disabled={isLocked || graphs.length === 0}
          onClick={GraphEditorStore.clearFocus}
        >
          <ListX />
        </SwitchButton>
      </div>
    </div>
  )
}
