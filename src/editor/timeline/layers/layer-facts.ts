import type { Asset } from '../../../document/records/document-types.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import { anySolo } from '../../../document/records/solo-and-lock.ts'
import { getActiveComp } from '../../state/document-lookups.ts'
import type { EditorStoreState } from '../../state/editor-store-types.ts'
import { layerAssetId } from '../../state/layers/source-range.ts'

const NO_LAYERS: readonly Layer[] = []

export function activeLayers({ project }: Pick<EditorStoreState, 'project'>): readonly Layer[] {
  return getActiveComp(project)?.layers ?? NO_LAYERS
}

interface StackFacts {
  isAnySolo: boolean
  /** The layers that others use as their stencil. */
  stencilIds: ReadonlySet<string>
}

const knownStacks = new WeakMap<readonly Layer[], StackFacts>()

/** What every row asks about the whole stack; worked out once for each. */
export function stackFacts(layers: readonly Layer[]): StackFacts {
  const known = knownStacks.get(layers)
  if (known) return known
  const stencils = layers.flatMap(({ id, matteLayerId }) => (matteLayerId && matteLayerId !== id ? matteLayerId : []))
  const facts = { isAnySolo: anySolo(layers), stencilIds: new Set(stencils) }
  knownStacks.set(layers, facts)
  return facts
}

/** Locked itself, or silenced by the solo of another layer. */
export function isRowLocked(layer: Layer, layers: readonly Layer[]): boolean {
  return layer.locked || (!layer.solo && stackFacts(layers).isAnySolo)
}

export function layerAsset(layer: Layer, assets: readonly Asset[]): Asset | undefined {
  const assetId = layerAssetId(layer)
  return assetId === null ? undefined : assets.find(({ id }) => id === assetId)
}

export function isVectorImage(layer: Layer, assets: readonly Asset[]): boolean {
  return layer.type === 'image' && layerAsset(layer, assets)?.vector === true
}

/** What a command on a row changes: all selected layers when this is one of several, else this one. */
export function rowTargets(
  layerId: string,
  { selectedLayerIds }: Pick<EditorStoreState, 'selectedLayerIds'>,
): string[] {
  return selectedLayerIds.length > 1 && selectedLayerIds.includes(layerId) ? selectedLayerIds : [layerId]
}
