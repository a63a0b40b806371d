import { isSameValue } from '../../../base/same-value.ts'
import { parentMatrix2D } from '../../../document/layers/parent-matrices.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import type { Modifier } from '../../../document/records/property-types.ts'
import type { PropertyEntry } from '../properties/animated-properties.ts'
import { plainRecord } from '../working-copy.ts'
import { bakeReplacedDrifts, isBoundToStart } from './comp-start.ts'
import { sourcesOfModifier } from './followed-sources.ts'
import { unparentKeepingLook } from './parenting.ts'
import { bakeModifiers } from './property-links.ts'

/** How a composition parts when layers of it move into another one. */
interface CompDivision {
  insideIds: ReadonlySet<string>
  /** Those of them that are only copies, made to serve others. */
  copyIds: ReadonlySet<string>
  /** The time at which the inner composition begins. */
  start: number
  /** Both compositions as formulas will see them, but with the layers as they are before. */
  inside: Composition
  outside: Composition
}

/** Whether a layer's parent turns or scales what the layer's own modifiers add to its place. */
function isTurnedByParent(before: Composition, layer: Layer, time: number): boolean {
  const [a = 1, b = 0, c = 0, d = 1] = parentMatrix2D(before, layer, time) ?? []
  return !isSameValue([a, b, c, d], [1, 0, 0, 1])
}

/**
 * Makes the layers of both sides of a working copy independent of each other: they leave parents on the other side, and
 * their properties get as keyframes what only the whole composition gives them.
 */
export function detachSides(comp: Composition, division: CompDivision, time: number): void {
  const { insideIds, copyIds, start, inside, outside } = division
  const before = plainRecord(comp)
  const losesParent = ({ id, parentId }: Layer) => parentId !== null && insideIds.has(id) !== insideIds.has(parentId)
  const orphanIds = new Set(before.layers.flatMap((layer) => (losesParent(layer) ? layer.id : [])))
  // Without its parent, a layer has other values in the same place.
  const isRebased = (layerId: string, path: string) => orphanIds.has(layerId) && path.startsWith('transform.')

  function isLost(layer: Layer, modifier: Modifier, entry: PropertyEntry): boolean {
    if (start !== 0 && copyIds.has(layer.id) && isBoundToStart(before, modifier, start)) return true
    const source = modifier.type === 'parent' ? modifier.source : null
    if (source && isRebased(source.layerId, source.path)) return true
    if (isRebased(layer.id, entry.path) && (source || isTurnedByParent(before, layer, time))) return true
    const after = insideIds.has(layer.id) ? inside : outside
    const [old, next] = [before, after].map((each) => sourcesOfModifier(each, layer, entry, modifier))
    return !isSameValue(old, next)
  }

  for (const layer of comp.layers) {
    const plain = plainRecord(layer)
    bakeModifiers(before, layer, (modifier, entry) => isLost(plain, modifier, entry))
    if (start !== 0 && insideIds.has(layer.id)) bakeReplacedDrifts(before, layer)
    if (orphanIds.has(layer.id)) unparentKeepingLook(before, layer, time)
  }
}
