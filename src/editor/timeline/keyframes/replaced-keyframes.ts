/*
 * Works out which existing keyframes would be lost if the current drag ended now, without changing
 * the document. It takes the dragged keyframes property by property and collects each one that the
 * merge rule doesn't keep.
 */
import { findActiveLayer } from '../../state/document-lookups.ts'
import type { KeyframeRef } from '../../state/editor-store-types.ts'
import { editorStore } from '../../state/editor-store.ts'
import { withoutCovered } from '../../state/properties/keyframe-merge.ts'
import { groupByProperty } from '../../state/properties/keyframe-refs.ts'
import { KeyframeSet } from '../../state/properties/keyframe-set.ts'
import { getPropertyAtPath } from '../../state/properties/property-access.ts'

/** The keyframes that those dragged now stand on, or within `reach` of: they go when the drag ends here. */
export function replacedKeyframes(dragged: readonly KeyframeRef[], reach?: number): KeyframeSet {
  const { project } = editorStore.getState()
  const replaced = new KeyframeSet()
  for (const { layerId, path, ids } of groupByProperty(dragged)) {
    const layer = findActiveLayer(project, layerId)
    // A layer or property that can't be found counts as having no keyframes and adds nothing.
    const keyframes = (layer && getPropertyAtPath(layer, path)?.keyframes) ?? []
    // Membership goes by object identity, so this needs `withoutCovered` to return the same
    // keyframe objects it was given.
    const kept = new Set(withoutCovered(keyframes, ids, reach))
    for (const key of keyframes) if (!kept.has(key)) replaced.add({ layerId, path, kfId: key.id })
  }
  return replaced
}
