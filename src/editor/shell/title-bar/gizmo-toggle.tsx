import { useChoiceKeys } from '../../kit/choice-keys.ts'
import { CheckboxLabel, CheckMark, RadioDot } from '../../kit/panel/check-marks.tsx'
import { SelectMenu } from '../../kit/select-menu/select-menu.tsx'
import { useEditor } from '../../kit/use-editor.ts'
import { editorStore } from '../../state/editor-store.ts'
import type { EditorStoreState } from '../../state/editor-store-types.ts'
import { HoldSwitch } from './hold-switch.tsx'
import styles from './title-bar.module.css'

const GIZMO_COMPONENTS = [
  { id: 'location', label: 'Location' },
  { id: 'rotation', label: 'Rotation' },
  { id: 'scale', label: 'Scale' },
] as const

const GIZMO_SPACES: readonly { value: EditorStoreState['gizmoSpace']; label: string }[] = [
  { value: 'global', label: 'Global' },
  { value: 'local', label: 'Local' },
  { value: 'view', label: 'View' },
]

export function GizmoToggle() {
  const isOn = useEditor((state) => state.gizmoEnabled)
  return (
    <HoldSwitch
      popup="gizmo"
      label="3D Gizmo"
      title="3D Gizmo, hold to choose transforms and space"
      settingsLabel="3D Gizmo settings"
      mark={<CheckMark checked={isOn} />}
      isOn={isOn}
      onToggle={() => editorStore.getState().toggleGizmo()}
    >
      <GizmoSettings />
    </HoldSwitch>
  )
}

function GizmoSettings() {
  const hasPlaneHandles = useEditor((state) => state.gizmoPlaneHandles)
  const isOnlyIn3DView = useEditor((state) => state.gizmoOnlyIn3DView)
  const space = useEditor((state) => state.gizmoSpace)
  const { setGizmoPlaneHandles, setGizmoOnlyIn3DView, setGizmoSpace } = editorStore.getState()
  return (
    <>
      <GizmoComponents />
      <div className={styles.settings}>
        <CheckboxLabel
          checked={hasPlaneHandles}
          label="Two-axis handles"
          title="Show squares for moving or scaling two axes at once"
          onChange={setGizmoPlaneHandles}
        />
        <CheckboxLabel checked={isOnlyIn3DView} label="Only in 3D view" onChange={setGizmoOnlyIn3DView} />
        <div className={styles.settingsRow}>
          Space
          <SelectMenu value={space} options={GIZMO_SPACES} ariaLabel="3D Gizmo space" onChange={setGizmoSpace} />
        </div>
      </div>
    </>
  )
}

function GizmoComponents() {
  const components = useEditor((state) => state.gizmoComponents)
  return (
    <fieldset className={styles.settings} role="radiogroup" {...useChoiceKeys()}>
      <legend>Show transforms</legend>
      {GIZMO_COMPONENTS.map(({ id, label }) => (
        <button
          key={id}
          type="button"
          role="radio"
          aria-checked={components[id]}
          className={styles.choice}
          onClick={() => editorStore.getState().setGizmoComponent(id)}
        >
          <RadioDot selected={components[id]} />
          {label}
        </button>
      ))}
    </fieldset>
  )
}
