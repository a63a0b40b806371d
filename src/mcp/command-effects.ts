/*
 * Compares the project before and after a command and reports added compositions, added layers and
 * formulas that have disappeared from layers that still exist. Compositions are compared as
 * objects, layers and formulas by their ids.
 */
import type { Project } from '../document/records/document-types.ts'
import { animatedPropertiesOf } from '../editor/state/properties/animated-properties.ts'

const layersOf = ({ compositions }: Project) => compositions.flatMap(({ layers }) => layers)

/** Where each formula stands, by its layer's and its own id. */
function formulasOf(project: Project) {
  const formulas = new Map<string, { layerId: string; path: string }>()
  for (const layer of layersOf(project)) {
    for (const { path, property } of animatedPropertiesOf(layer)) {
      for (const { id, type } of property.modifiers ?? []) {
        if (type === 'formula') formulas.set(`${layer.id}:${id}`, { layerId: layer.id, path })
      }
    }
  }
  return formulas
}

/** What a command has made, and which formulas it has turned into plain values or keyframes. Empty lists are left out. */
export function describeEffects(before: Project, after: Project) {
  // Relies on a changed composition being a new object. One edited in place would count as
  // unchanged, and its effects would go unreported.
  const earlierComps = new Set(before.compositions)
  const changed = after.compositions.filter((comp) => !earlierComps.has(comp))
  if (changed.length === 0) return {}
  const compIds = new Set(before.compositions.map(({ id }) => id))
  // Ids come from the whole earlier project, so a layer that has moved to another composition
  // isn't taken for a new one.
  const layerIds = new Set(layersOf(before).map(({ id }) => id))
  const addedCompositions = changed.filter(({ id }) => !compIds.has(id)).map(({ id, name }) => ({ id, name }))
  const addedLayers = changed.flatMap(({ id: compId, layers }) =>
    layers.filter(({ id }) => !layerIds.has(id)).map(({ id, name, type }) => ({ id, name, type, compId })),
  )
  const present = new Set(layersOf(after).map(({ id }) => id))
  const formulas = formulasOf(after)
  // Formulas that went away with their layer are left out. An edited formula that keeps its id
  // doesn't count as replaced either, since the key holds ids and not the expression.
  const replacedFormulas = [...formulasOf(before)]
    .filter(([key, { layerId }]) => present.has(layerId) && !formulas.has(key))
    .map(([, place]) => place)
  return {
    ...(addedCompositions.length > 0 && { addedCompositions }),
    ...(addedLayers.length > 0 && { addedLayers }),
    ...(replacedFormulas.length > 0 && { replacedFormulas }),
  }
}
