import { isSameValue } from '../../../base/same-value.ts'
import { layerLocalOrigin, shiftLocalPointParams } from '../../../document/layers/point-spaces.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import { isLayer3D } from '../../../document/records/three-d-switch.ts'
import { isConnectorOrHull } from '../../../document/records/value-predicates.ts'
import { useStoreWhenOnScreen } from '../../kit/on-screen.ts'
import { CheckmarkBox } from '../../properties/rows/checkmark-box.tsx'
import { useSearchMatch } from '../../properties/rows/property-search.ts'
import { RowLine } from '../../properties/rows/row-line.tsx'
import { findActiveLayer, getActiveComp } from '../../state/document-lookups.ts'
import { editorStore } from '../../state/editor-store.ts'
import { multiEditTargets } from '../../state/multi-edit/multi-edit-targets.ts'
import { runInUndoBatch } from '../../state/undo-history.ts'
import styles from './properties-panel.module.css'

const LABEL = 'Parent Effects to Transform'
const HELP_3D =
  'Not available on 3D adjustment layers: their effects always apply to the whole comp. Turn the 3D switch off to use your setting again.'
const HELP =
  "Off: effects apply to the whole comp and this layer only masks where, moving or rotating it changes the affected region. On: effect geometry is parented to this layer's Transform, so the effects travel with it."

const canParent = (layer: Layer) => layer.adjustment === true && !isConnectorOrHull(layer)

/** The points of the effects keep their places in the picture. */
function setParenting(layerId: string, isOn: boolean) {
  const { project, currentTime, updateLayer } = editorStore.getState()
  const comp = getActiveComp(project)
  if (!comp) return
  runInUndoBatch(() => {
    for (const id of multiEditTargets(layerId)) {
      const target = findActiveLayer(project, id)
      if (!target || !canParent(target) || isLayer3D(target) || Boolean(target.parentEffectsToTransform) === isOn)
        continue
      const { x, y } = layerLocalOrigin(target, comp, currentTime)
      updateLayer(id, (layer) => {
        shiftLocalPointParams(layer, isOn ? { x, y } : { x: -x, y: -y })
        layer.parentEffectsToTransform = isOn
      })
    }
  })
}

/** Above the sections of an adjustment layer. */
export function ParentEffectsBar({ layerId }: { layerId: string }) {
  const facts = useStoreWhenOnScreen(
    ({ project }) => {
      const layer = findActiveLayer(project, layerId)
      if (!layer || !canParent(layer)) return null
      return { isSpatial: isLayer3D(layer), isOn: layer.parentEffectsToTransform === true }
    },
    false,
    isSameValue,
  )
  if (!useSearchMatch(LABEL) || !facts) return null
  const help = facts.isSpatial ? HELP_3D : HELP
  return (
    <div className={styles.parentBar}>
      <RowLine label={LABEL} title={help}>
        <CheckmarkBox
          checked={!facts.isSpatial && facts.isOn}
          disabled={facts.isSpatial}
          label={LABEL}
          title={help}
          onChange={(isOn) => setParenting(layerId, isOn)}
        />
      </RowLine>
    </div>
  )
}
