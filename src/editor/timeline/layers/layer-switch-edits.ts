import { remapLayerSpacePoints } from '../../../document/layers/point-spaces.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import {
  actsAsAdjustmentLayer,
  canBeAdjustmentLayer,
  isBornAdjustment,
} from '../../../document/records/value-predicates.ts'
import { getActiveComp } from '../../state/document-lookups.ts'
import { editorStore } from '../../state/editor-store.ts'
import { runInUndoBatch } from '../../state/undo-history.ts'
import { rowTargets } from './layer-facts.ts'

/** Changes the layer of a row together with all others that are selected with it, in one undo step. */
export function setOnTargets(layerId: string, change: (target: Layer) => void): void {
  const { updateLayer } = editorStore.getState()
  runInUndoBatch(() => {
    for (const id of rowTargets(layerId, editorStore.getState())) updateLayer(id, change)
  })
}

/** Between the first and the last of several layers, the others are silenced and leave the selection. */
export function setSolo(layerId: string, isOn: boolean): void {
  const targets = rowTargets(layerId, editorStore.getState())
  setOnTargets(layerId, (target) => (target.solo = isOn))
  if (targets.length > 1) editorStore.getState().selectLayers(targets, 'add')
}

/** Points of effects keep their place on screen when the layer begins or ends to act on what lies below it. */
export function setAdjustment(layerId: string, isWanted: boolean): void {
  const { project } = editorStore.getState()
  const comp = getActiveComp(project)
  if (!comp) return
  setOnTargets(layerId, (target) => {
    if (isBornAdjustment(target)) return
    const isOn = isWanted && canBeAdjustmentLayer(target)
    const actsThen = actsAsAdjustmentLayer({ ...target, adjustment: isOn })
    if (actsThen !== actsAsAdjustmentLayer(target)) remapLayerSpacePoints(target, actsThen, comp, project)
    target.adjustment = isOn
    target.bornAdjustment ??= false
  })
}
