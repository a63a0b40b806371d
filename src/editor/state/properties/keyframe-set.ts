import type { KeyframeRef } from '../editor-store-types.ts'

// A duplicated or split layer has the keyframe ids of its original. An id means something only within one property;
// everywhere else keyframes are compared and collected with what stands here.

const NO_IDS: ReadonlySet<string> = new Set()

/** Keyframes of any layers and properties. */
export class KeyframeSet {
  readonly #byLayer = new Map<string, Map<string, Set<string>>>()
  #size = 0

  constructor(refs: Iterable<KeyframeRef> = []) {
    for (const ref of refs) this.add(ref)
  }

  get size(): number {
    return this.#size
  }

  /** Answers whether it is new. */
  add({ layerId, path, kfId }: KeyframeRef): boolean {
    let byPath = this.#byLayer.get(layerId)
    if (!byPath) this.#byLayer.set(layerId, (byPath = new Map()))
    let ids = byPath.get(path)
    if (!ids) byPath.set(path, (ids = new Set()))
    if (ids.has(kfId)) return false
    ids.add(kfId)
    this.#size++
    return true
  }

  has({ layerId, path, kfId }: KeyframeRef): boolean {
    return this.idsOf(layerId, path).has(kfId)
  }

  /** Those of one property. */
  idsOf(layerId: string, path: string): ReadonlySet<string> {
    return this.#byLayer.get(layerId)?.get(path) ?? NO_IDS
  }
}

export function isSameKeyframe(a: KeyframeRef, { layerId, path, kfId }: KeyframeRef): boolean {
  return a.kfId === kfId && a.layerId === layerId && a.path === path
}

/** The same keyframes in the same order. */
export function isSameKeyframeList(a: readonly KeyframeRef[], b: readonly KeyframeRef[]): boolean {
  return a.length === b.length && a.every((ref, index) => isSameKeyframe(ref, b[index]!))
}

/** By the selection, which is a new list after each change: all who ask share one pass over it. */
const selections = new WeakMap<readonly KeyframeRef[], KeyframeSet>()

/** The ids of a property's keyframes that are in the store's selection. */
export function selectedIdsOf(selection: readonly KeyframeRef[], layerId: string, path: string): ReadonlySet<string> {
  if (selection.length === 0) return NO_IDS
  let selected = selections.get(selection)
  if (!selected) selections.set(selection, (selected = new KeyframeSet(selection)))
  return selected.idsOf(layerId, path)
}

export function isKeyframeSelected(selection: readonly KeyframeRef[], { layerId, path, kfId }: KeyframeRef): boolean {
  return selectedIdsOf(selection, layerId, path).has(kfId)
}
