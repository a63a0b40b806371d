import { defaultEffectParams } from '../../../document/effects/effect-definitions.ts'
import { EffectRegistry } from '../../../document/effects/effect-registry.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import { isLayerLockedInComp } from '../../../document/records/solo-and-lock.ts'
import { showStatusMessage } from '../../services/feedback/status-message.ts'
import { findLayer, getActiveComp } from '../../state/document-lookups.ts'
import { editorStore } from '../../state/editor-store.ts'
import { layerHasAudio } from '../../../document/evaluation/holding-compositions.ts'
import { effectNeed } from '../../state/layers/effect-order.ts'
import { runInUndoBatch } from '../../state/undo-history.ts'
import { LAYER_ROW_SELECTOR, timelineTracks } from '../element-markers.ts'

/** The layer under the pointer that would take an effect; which one isn't known before the drop. */
export function effectTargetAt(clientY: number, audioOnly: boolean): string | null {
  const { project } = editorStore.getState()
  const comp = getActiveComp(project)
  const rows = [...(timelineTracks()?.querySelectorAll(LAYER_ROW_SELECTOR) ?? [])]
  const index = rows.findIndex((row) => {
    const { top, bottom } = row.getBoundingClientRect()
    return top <= clientY && bottom >= clientY
  })
  const layer = comp?.layers[index]
  if (!layer || isLayerLockedInComp(layer, comp)) return null
  const fits = audioOnly ? layerHasAudio(layer, project.compositions, project.assets) : layer.type !== 'audio'
  return fits ? layer.id : null
}

/** Adds the effect to the layer, and to all selected ones that take it when the layer is one of them. */
export function dropEffect(effectId: string, clientY: number): void {
  const definition = EffectRegistry.get(effectId)
  const targetId = definition && effectTargetAt(clientY, definition.audioOnly ?? false)
  const { project, selectedLayerIds, addEffect, selectLayers } = editorStore.getState()
  const comp = getActiveComp(project)
  if (!definition || !targetId) return
  const needOf = (layer: Layer) => effectNeed(definition, layer, project.compositions, project.assets)
  const need = needOf(findLayer(comp, targetId)!)
  if (need) return showStatusMessage(`${definition.name} needs ${need}.`)
  const takesEffect = (layer: Layer | null): layer is Layer =>
    !!layer && !isLayerLockedInComp(layer, comp) && needOf(layer) === null
  const isShared = selectedLayerIds.length > 1 && selectedLayerIds.includes(targetId)
  const targets = isShared ? selectedLayerIds.map((id) => findLayer(comp, id)).filter(takesEffect) : [{ id: targetId }]
  runInUndoBatch(() => {
    for (const { id } of targets) addEffect(id, effectId, defaultEffectParams(definition))
  })
  if (!isShared) selectLayers([targetId])
}
