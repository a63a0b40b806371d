import { generateId } from '../../../base/ids.ts'
import { hasTracker, picturePiecesOf, piecesOf } from '../../../document/evaluation/cut-pieces.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import { videoTrackers } from '../../../document/records/property-paths.ts'
import { mapFormulaReferences } from '../../../formulas/formula-references.ts'
import { animatedPropertiesOf } from '../properties/animated-properties.ts'
import { copyRecord } from '../working-copy.ts'
import { type LayerUse, mapIdsBy, mapIdsInPath, mapLayerReferences } from './layer-references.ts'

/** Uses in which who names a layer goes on with what was cut from it. */
export const PIECES_FOLLOWED: ReadonlyMap<LayerUse | undefined, typeof piecesOf> = new Map([
  ['tracker', piecesOf],
  ['sound', piecesOf],
  ['matte', picturePiecesOf],
  ['effect', picturePiecesOf],
  ['outline', picturePiecesOf],
])

export interface LayerCopies {
  layers: Layer[]
  /** From the ids of the sources and their effects to those of the copies. */
  newIds: ReadonlyMap<string, string>
}

/** Formulas name layers and effects by their ids where others have the same name, and effects in the paths of properties. */
function mapIdsInFormulas(layer: Layer, newIds: ReadonlyMap<string, string>) {
  const mapId = mapIdsBy(newIds)
  for (const { property } of animatedPropertiesOf(layer)) {
    for (const modifier of property.modifiers ?? []) {
      if (modifier.type !== 'formula') continue
      modifier.expression = mapFormulaReferences(modifier.expression, ({ kind, key }) => {
        if (kind === 'path') return mapIdsInPath(key, mapId) ?? key
        return kind === 'layer' || kind === 'effect' ? (newIds.get(String(key)) ?? key) : key
      })
    }
  }
}

/** The one among the sources of copies that serves in place of another piece of the same cut, which isn't copied. */
export function copiedPieceOf(named: Layer, use: LayerUse | undefined, sources: readonly Layer[]): Layer | undefined {
  const pieces = PIECES_FOLLOWED.get(use)?.(named, sources) ?? []
  const trackers = use === 'tracker' ? videoTrackers(named) : []
  return pieces.find((piece) => trackers.every(({ id }) => hasTracker(piece, id)))
}

/**
 * Copies with ids of their own that name each other where their sources did. Who followed a cut film follows a copied
 * piece of it, whichever piece of those that were `present` it names. Other layers are named as before.
 */
export function copyLayersAsNew(sources: readonly Layer[], present: readonly Layer[] = []): LayerCopies {
  const newIds = new Map<string, string>()
  for (const { id, effects } of sources) {
    newIds.set(id, generateId('layer'))
    for (const effect of effects) newIds.set(effect.id, generateId('fx'))
  }
  // Copied pieces belong together, and not to those that they were copied from.
  const newGroups = new Map(sources.flatMap(({ cutGroup }) => (cutGroup ? [[cutGroup, generateId('cut')]] : [])))
  function newIdOf(id: string, use: LayerUse | undefined, cutGroup: string | undefined): string {
    const newId = newIds.get(id)
    const named = newId || !use ? undefined : present.find((layer) => layer.id === id)
    // A piece that names another one of the same layer means just that.
    if (!named?.cutGroup || named.cutGroup === cutGroup) return newId ?? id
    const piece = copiedPieceOf(named, use, sources)
    return piece ? newIds.get(piece.id)! : id
  }
  const layers = sources.map((source) => {
    const copy = copyRecord(source)
    copy.id = newIds.get(source.id)!
    for (const effect of copy.effects) effect.id = newIds.get(effect.id)!
    mapLayerReferences(copy, (id, _, use) => newIdOf(id, use, source.cutGroup))
    mapIdsInFormulas(copy, newIds)
    if (source.cutGroup) copy.cutGroup = newGroups.get(source.cutGroup)!
    if (source.shakesAs) copy.shakesAs = newIds.get(source.shakesAs) ?? source.shakesAs
    return copy
  })
  return { layers, newIds }
}
