import type { ReactNode } from 'react'
import { useChoiceKeys } from '../../kit/choice-keys.ts'
import { CheckboxLabel, RadioDot } from '../../kit/panel/check-marks.tsx'
import { useEditor } from '../../kit/use-editor.ts'
import { editorStore } from '../../state/editor-store.ts'
import type { EditorStoreState, ToolId } from '../../state/editor-store-types.ts'
import { GizmoToggle } from './gizmo-toggle.tsx'
import { SnappingToggle } from './snapping-toggle.tsx'
import styles from './title-bar.module.css'

const OPTIONS: Readonly<Partial<Record<ToolId, ReactNode>>> = {
  select: (
    <>
      <DirectSelectionToggle />
      <SnappingToggle />
      <GizmoToggle />
    </>
  ),
  shape: <SnappingToggle pointSource />,
  pen: <SnappingToggle pointSource />,
  anchor: (
    <>
      <DirectSelectionToggle />
      <SnappingToggle pointSource />
      <span className={styles.divider} />
      <AnchorToolOptions />
    </>
  ),
  puppet: <PuppetMeshToggle />,
}

/** The switches that the active tool's work in the composition follows. */
export function ToolOptionsStrip() {
  const tool = useEditor((state) => state.activeTool)
  return (
    <div role="group" aria-label="Tool options" className={styles.options}>
      {OPTIONS[tool]}
    </div>
  )
}

function DirectSelectionToggle() {
  const isOn = useEditor((state) => state.directCanvasSelection)
  return (
    <CheckboxLabel
      checked={isOn}
      label="Direct selection"
      title="Direct canvas selection, off: select layers in the timeline first"
      className={styles.option}
      onChange={() => editorStore.getState().toggleDirectCanvasSelection()}
    />
  )
}

function PuppetMeshToggle() {
  const isOn = useEditor((state) => state.puppetShowMesh)
  return (
    <CheckboxLabel
      checked={isOn}
      label="Show Mesh"
      title="Show the puppet deformation mesh wireframe"
      className={styles.option}
      onChange={() => editorStore.getState().togglePuppetShowMesh()}
    />
  )
}

const KEYFRAME_MODES: readonly (readonly [mode: EditorStoreState['anchorKfMode'], label: string])[] = [
  ['insert', 'Insert Keyframes'],
  ['modify', 'Modify Existing'],
]

function AnchorToolOptions() {
  const present = useEditor((state) => state.anchorKfMode)
  return (
    <span role="radiogroup" aria-label="Keyframed layer behavior" className={styles.choices} {...useChoiceKeys()}>
      {KEYFRAME_MODES.map(([mode, label]) => (
        <button
          key={mode}
          type="button"
          role="radio"
          aria-checked={mode === present}
          className={styles.option}
          data-checked={mode === present}
          onClick={() => editorStore.getState().setAnchorKfMode(mode)}
        >
          <RadioDot selected={mode === present} />
          {label}
        </button>
      ))}
    </span>
  )
}
