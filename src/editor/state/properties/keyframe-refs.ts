import type { KeyframeRef } from '../editor-store-types.ts'
import { propertyRowKey } from '../selection-records.ts'

/** Keyframes of one property. */
interface PropertyKeyframes {
  layerId: string
  path: string
  ids: Set<string>
}

/** The keyframes by the property that they belong to, in the order in which they are named. */
export function groupByProperty(refs: readonly KeyframeRef[]): PropertyKeyframes[] {
  const groups = new Map<string, PropertyKeyframes>()
  let group: PropertyKeyframes | undefined
  for (const { layerId, path, kfId } of refs) {
    // Those of one property mostly follow each other.
    if (group?.layerId !== layerId || group.path !== path) {
      const key = `${layerId}|${path}`
      group = groups.get(key) ?? { layerId, path, ids: new Set() }
      groups.set(key, group)
    }
    group.ids.add(kfId)
  }
  return [...groups.values()]
}

/** By `propertyRowKey`, and within a property by the id of their keyframe. */
export function itemsByProperty<Item extends KeyframeRef>(items: readonly Item[]) {
  const groups = new Map<string, { layerId: string; path: string; byId: Map<string, Item> }>()
  let group: ReturnType<typeof groups.get>
  for (const item of items) {
    const { layerId, path, kfId } = item
    if (group?.layerId !== layerId || group.path !== path) {
      group = groups.get(propertyRowKey(layerId, path)) ?? { layerId, path, byId: new Map() }
      groups.set(propertyRowKey(layerId, path), group)
    }
    group.byId.set(kfId, item)
  }
  return groups
}
