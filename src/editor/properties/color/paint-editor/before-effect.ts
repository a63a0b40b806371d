import type { Project } from '../../../../document/records/document-types.ts'
import type { EffectInstance, Layer } from '../../../../document/records/layer-types.ts'
import { isCameraLayer } from '../../../../document/records/three-d-switch.ts'
import { getActiveComp } from '../../../state/document-lookups.ts'

/**
 * The project with the picture that an effect gets: without that effect and all that comes after it. On the other
 * layers given, the first effect of its kind is edited together with it.
 */
export function projectBeforeEffect(
  project: Project,
  layerIds: readonly string[],
  { id, effectId }: EffectInstance,
): Project {
  const active = getActiveComp(project)
  const top = active?.layers.findIndex((layer) => layerIds.includes(layer.id))
  const layers = active?.layers.map((layer, index): Layer => {
    if (index < top! && !isCameraLayer(layer)) return { ...layer, visible: false }
    if (!layerIds.includes(layer.id)) return layer
    const { effects } = layer
    const edited = effects.find((effect) => effect.id === id) ?? effects.find((effect) => effect.effectId === effectId)
    return edited ? { ...layer, effects: effects.slice(0, effects.indexOf(edited)) } : layer
  })
  const compositions = project.compositions.map((comp) => (comp === active && layers ? { ...comp, layers } : comp))
  return { ...project, compositions }
}
