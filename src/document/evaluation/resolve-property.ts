import { discretePropertyAt, isAnimatedProperty } from '../records/discrete-properties.ts'
import type { Layer } from '../records/layer-types.ts'
import type { AnimatedProperty, Modifier } from '../records/property-types.ts'

/** An own member of a record, whatever name a file or a client asks for. */
function ownMember(record: unknown, name: string | undefined): unknown {
  if (typeof record !== 'object' || record === null || name === undefined || !Object.hasOwn(record, name)) {
    return undefined
  }
  return (record as Record<string, unknown>)[name]
}

/** The property that a path names; undefined for settings of modifiers and for everything that isn't animated. */
export function resolvePropertyPath(layer: Layer, path: string): AnimatedProperty | undefined {
  const segments = path.split('.')
  if (segments.includes('mod')) return undefined
  const [root, name, member] = segments
  let found: unknown
  if (root === 'transform' && segments.length === 2) {
    found = ownMember(layer.transform, name)
  } else if (root === 'effects' && segments.length === 3) {
    found = ownMember(layer.effects.find((effect) => effect.id === name)?.params, member)
  } else {
    const discrete = discretePropertyAt(layer, path)
    if (discrete || root !== 'props') return discrete
    found = layer.props
    for (let i = 1; i < segments.length; i++) found = ownMember(found, segments[i])
  }
  return isAnimatedProperty(found) ? found : undefined
}

/** As `resolvePropertyPath`, also for the animated settings of modifiers: "<path>.mod.<modifier id>.<setting>". */
export function resolveSettingPath(layer: Layer, path: string): AnimatedProperty | undefined {
  const start = path.indexOf('.mod.')
  if (start < 0) return resolvePropertyPath(layer, path)
  const [modifierId, setting, ...rest] = path.slice(start + '.mod.'.length).split('.')
  if (rest.length > 0) return undefined
  const modifiers = resolvePropertyPath(layer, path.slice(0, start))?.modifiers
  const found = ownMember(
    modifiers?.find((modifier) => modifier.id === modifierId),
    setting,
  )
  return isAnimatedProperty(found) ? found : undefined
}

/** From every property of a layer, and every modifier on it, to the property's path. */
type PropertyPathIndex = ReadonlyMap<AnimatedProperty | Modifier, string>

const indexes = new WeakMap<Layer, PropertyPathIndex>()

function addPaths(index: Map<AnimatedProperty | Modifier, string>, record: unknown, path: string) {
  if (typeof record !== 'object' || record === null) return
  if (isAnimatedProperty(record) && 'value' in record) {
    index.set(record, path)
    for (const modifier of record.modifiers ?? []) index.set(modifier, path)
    return
  }
  for (const [name, member] of Object.entries(record)) addPaths(index, member, `${path}.${name}`)
}

/** Made once per layer record, so ask only for records that no one changes any more. */
export function propertyPathIndex(layer: Layer): PropertyPathIndex {
  const known = indexes.get(layer)
  if (known) return known
  const index = new Map<AnimatedProperty | Modifier, string>()
  addPaths(index, layer.transform, 'transform')
  addPaths(index, layer.blendMode, 'blendMode')
  addPaths(index, layer.props, 'props')
  for (const effect of layer.effects) addPaths(index, effect.params, `effects.${effect.id}`)
  indexes.set(layer, index)
  return index
}
