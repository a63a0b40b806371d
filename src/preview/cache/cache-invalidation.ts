import { piecesOf } from '../../document/evaluation/cut-pieces.ts'
import { EffectRegistry } from '../../document/effects/effect-registry.ts'
import { isContinuousRasterPrecomp } from '../../document/geometry/draw-rules.ts'
import type { Asset, Composition, Project } from '../../document/records/document-types.ts'
import type { EffectInstance, Layer } from '../../document/records/layer-types.ts'
import { mediumOf, shapePropsOf } from '../../document/records/value-predicates.ts'
import { PARTICLE_EMITTER_EFFECT_ID } from '../../render/effects/catalogue/particle-emitter.ts'
import { layerReferences } from './layer-references.ts'

/** The frame cache, or its likeness in the page. */
export interface InvalidatedCache {
  purge(): void
  invalidateComp(compId: string): void
  /** Both frames included. */
  invalidateFrames(compId: string, from: number, to: number): void
}

/** Members that no picture depends on. */
const UNSEEN_ASSET_MEMBERS: readonly (keyof Asset)[] = [
  'name',
  'folderId',
  'labelColor',
  'importKey',
  'readSize',
  'filePath',
]
const UNSEEN_COMP_MEMBERS: readonly (keyof Composition)[] = ['layers', 'markers', 'folderId', 'labelColor']

function differs<Value extends object>(a: Value, b: Value, except: readonly (keyof Value)[]): boolean {
  if (a === b) return false
  const keys = new Set([...Object.keys(a), ...Object.keys(b)]) as Set<keyof Value>
  for (const key of except) keys.delete(key)
  return [...keys].some((key) => a[key] !== b[key])
}

const byId = <Item extends { id: string }>(items: readonly Item[]) => new Map(items.map((item) => [item.id, item]))

/** Drops the cached frames that may look different now. Records that are the same object are unchanged. */
export function invalidateCacheForChange(cache: InvalidatedCache, previous: Project, next: Project): void {
  if (changesEverything(previous, next)) return cache.purge()
  if (previous.compositions === next.compositions) return
  const before = byId(previous.compositions)
  const changes = new Map<string, CompChange>()
  for (const comp of next.compositions) {
    const old = before.get(comp.id)
    const change = old && old !== comp ? compChange(old, comp) : null
    if (change) changes.set(comp.id, change)
  }
  const remaining = new Set(next.compositions.map(({ id }) => id))
  for (const id of before.keys()) if (!remaining.has(id)) changes.set(id, 'whole')
  carryIntoNestingComps(changes, next.compositions)
  for (const [compId, change] of changes) {
    const comp = next.compositions.find(({ id }) => id === compId)
    if (comp && change !== 'whole') invalidateLayers(cache, before.get(compId) ?? comp, comp, change)
    else cache.invalidateComp(compId)
  }
}

function changesEverything(previous: Project, next: Project): boolean {
  if (previous.colorManagement !== next.colorManagement) return true
  const lutFiles = new Set(next.lutFiles)
  if (previous.lutFiles !== next.lutFiles && previous.lutFiles?.some((file) => !lutFiles.has(file))) return true
  if (previous.assets === next.assets) return false
  const assets = byId(next.assets)
  return previous.assets.some((asset) => {
    const now = assets.get(asset.id)
    return !now || differs(asset, now, UNSEEN_ASSET_MEMBERS)
  })
}

/** The ids of the layers that are new, changed or gone. */
type CompChange = 'whole' | Set<string>

function compChange(old: Composition, comp: Composition): CompChange | null {
  if (differs(old, comp, UNSEEN_COMP_MEMBERS)) return 'whole'
  if (old.layers === comp.layers) return null
  const before = byId(old.layers)
  const after = byId(comp.layers)
  const kept = (layers: readonly Layer[], others: ReadonlyMap<string, Layer>) =>
    layers.filter(({ id }) => others.has(id)).map(({ id }) => id)
  const order = kept(comp.layers, before)
  if (kept(old.layers, after).some((id, index) => id !== order[index])) return 'whole'
  const changed = new Set<string>()
  for (const id of new Set([...before.keys(), ...after.keys()])) {
    const [was, is] = [before.get(id), after.get(id)]
    if (was && is && !differs(was, is, ['markers'])) continue
    // Solo shows or hides all the others.
    if (Boolean(was?.solo) !== Boolean(is?.solo)) return 'whole'
    changed.add(id)
    // A layer may have been shown only while it cut out another.
    if (was?.matteLayerId === is?.matteLayerId) continue
    for (const layer of [was, is]) if (layer?.matteLayerId) changed.add(layer.matteLayerId)
  }
  // Another layer may keep a nested composition from being collapsed, for the whole length of that.
  for (const layer of changed.size > 0 ? comp.layers : []) {
    if (isContinuousRasterPrecomp(layer, old) !== isContinuousRasterPrecomp(layer, comp)) changed.add(layer.id)
  }
  return changed.size > 0 ? changed : null
}

