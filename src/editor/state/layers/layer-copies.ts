import { generateId } from '../../../base/ids.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import { mapFormulaReferences } from '../../../formulas/formula-references.ts'
import { animatedPropertiesOf } from '../properties/animated-properties.ts'
import { copyRecord } from '../working-copy.ts'
import { mapIdsBy, mapLayerReferences } from './layer-references.ts'

export interface LayerCopies {
  layers: Layer[]
  /** From the ids of the sources and their effects to those of the copies. */
  newIds: ReadonlyMap<string, string>
}

/** Formulas name layers and effects by their ids where others have the same name. */
function mapIdsInFormulas(layer: Layer, newIds: ReadonlyMap<string, string>) {
  for (const { property } of animatedPropertiesOf(layer)) {
    for (const modifier of property.modifiers ?? []) {
      if (modifier.type !== 'formula') continue
      modifier.expression = mapFormulaReferences(modifier.expression, ({ kind, key }) =>
        kind === 'layer' || kind === 'effect' ? (newIds.get(String(key)) ?? key) : key,
      )
    }
  }
}

/** Copies with ids of their own that name each other where their sources did. Other layers are named as before. */
export function copyLayersAsNew(sources: readonly Layer[]): LayerCopies {
  const newIds = new Map<string, string>()
  for (const { id, effects } of sources) {
    newIds.set(id, generateId('layer'))
    for (const effect of effects) newIds.set(effect.id, generateId('fx'))
  }
  // Copied pieces belong together, and not to those that they were copied from.
  const newGroups = new Map(sources.flatMap(({ cutGroup }) => (cutGroup ? [[cutGroup, generateId('cut')]] : [])))
  const layers = sources.map((source) => {
    const copy = copyRecord(source)
    copy.id = newIds.get(source.id)!
    for (const effect of copy.effects) effect.id = newIds.get(effect.id)!
    mapLayerReferences(copy, mapIdsBy(newIds))
    mapIdsInFormulas(copy, newIds)
    if (source.cutGroup) copy.cutGroup = newGroups.get(source.cutGroup)!
    return copy
  })
  return { layers, newIds }
}
