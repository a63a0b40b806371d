import type { KeyframeRef } from '../editor-store-types.ts'
import { propertyRowKey } from '../selection-records.ts'

interface PropertyKeyframes<Item> {
  layerId: string
  path: string
  ids: Set<string>
  byId: Map<string, Item>
}

/** The keyframes by the property that they belong to, in the order in which they are named. */
export function groupByProperty<Item extends KeyframeRef>(items: readonly Item[]): PropertyKeyframes<Item>[] {
  const groups = new Map<string, PropertyKeyframes<Item>>()
  let group: PropertyKeyframes<Item> | undefined
  for (const item of items) {
    const { layerId, path, kfId } = item
    // Those of one property mostly follow each other.
    if (group?.layerId !== layerId || group.path !== path) {
      const key = propertyRowKey(layerId, path)
      group = groups.get(key) ?? { layerId, path, ids: new Set(), byId: new Map() }
      groups.set(key, group)
    }
    group.ids.add(kfId)
    group.byId.set(kfId, item)
  }
  return [...groups.values()]
}
