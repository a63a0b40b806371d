import { Eye, Globe, Orbit } from 'lucide-react'
import { useRef, useState } from 'react'
import type { Layer } from '../../document/records/layer-types.ts'
import {
  excludedThreeDLayers,
  isForceFieldNull,
  isRigidBodyCandidate,
  rigidBodyLayers,
} from '../../rigid-bodies/rigid-body-settings.ts'
import { classNames } from '../kit/class-names.ts'
import { PANEL_HEADER_CLASS } from '../kit/panel/panel-classes.ts'
import { ResizeSeparator } from '../kit/panel/resize-separator.tsx'
import { TabStrip } from '../kit/tool-windows/tab-strip.tsx'
import { useEditor } from '../kit/use-editor.ts'
import { useStore } from '../kit/use-store.ts'
import { editorStore } from '../state/editor-store.ts'
import { RigidBodyLayerList } from './layer-list/rigid-body-layer-list.tsx'
import { RigidBodySelectionPanel } from './panels/rigid-body-selection-panel.tsx'
import { WorldSettingsPanel } from './panels/world-settings-panel.tsx'
import styles from './rigid-body-window.module.css'
import type { SimulationPlayer } from './simulation-player.ts'

const TABS = [
  { id: 'body', label: 'Body', icon: <Orbit /> },
  { id: 'world', label: 'World', icon: <Globe /> },
] as const

function bodyTabLabel(selected: readonly Layer[]): string {
  if (!selected.some(isForceFieldNull)) return 'Body'
  return selected.some(isRigidBodyCandidate) ? 'Body + Field' : 'Field'
}

interface SettingsColumnProps {
  player: SimulationPlayer
  width: number
  /** Of the column's height. */
  propertiesShare: number
  onPropertiesShare: (share: number) => void
  onResetSizes: () => void
}

/** The layers, and below them the settings of those that are selected or of the world. */
export function SettingsColumn(props: SettingsColumnProps) {
  const { player, width, propertiesShare, onPropertiesShare, onResetSizes } = props
  const { comp } = player.simulation
  const columnRef = useRef<HTMLDivElement>(null)
  const [tab, setTab] = useState<'body' | 'world'>('body')
  const selection = useEditor((state) => state.rigidBodySelection)
  const isBusy = useStore(player.state, (state) => state.activity !== 'idle')
  const layers = rigidBodyLayers(comp)
  const selected = layers.filter(({ id }) => selection.includes(id))

  function resize(delta: number, start: number) {
    const height = columnRef.current!.clientHeight
    if (height > 0) onPropertiesShare(start - delta / height)
  }

  return (
    <div ref={columnRef} className={styles.column} style={{ width }}>
      <div className={classNames(styles.card, styles.layers)}>
        <div className={classNames(PANEL_HEADER_CLASS, styles.listHeader)}>
          <span className={styles.visibleColumn} title="Visible, takes part in the simulation">
            <Eye aria-hidden />
            <span className="visually-hidden">Visible</span>
          </span>
          Name
        </div>
        <RigidBodyLayerList
          compId={comp.id}
          layers={layers}
          excluded3D={excludedThreeDLayers(comp)}
          selection={selection}
          onSelectionChange={(ids) => editorStore.getState().setRigidBodySelection(ids)}
          switchesDisabled={isBusy}
        />
      </div>
      <ResizeSeparator
        orientation="horizontal"
        aria-label="Resize rigid body properties"
        value={propertiesShare}
        onResize={resize}
        onDoubleClick={onResetSizes}
      />
      <div className={styles.card} style={{ height: `${propertiesShare * 100}%` }}>
        <TabStrip
          ariaLabel="Rigid body properties tabs"
          tabs={TABS}
          value={tab}
          onChange={setTab}
          labelFor={({ id }) => (id === 'body' ? bodyTabLabel(selected) : undefined)}
        />
        <div role="tabpanel" className={styles.tabPanel} aria-disabled={isBusy} data-scope-neutral="">
          <div inert={isBusy}>
            {tab === 'world' ? <WorldSettingsPanel comp={comp} /> : <SelectionTab player={player} layers={selected} />}
          </div>
        </div>
      </div>
    </div>
  )
}

/** Apart, so that playback doesn't redraw the list. */
function SelectionTab({ player, layers }: { player: SimulationPlayer; layers: readonly Layer[] }) {
  const { comp } = player.simulation
  const frame = useStore(player.state, (state) => state.frame)
  const ids = layers.map(({ id }) => id)
  return (
    <RigidBodySelectionPanel
      comp={comp}
      layers={layers}
      time={frame / comp.fps}
      onPatch={(patch) => editorStore.getState().setRigidBody(ids, patch)}
      onPatchField={(patch) => editorStore.getState().setRigidBodyField(ids, patch)}
    />
  )
}
