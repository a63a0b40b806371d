import { getEffectDefinition } from '../../../document/effects/effect-definitions.ts'
import type { EffectInstance } from '../../../document/records/layer-types.ts'
import { findActiveLayer } from '../../state/document-lookups.ts'
import { editorStore } from '../../state/editor-store.ts'
import { runInUndoBatch } from '../../state/undo-history.ts'
import { effectPartKey, sectionKey } from './expansion.ts'

const SECTIONS = ['transform', 'options', 'timeremap', 'optical-flow', 'stabilization', 'audiofx']
const EFFECT_PARTS = ['puppet:pins', 'instanceLayers', 'collisionLayers', 'cc:basic', 'cc:mixer', 'cc:wheels']

/** Every group within an effect's card that there is, or that was ever opened. */
function effectPartKeys(layerId: string, effect: EffectInstance): string[] {
  const prefix = effectPartKey(layerId, effect.id, '')
  const stored = Object.keys(editorStore.getState().project.uiState?.panelExpansion ?? {})
  const groups = (getEffectDefinition(effect)?.paramGroups ?? []).map(({ title }) => `group:${title}`)
  return [
    ...new Set([
      ...stored.filter((key) => key.startsWith(prefix)),
      ...[...groups, ...EFFECT_PARTS].map((part) => prefix + part),
    ]),
  ]
}

/** Opens or closes all sections and effects of a layer; closing also closes the groups within the effects. */
export function expandAllSections(layerId: string, isOpen: boolean): void {
  const effects = findActiveLayer(editorStore.getState().project, layerId)?.effects ?? []
  const keys = [...SECTIONS, ...effects.map(({ id }) => `fx:${id}`)].map((name) => sectionKey(layerId, name))
  if (!isOpen) keys.push(...effects.flatMap((effect) => effectPartKeys(layerId, effect)))
  const { setPanelExpansion } = editorStore.getState()
  runInUndoBatch(() => {
    for (const key of keys) setPanelExpansion(key, isOpen)
  })
}
