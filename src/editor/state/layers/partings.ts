import type { Composition } from '../../../document/records/document-types.ts'
import { findLayer } from '../../../document/records/layer-lookup.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import { enabledModifiers } from '../../../document/records/value-predicates.ts'
import { namedLayers } from './layer-references.ts'
import { isPlainlyParented } from './parenting.ts'

/** Two layers of which one stops following the other. */
interface Parting {
  follower: Layer
  followed: Layer
}

/** Whether a layer carries its children about. */
function isMoving(comp: Composition, layer: Layer): boolean {
  const seen = new Set<Layer>()
  for (let each: Layer | null = layer; each && !seen.has(each); each = findLayer(comp, each.parentId)) {
    seen.add(each)
    const properties = Object.values(each.transform)
    if (!isPlainlyParented(each) || properties.some((property) => property.keyframes.length > 1)) return true
    if (properties.some((property) => enabledModifiers(property).length > 0)) return true
  }
  return false
}

/**
 * What layers lose when some of them move into a composition of their own: lines and hulls the layers that they join,
 * and children the motion of their parents. All else that they follow goes with them, as keyframes or as copies.
 */
export function partingsOf(comp: Composition, movedIds: ReadonlySet<string>): Parting[] {
  return comp.layers.flatMap((follower) =>
    namedLayers(follower).flatMap(({ id, use }) => {
      const followed = movedIds.has(id) === movedIds.has(follower.id) ? null : findLayer(comp, id)
      if (!followed) return []
      const isCarried = use === 'parent' && isMoving(comp, followed)
      return isCarried || use === 'outline' ? [{ follower, followed }] : []
    }),
  )
}
