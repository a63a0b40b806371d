import { enumDescriptorForPath } from '../effects/discrete-options.ts'
import { allowedModifierKinds, canKeyframePath } from '../effects/parameter-rules.ts'
import { DISCRETE_PROPERTY_PATHS } from '../records/discrete-properties.ts'
import type { Layer } from '../records/layer-types.ts'
import { isLayerTrackPointPath, isTrackPointPath, trackerForPath, videoTrackingOf } from '../records/property-paths.ts'
import type { AnimatedProperty, ModifierKind, PropertySource } from '../records/property-types.ts'
import { HOLD_MODIFIER_KINDS, isNumericType, modifierKindsForType, valueTypeOf } from '../records/value-kinds.ts'
import { resolvePropertyPath } from './resolve-property.ts'

const TEXT_CONTENT_KINDS: readonly ModifierKind[] = ['textvar', 'loop', 'framedrop']

/** The modifiers that can be added to a property. Undefined in `permitted` leaves it to the kind of its value. */
export function offeredModifierKinds(
  layer: Layer | null | undefined,
  path: string,
  permitted: readonly ModifierKind[] | undefined = layer ? allowedModifierKinds(layer, path) : undefined,
): readonly ModifierKind[] {
  if (!layer || path.includes('.mod.') || !canKeyframePath(layer, path)) return []
  const property = resolvePropertyPath(layer, path)
  if (!property) return []
  if (path === 'props.text.content') return TEXT_CONTENT_KINDS
  const isHeld = DISCRETE_PROPERTY_PATHS.includes(path) || enumDescriptorForPath(layer, path) !== undefined
  const kinds = isHeld ? HOLD_MODIFIER_KINDS : modifierKindsForType(valueTypeOf(valueOf(property)))
  return permitted ? kinds.filter((kind) => permitted.includes(kind)) : kinds
}

function valueOf(property: AnimatedProperty) {
  return property.keyframes[0]?.value ?? property.value
}

/** Whether a property may follow another: their kinds have to match, and no links may form a circle. */
export function canLinkProperty(layers: readonly Layer[], target: PropertySource, source: PropertySource): boolean {
  if (source.path.includes('.mod.')) return false
  const targetProperty = propertyAt(layers, target)
  if (!targetProperty) return false
  const kind = valueTypeOf(valueOf(targetProperty))
  if (isTrackPointPath(source.path)) return isNumericType(kind) && hasTrackPoint(layers, source)
  const sourceProperty = propertyAt(layers, source)
  if (!sourceProperty) return false
  const sourceKind = valueTypeOf(valueOf(sourceProperty))
  const isMatch = isNumericType(kind) ? isNumericType(sourceKind) : kind === sourceKind && kind !== 'unsupported'
  return isMatch && !followsProperty(layers, source, target)
}

function propertyAt(layers: readonly Layer[], { layerId, path }: PropertySource): AnimatedProperty | undefined {
  const layer = layers.find(({ id }) => id === layerId)
  return layer && resolvePropertyPath(layer, path)
}

function hasTrackPoint(layers: readonly Layer[], { layerId, path }: PropertySource): boolean {
  const layer = layers.find(({ id }) => id === layerId)
  if (!layer) return false
  return isLayerTrackPointPath(path) ? videoTrackingOf(layer) !== undefined : trackerForPath(layer, path) !== null
}

/** Whether a property follows the target, directly or through others. */
function followsProperty(layers: readonly Layer[], start: PropertySource, target: PropertySource): boolean {
  const waiting = [start]
  const seen = new Set<string>()
  for (const current of waiting) {
    if (current.layerId === target.layerId && current.path === target.path) return true
    const key = `${current.layerId} ${current.path}`
    if (seen.has(key)) continue
    seen.add(key)
    for (const modifier of propertyAt(layers, current)?.modifiers ?? []) {
      if (modifier.type === 'parent' && modifier.source) waiting.push(modifier.source)
    }
  }
  return false
}
