import { findActiveLayer } from '../../state/document-lookups.ts'
import type { KeyframeRef } from '../../state/editor-store-types.ts'
import { editorStore } from '../../state/editor-store.ts'
import { groupByProperty } from '../../state/properties/keyframe-refs.ts'
import { KeyframeSet } from '../../state/properties/keyframe-set.ts'
import { getPropertyAtPath, KEY_TIME_TOLERANCE } from '../../state/properties/property-access.ts'

/** The keyframes that those dragged now stand on: they go when the drag ends here. */
export function replacedKeyframes(dragged: readonly KeyframeRef[]): KeyframeSet {
  const { project } = editorStore.getState()
  const replaced = new KeyframeSet()
  for (const { layerId, path, ids } of groupByProperty(dragged)) {
    const layer = findActiveLayer(project, layerId)
    const keyframes = (layer && getPropertyAtPath(layer, path)?.keyframes) ?? []
    for (const [index, { id, time }] of keyframes.entries()) {
      const next = keyframes[index + 1]
      if (!next || next.time - time > KEY_TIME_TOLERANCE || ids.has(id) === ids.has(next.id)) continue
      replaced.add({ layerId, path, kfId: ids.has(id) ? next.id : id })
    }
  }
  return replaced
}
