import { useStoreWhenOnScreen } from '../../kit/on-screen.ts'
import type { KeyframeRef } from '../../state/editor-store-types.ts'
import { groupByProperty } from '../../state/properties/keyframe-refs.ts'
import { propertyRowKey } from '../../state/selection-records.ts'

type Ids = ReadonlySet<string>

const NONE: Ids = new Set()
/** By the selection, which is a new list after each change: all rows share one pass over it. */
const indexes = new WeakMap<readonly KeyframeRef[], ReadonlyMap<string, Ids>>()

export function selectedIdsOf(selection: readonly KeyframeRef[], layerId: string, path: string): Ids {
  if (selection.length === 0) return NONE
  let index = indexes.get(selection)
  if (!index) {
    index = new Map(groupByProperty(selection).map((group) => [propertyRowKey(group.layerId, group.path), group.ids]))
    indexes.set(selection, index)
  }
  return index.get(propertyRowKey(layerId, path)) ?? NONE
}

function isSameSet(a: Ids, b: Ids): boolean {
  if (a === b) return true
  if (a.size !== b.size) return false
  for (const id of a) if (!b.has(id)) return false
  return true
}

/** The ids of the property's keyframes that are selected. */
export function useSelectedIds(layerId: string, path: string): Ids {
  return useStoreWhenOnScreen(
    ({ selectedKeyframes }) => selectedIdsOf(selectedKeyframes, layerId, path),
    false,
    isSameSet,
  )
}
