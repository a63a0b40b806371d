import { useStoreWhenOnScreen } from '../../kit/on-screen.ts'
import { selectedIdsOf } from '../../state/properties/keyframe-set.ts'

type Ids = ReadonlySet<string>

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
