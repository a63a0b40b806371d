import type { EditorStoreState, KeyframeRef } from '../editor-store-types.ts'
import { keepOnly } from '../selection-cleanup.ts'

/** Keyframes of one property. */
export interface PropertyKeyframes {
  layerId: string
  path: string
  ids: Set<string>
}

/** The keyframes by the property that they belong to, in the order in which they are named. */
export function groupByProperty(refs: readonly KeyframeRef[]): PropertyKeyframes[] {
  const groups = new Map<string, PropertyKeyframes>()
  for (const { layerId, path, kfId } of refs) {
    const key = `${layerId}|${path}`
    const group = groups.get(key)
    if (group) group.ids.add(kfId)
    else groups.set(key, { layerId, path, ids: new Set([kfId]) })
  }
  return [...groups.values()]
}

export function deselectKeyframes(draft: EditorStoreState, gone: (ref: KeyframeRef) => boolean): void {
  draft.selectedKeyframes = keepOnly(draft.selectedKeyframes, (ref) => !gone(ref))
}
