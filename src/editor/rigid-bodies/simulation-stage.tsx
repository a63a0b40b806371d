import { useMemo, useState } from 'react'
import type { Layer } from '../../document/records/layer-types.ts'
import { rigidBodyLayers } from '../../rigid-bodies/rigid-body-settings.ts'
import type { DisplayShape, RigidBodySimulation } from '../../rigid-bodies/rigid-body-simulation.ts'
import { classNames } from '../kit/class-names.ts'
import { SelectMenu } from '../kit/select-menu/select-menu.tsx'
import { useEditor } from '../kit/use-editor.ts'
import { useStore } from '../kit/use-store.ts'
import { type ViewZoom, zoomOptions } from '../kit/zoom/zoom-options.ts'
import { editorStore } from '../state/editor-store.ts'
import { inLayerOrder, toggleIds } from './layer-selection.ts'
import styles from './rigid-body-window.module.css'
import type { SimulationPlayer } from './simulation-player.ts'
import { SimulationTransport } from './simulation-transport.tsx'
import { RigidBodyViewport } from './viewport/rigid-body-viewport.tsx'

/** A selected layer shows its collider even while it takes no part. */
function shownShapes(simulation: RigidBodySimulation, frame: number, selected: readonly Layer[]): DisplayShape[] {
  const shapes = simulation.displayShapesAt(frame)
  const shown = new Set(shapes.map(({ layerId }) => layerId))
  const others = selected.filter(({ id }) => !shown.has(id))
  return [...shapes, ...others.flatMap((layer) => simulation.previewShapeFor(layer, frame) ?? [])]
}

/** The picture of the simulation, and the controls that run it. */
export function SimulationStage({ player }: { player: SimulationPlayer }) {
  const { simulation } = player
  const { comp, startFrame, totalFrames } = simulation
  const frame = useStore(player.state, (state) => state.frame)
  const lastSolved = useStore(player.state, (state) => state.lastSolved)
  const selection = useEditor((state) => state.rigidBodySelection)
  const [zoom, setZoom] = useState<ViewZoom>('fit')
  const [fitScale, setFitScale] = useState(1)
  const [recenterTick, setRecenterTick] = useState(0)
  const layers = rigidBodyLayers(comp)
  const selected = layers.filter(({ id }) => selection.includes(id))

  function select(ids: readonly string[], isAdditive: boolean) {
    editorStore.getState().setRigidBodySelection(inLayerOrder(layers, isAdditive ? toggleIds(selection, ids) : ids))
  }
  function pickZoom(picked: ViewZoom) {
    setRecenterTick(recenterTick + 1)
    setZoom(picked)
  }

  return (
    <div className={classNames(styles.card, styles.stage)}>
      <RigidBodyViewport
        comp={comp}
        layers={layers}
        shapes={shownShapes(simulation, frame, selected)}
        fields={simulation.fieldsAt(frame)}
        time={frame / comp.fps}
        selectedIds={selection}
        onSelect={select}
        onFitScale={setFitScale}
        zoom={zoom}
        onZoomChange={setZoom}
        recenterTick={recenterTick}
      />
      <BuriedBodyNote simulation={simulation} />
      <div className={styles.status}>
        <SelectMenu
          ariaLabel="Viewport zoom level"
          className={styles.zoom}
          value={zoom}
          options={zoomOptions(zoom, fitScale)}
          onChange={pickZoom}
        />
        <span className={styles.count}>{`${lastSolved - startFrame + 1}/${totalFrames} frames simulated`}</span>
        <ShapeLegendChip label="Active" solid />
        <ShapeLegendChip label="Passive" />
        <ShapeLegendChip label="Waiting" solid dashed />
      </div>
      <SimulationTransport player={player} />
    </div>
  )
}

/** A picture in the background is passive too, and would else clear the stage without a word. */
function BuriedBodyNote({ simulation }: { simulation: RigidBodySimulation }) {
  const buried = useMemo(() => simulation.findBuriedBody(), [simulation])
  if (!buried) return null
  const [body, within] = [buried.body.name, buried.within.name]
  return (
    <p role="status" className={styles.note}>
      {`“${body}” begins inside the passive body “${within}”, which throws it out. Disable the rigid body of “${within}” if it is no obstacle.`}
    </p>
  )
}

function ShapeLegendChip({ label, solid, dashed }: { label: string; solid?: boolean; dashed?: boolean }) {
  return (
    <span className={styles.legend}>
      <span className={styles.swatch} data-solid={solid} data-dashed={dashed} />
      {label}
    </span>
  )
}
