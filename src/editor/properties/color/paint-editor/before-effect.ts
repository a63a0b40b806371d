import type { Layer } from '../../../../document/records/layer-types.ts'
import type { Project } from '../../../../document/records/document-types.ts'
import { isCameraLayer } from '../../../../document/records/three-d-switch.ts'
import { getActiveComp } from '../../../state/document-lookups.ts'

/** The project with the picture that one of a layer's effects gets: without that effect and all that comes after it. */
export function projectBeforeEffect(project: Project, layerId: string, effectId: string): Project {
  const active = getActiveComp(project)
  const place = active?.layers.findIndex(({ id }) => id === layerId) ?? -1
  if (!active || place < 0) return project
  const layers = active.layers.map((layer, index): Layer => {
    if (index > place || isCameraLayer(layer)) return layer
    if (index < place) return { ...layer, visible: false }
    const effects = layer.effects.slice(
      0,
      layer.effects.findIndex(({ id }) => id === effectId),
    )
    return { ...layer, effects }
  })
  const compositions = project.compositions.map((comp) => (comp === active ? { ...comp, layers } : comp))
  return { ...project, compositions }
}