/** A layer that shows a changed composition has changed as well. */
function carryIntoNestingComps(changes: Map<string, CompChange>, compositions: readonly Composition[]) {
  for (let hasGrown = true; hasGrown;) {
    hasGrown = false
    for (const { id: compId, layers } of compositions) {
      const change = changes.get(compId) ?? new Set()
      if (change === 'whole') continue
      for (const { id, props } of layers) {
        if (props.type !== 'precomp' || !changes.has(props.precomp.compId) || change.has(id)) continue
        changes.set(compId, change.add(id))
        hasGrown = true
      }
    }
  }
}

function invalidateLayers(cache: InvalidatedCache, old: Composition, comp: Composition, changed: Set<string>) {
  const layers = [...new Set([...old.layers, ...comp.layers])]
  if (layers.some(showsOtherTimes)) return cache.invalidateComp(comp.id)
  addDependants(changed, layers)
  const spans = layers
    .filter(({ id }) => changed.has(id))
    .map(({ inPoint, outPoint }) => [Math.floor(inPoint * comp.fps), Math.ceil(outPoint * comp.fps)] as const)
    .toSorted(([a], [b]) => a - b)
  let open: [number, number] | null = null
  for (const [from, to] of spans) {
    if (open && from <= open[1] + 1) open[1] = Math.max(open[1], to)
    else {
      if (open) cache.invalidateFrames(comp.id, ...open)
      open = [from, to]
    }
  }
  if (open) cache.invalidateFrames(comp.id, ...open)
}

/** Echoes and the like carry a change to frames in which the changed layer isn't there. */
function showsOtherTimes({ effects }: Layer): boolean {
  return effects.some(({ effectId, enabled }) => enabled && EffectRegistry.get(effectId)?.timeEffect)
}

/**
 * Whatever names a changed layer, as parent, matte, link, map or end, follows it, and so does who goes on with it as a
 * piece of the film or sound that they name, or of a layer that they join or that particles are born from or bounce off;
 * formulas may read any layer.
 */
function addDependants(changed: Set<string>, layers: readonly Layer[]) {
  const pieces = layers
    .filter((layer) => changed.has(layer.id) && mediumOf(layer))
    .flatMap((layer) => piecesOf(layer, layers))
  const cutIds = new Set(pieces.map(({ id }) => id))
  const groups = new Map(layers.flatMap(({ id, cutGroup }) => (cutGroup ? [[id, cutGroup]] : [])))
  const changedGroups = new Set(Array.from(changed, (id) => groups.get(id)))
  const isOfChangedGroup = (id: string) => groups.has(id) && changedGroups.has(groups.get(id))
  const joinsPiece = (layer: Layer, texts: ReadonlySet<string>) =>
    shapePropsOf(layer)?.layerIds?.some(isOfChangedGroup) ||
    (layer.effects.some(emitsParticles) && [...texts].some(isOfChangedGroup))
  for (let hasGrown = true; hasGrown;) {
    hasGrown = false
    for (const layer of layers) {
      if (changed.has(layer.id)) continue
      const { texts, hasFormula } = layerReferences(layer)
      // A layer's own id is among the texts.
      const followsPiece = !cutIds.has(layer.id) && holdsAny(texts, cutIds)
      if (!hasFormula && !followsPiece && !holdsAny(texts, changed) && !joinsPiece(layer, texts)) continue
      changed.add(layer.id)
      changedGroups.add(groups.get(layer.id))
      hasGrown = true
    }
  }
}

const emitsParticles = ({ effectId }: EffectInstance) => effectId === PARTICLE_EMITTER_EFFECT_ID

function holdsAny(texts: ReadonlySet<string>, ids: ReadonlySet<string>): boolean {
  for (const id of ids) if (texts.has(id)) return true
  return false
}

/** Whether every picture stays as it is, as with markers, folders or the volume. */
export function keepsPictures(previous: Project, next: Project): boolean {
  const isSame = (['assets', 'colorManagement', 'lutFiles'] as const).every((key) => previous[key] === next[key])
  if (!isSame || previous.id !== next.id) return false
  if (previous.compositions === next.compositions) return true
  return (
    previous.compositions.length === next.compositions.length &&
    next.compositions.every((comp, index) => {
      const old = previous.compositions[index]!
      return old === comp || (old.id === comp.id && !differs(old, comp, UNSEEN_COMP_MEMBERS) && keepsLayers(old, comp))
    })
  )
}

function keepsLayers({ layers: old }: Composition, { layers }: Composition): boolean {
  if (old === layers) return true
  return old.length === layers.length && layers.every((layer, place) => !differs(old[place]!, layer, ['markers']))
}
