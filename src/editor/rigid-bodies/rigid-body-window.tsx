import { Orbit, X } from 'lucide-react'
import { useEffect, useLayoutEffect, useMemo, useRef } from 'react'
import { createPortal } from 'react-dom'
import type { Composition } from '../../document/records/document-types.ts'
import { acquireRenderJob } from '../../media/shared/render-jobs.ts'
import { RigidBodySimulation } from '../../rigid-bodies/rigid-body-simulation.ts'
import { ICON_BUTTON_CLASS } from '../kit/button-classes.ts'
import { useFocusReturn } from '../kit/focus-return.ts'
import { ResizeSeparator } from '../kit/panel/resize-separator.tsx'
import { usePersistedPanelSizes } from '../kit/tool-windows/use-persisted-panel-sizes.ts'
import { useEditor } from '../kit/use-editor.ts'
import { useModalWindow } from '../kit/use-modal-window.ts'
import { ModalBackdrop } from '../kit/windows/modal-backdrop.tsx'
import { findComp } from '../state/document-lookups.ts'
import { editorStore } from '../state/editor-store.ts'
import styles from './rigid-body-window.module.css'
import { SettingsColumn } from './settings-column.tsx'
import { SimulationPlayer } from './simulation-player.ts'
import { SimulationStage } from './simulation-stage.tsx'
import { useSimulationKeys } from './use-simulation-keys.ts'

const PANEL_SIZES_KEY = 'ostrel.rigidBodyPanelSizes.v3'
/** The left column's width in pixels, and the share of its height that the properties take. */
const RIGID_BODY_PANEL_DEFAULTS = { left: 288, props: 0.5 }
const RIGID_BODY_PANEL_LIMITS = { left: { min: 240, max: 480 }, props: { min: 0.15, max: 0.85 } }

const close = () => editorStore.getState().closeRigidBodyWindow()

/** Sets up, plays and bakes the simulation of one composition. It closes when that is gone. */
export function RigidBodyWindow() {
  const comp = useEditor(({ project, rigidBodyWindowCompId: id }) => (id === null ? null : findComp(project, id)))
  useEffect(() => {
    if (!comp) close()
  }, [comp])
  return comp ? <SimulationDialog comp={comp} /> : null
}

/** Any change of the document begins the simulation afresh, and ends a bake of the old motion. */
function useSimulationPlayer(comp: Composition): SimulationPlayer {
  const project = useEditor((state) => state.project)
  const area = useEditor((state) => state.workAreas[comp.id])
  const player = useMemo(() => {
    const simulation = new RigidBodySimulation({ comp, project, workArea: area ?? { start: 0, end: comp.duration } })
    return new SimulationPlayer(simulation, (tracks) => editorStore.getState().bakeRigidBodySimulation(comp.id, tracks))
  }, [comp, project, area])
  useLayoutEffect(() => () => player.stop(), [player])
  return player
}

function SimulationDialog({ comp }: { comp: Composition }) {
  const dialogRef = useRef<HTMLDivElement>(null)
  const player = useSimulationPlayer(comp)
  const { sizes, setSize, reset } = usePersistedPanelSizes(
    PANEL_SIZES_KEY,
    RIGID_BODY_PANEL_DEFAULTS,
    RIGID_BODY_PANEL_LIMITS,
  )
  useModalWindow(true, { ownsPlayback: true })
  useEffect(() => acquireRenderJob(), [])
  useSimulationKeys(dialogRef, player)
  useFocusReturn(dialogRef)
  useEffect(() => dialogRef.current!.focus(), [])

  const dialog = (
    <div
      ref={dialogRef}
      role="dialog"
      aria-modal
      aria-label={`Rigid Body Simulation: ${comp.name}`}
      tabIndex={-1}
      className={styles.window}
    >
      <header className={styles.header}>
        <Orbit className={styles.emblem} aria-hidden />
        <span className={styles.title}>Rigid Body Simulation</span>
        <span className={styles.compName}>{comp.name}</span>
        <button type="button" className={ICON_BUTTON_CLASS} aria-label="Close rigid body window" onClick={close}>
          <X />
        </button>
      </header>
      <div className={styles.body}>
        <SettingsColumn
          player={player}
          width={sizes.left}
          propertiesShare={sizes.props}
          onPropertiesShare={(share) => setSize('props', share)}
          onResetSizes={reset}
        />
        <ResizeSeparator
          orientation="vertical"
          aria-label="Resize rigid body layer panel"
          value={sizes.left}
          onResize={(delta, start) => setSize('left', start + delta)}
          onDoubleClick={reset}
        />
        <SimulationStage player={player} />
      </div>
    </div>
  )
  return (
    <>
      {/* A stray click must not throw away what is solved. */}
      <ModalBackdrop onCancel={() => dialogRef.current?.focus()} />
      {createPortal(dialog, document.body)}
    </>
  )
}
