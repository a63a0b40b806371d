/*
 * Compares the copied effects with the target layers, pastes them, and then shows the first need
 * that a layer didn't meet. A refusal doesn't hold back the paste itself.
 */
import { getEffectDefinition } from '../../document/effects/effect-definitions.ts'
import { showStatusMessage } from '../services/feedback/status-message.ts'
import { findActiveLayer } from '../state/document-lookups.ts'
import { getEditorClipboard } from '../state/editor-clipboard.ts'
import { editorStore } from '../state/editor-store.ts'
import { effectNeed } from '../state/layers/effect-order.ts'

/** Pastes the copied effects onto the layers, and says what one of them needs that a layer couldn't take. */
export function pasteEffectsOnto(layerIds: readonly string[]): void {
  const copied = getEditorClipboard()
  if (copied?.kind !== 'effects') return
  const { project, pasteEffects } = editorStore.getState()
  // Ids without a matching layer drop out of the check, though pasteEffects still gets the full
  // list.
  const layers = layerIds.flatMap((id) => findActiveLayer(project, id) ?? [])
  const refusals = copied.effects.flatMap((effect) => {
    const definition = getEffectDefinition(effect)
    const needs = layers.map(
      (layer) => definition && effectNeed(definition, layer, project.compositions, project.assets),
    )
    // One unmet need per effect is enough, and effects without a definition are skipped.
    const need = needs.find(Boolean)
    return definition && need ? [`${definition.name} needs ${need}.`] : []
  })
  pasteEffects(layerIds)
  if (refusals[0]) showStatusMessage(refusals[0])
}
