import type { KeyframeRef } from '../../../state/editor-store-types.ts'
import { groupByProperty } from '../../../state/properties/keyframe-refs.ts'
import { KEY_TIME_TOLERANCE } from '../../../state/properties/property-access.ts'
import { keyframesAt } from './tangent-edits.ts'

/** The keyframes that those dragged now stand on: they go when the drag ends here. */
export function replacedKeyframes(dragged: readonly KeyframeRef[]): Set<string> {
  const replaced = new Set<string>()
  for (const { layerId, path, ids } of groupByProperty(dragged)) {
    const kfs = keyframesAt({ layerId, path })
    for (const [index, { id, time }] of kfs.entries()) {
      const next = kfs[index + 1]
      if (!next || next.time - time > KEY_TIME_TOLERANCE || ids.has(id) === ids.has(next.id)) continue
      replaced.add(ids.has(id) ? next.id : id)
    }
  }
  return replaced
}
