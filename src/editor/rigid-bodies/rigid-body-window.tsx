import { Orbit } from 'lucide-react'
import { useEffect, useLayoutEffect, useMemo } from 'react'
import type { Composition } from '../../document/records/document-types.ts'
import { acquireRenderJob } from '../../media/shared/render-jobs.ts'
import { RigidBodySimulation } from '../../rigid-bodies/rigid-body-simulation.ts'
import { ResizeSeparator } from '../kit/panel/resize-separator.tsx'
import { ToolWindow } from '../kit/tool-windows/tool-window.tsx'
import { usePersistedPanelSizes } from '../kit/tool-windows/use-persisted-panel-sizes.ts'
import { useEditor } from '../kit/use-editor.ts'
import { showStatusMessage } from '../services/feedback/status-message.ts'
import { findComp } from '../state/document-lookups.ts'
import { editorStore } from '../state/editor-store.ts'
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
    return new SimulationPlayer(simulation, (tracks) => {
      if (tracks.length > 0) editorStore.getState().bakeRigidBodySimulation(comp.id, tracks)
      else showStatusMessage('Nothing to bake: no active body takes part in these frames.')
    })
  }, [comp, project, area])
  useLayoutEffect(() => () => player.stop(), [player])
  return player
}

function SimulationDialog({ comp }: { comp: Composition }) {
  const player = useSimulationPlayer(comp)
  const { sizes, setSize, reset } = usePersistedPanelSizes(
    PANEL_SIZES_KEY,
    RIGID_BODY_PANEL_DEFAULTS,
    RIGID_BODY_PANEL_LIMITS,
  )
  useEffect(() => acquireRenderJob(), [])
  useSimulationKeys(player)

  return (
    <ToolWindow
      icon={Orbit}
      title="Rigid Body Simulation"
      subject={comp.name}
      closeLabel="Close rigid body window"
      onClose={close}
      maxHeight={900}
    >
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
        {...RIGID_BODY_PANEL_LIMITS.left}
        onResize={(delta, start) => setSize('left', start + delta)}
        onDoubleClick={reset}
      />
      <SimulationStage player={player} />
    </ToolWindow>
  )
}
