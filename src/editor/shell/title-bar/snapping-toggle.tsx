import { CheckboxLabel, CheckMark } from '../../kit/panel/check-marks.tsx'
import { useEditor } from '../../kit/use-editor.ts'
import { activeSnapTargets } from '../../state/actions/view-options.ts'
import { editorStore } from '../../state/editor-store.ts'
import type { SnapSourceSet, SnapTargetSet } from '../../state/editor-store-types.ts'
import { HoldSwitch } from './hold-switch.tsx'
import styles from './title-bar.module.css'

const SNAP_SOURCES: readonly { id: keyof SnapSourceSet; label: string; title?: string }[] = [
  { id: 'boundingBoxes', label: 'Bounding boxes' },
  { id: 'paths', label: 'Paths and masks', title: 'Use vertices of the dragged layers’ paths and masks' },
  { id: 'anchorPoints', label: 'Anchor points' },
]

const SNAP_TARGETS: readonly { id: keyof SnapTargetSet; label: string }[] = [
  { id: 'compCenter', label: 'Composition center' },
  { id: 'compBounds', label: 'Composition bounds' },
  { id: 'guides', label: 'Guides' },
  { id: 'layerBounds', label: 'Bounding Boxes' },
  { id: 'paths', label: 'Paths and masks' },
]

/** With a point source, what is drawn or dragged is a single point and nothing is to choose of it. */
export function SnappingToggle({ pointSource = false }: { pointSource?: boolean }) {
  const isOn = useEditor((state) => state.snappingEnabled)
  return (
    <HoldSwitch
      popup="snapping"
      label="Snapping"
      title="Snapping, hold to choose snap sources and targets"
      settingsLabel="Snapping settings"
      mark={<CheckMark checked={isOn} />}
      isOn={isOn}
      onToggle={() => editorStore.getState().toggleSnapping()}
    >
      {pointSource ? <p className={styles.note}>Snap from the anchor or drawing point.</p> : <SnapSources />}
      <SnapTargets />
    </HoldSwitch>
  )
}

function SnapSources() {
  const sources = useEditor((state) => state.snapSources)
  return (
    <fieldset className={styles.settings}>
      <legend>Snap from</legend>
      {SNAP_SOURCES.map(({ id, label, title }) => (
        <CheckboxLabel
          key={id}
          checked={sources[id]}
          label={label}
          title={title}
          onChange={(isOn) => editorStore.getState().setSnapSource(id, isOn)}
        />
      ))}
    </fieldset>
  )
}

function SnapTargets() {
  const targets = useEditor(activeSnapTargets)
  return (
    <fieldset className={styles.settings}>
      <legend>Snap to</legend>
      {SNAP_TARGETS.map(({ id, label }) => (
        <CheckboxLabel
          key={id}
          checked={targets[id]}
          label={label}
          onChange={(isOn) => editorStore.getState().setSnapTarget(id, isOn)}
        />
      ))}
    </fieldset>
  )
}
