import type { Asset, Composition } from '../../../document/records/document-types.ts'

/** What a composition can show, through all compositions within it. */
export interface ReachableDocument {
  /** The composition itself and all within it. */
  shown: readonly Composition[]
  compositions: ReadonlyMap<string, Composition>
  assets: ReadonlyMap<string, Asset>
  hasExr: boolean
  /** Of the compositions that several layers show. */
  sharedIds: ReadonlySet<string>
  /** Of all effects that are switched on. */
  effectIds: ReadonlySet<string>
}

interface Known extends ReachableDocument {
  of: readonly Composition[]
  with: readonly Asset[]
}

const known = new WeakMap<Composition, Known>()

/** Remembered as long as the document stays the same. */
export function reachableDocument(
  comp: Composition,
  compositions: readonly Composition[],
  assets: readonly Asset[],
): ReachableDocument {
  const before = known.get(comp)
  if (before?.of === compositions && before.with === assets) return before
  const byId = new Map(compositions.map((each) => [each.id, each]))
  const assetsById = new Map(assets.map((asset) => [asset.id, asset]))
  const open = [comp]
  const seen = new Set(open)
  const effectIds = new Set<string>()
  const sharedIds = new Set<string>()
  let hasExr = false
  for (const { layers } of open) {
    for (const { props, effects } of layers) {
      for (const effect of effects) if (effect.enabled) effectIds.add(effect.effectId)
      if (props.type === 'image') hasExr ||= assetsById.get(props.image.assetId)?.hdr?.format === 'exr'
      if (props.type === 'video') hasExr ||= assetsById.get(props.video.assetId)?.hdr?.format === 'exr'
      const child = props.type === 'precomp' ? byId.get(props.precomp.compId) : undefined
      if (child && seen.has(child)) sharedIds.add(child.id)
      if (!child || seen.has(child)) continue
      seen.add(child)
      open.push(child)
    }
  }
  const found = {
    shown: open,
    compositions: byId,
    assets: assetsById,
    hasExr,
    sharedIds,
    effectIds,
    of: compositions,
    with: assets,
  }
  known.set(comp, found)
  return found
}
